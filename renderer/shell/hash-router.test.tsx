/*
 * Checks how a raw hash becomes a path, and how links and replacements move through the browser's
 * history. The steps of the second test share one window history, so their order matters.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it } from 'vitest'
import { Link, navigate, normalizePath, useLocation } from './hash-router.tsx'

afterEach(cleanup)

const Place = () => <Link to="/sales">{useLocation().pathname}</Link>

it.each([
  ['', '/'],
  ['#/', '/'],
  ['#/sales/', '/sales'],
  ['#/sales//', '/sales'],
  ['#/sales/S%201?view=due', '/sales/S%201'],
  ['#/sales#top', '/sales'],
  ['##/sales', '/'],
  ['#//evil.test', '/'],
  ['#/a\\b', '/'],
  ['#sales', '/'],
  ['#///', '/'],
])('reads %j as %s', (hash, path) => {
  expect(normalizePath(hash)).toBe(path)
})

it('follows links, replacements and the way back', async () => {
  navigate('/wallet', { replace: true })
  render(<Place />)
  await userEvent.click(screen.getByText('/wallet'))
  await screen.findByText('/sales')
  const entries = window.history.length
  // Replaces the entry that the link added, so the count stays and going back from "/projects"
  // lands on "/wallet", not on "/sales".
  navigate('/projects', { replace: true })
  await screen.findByText('/projects')
  expect(window.history.length).toBe(entries)
  window.history.back()
  await screen.findByText('/wallet')
})
