/*
 * Checks that a page's loader runs again after a failure, but not once it has succeeded or while a
 * load is under way.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import { ErrorBoundary } from '../kit/index.ts'
import { lazyPage } from './lazy-page.tsx'

afterEach(cleanup)

it('loads a page again after a failure, and once only after that', async () => {
  // React logs errors that a boundary catches; this keeps the expected one out of the output.
  vi.spyOn(console, 'error').mockReturnValue()
  const load = vi.fn(async () => () => <p>The page</p>)
  load.mockRejectedValueOnce(new Error('The file is gone.'))
  const Page = lazyPage(load)
  const inBoundary = (
    <ErrorBoundary variant="page">
      <Page />
    </ErrorBoundary>
  )
  const { unmount } = render(inBoundary)
  await screen.findByText('The file is gone.')
  await userEvent.click(screen.getByRole('button', { name: 'Try this screen again' }))
  await screen.findByText('The page')
  unmount()
  render(inBoundary)
  // This query doesn't wait: a loaded page has to be there on the first render, without the
  // loader.
  expect(screen.getByText('The page')).toBeDefined()
  // The failed load and the retry; mounting again adds none.
  expect(load).toHaveBeenCalledTimes(2)
})

it('loads a page once for all who ask at the same time', async () => {
  const load = vi.fn(async () => () => <p>The page</p>)
  const Page = lazyPage(load)
  void Page.preload()
  // Mounts while the preload is still running, so both must share one load.
  render(<Page />)
  await screen.findByText('The page')
  expect(load).toHaveBeenCalledOnce()
})
