/*
 * Drives the banner through a scripted bridge: a test pushes update states in, reads the headline
 * back from the status region and presses buttons by their accessible names. The setup switches to
 * fake timers and mounts a fresh banner before each test, so the order of the pushed states is the
 * scenario. The label cases at the end call their function directly and take nothing from the
 * mounted banner.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { UpdateState } from '../../../shared/updates.ts'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { dispatchShortcut } from '../../shell/keyboard/shortcuts.ts'
import { UpdateBanner } from './update-banner.tsx'
import { transferLabel } from './update-notice.ts'

let main: ReturnType<typeof scriptBridge>
beforeEach(async () => {
  vi.useFakeTimers()
  main = scriptBridge()
  render(<UpdateBanner />)
  // On mounting, the banner asks for the first state through a promise. Awaiting an empty act lets
  // that settle here and not in the middle of a test.
  await act(async () => undefined)
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

const update = (state: Partial<UpdateState>) => main.tell('update', { currentVersion: '1.19.20', ...state })
/**
 * Undefined means that no banner is drawn. The text includes that of the nested span, so download
 * figures are compared too.
 */
const shown = () => screen.queryByRole('status')?.querySelector('strong')?.textContent
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
const version = '1.20.0'

it('announces an update from the download to the restart', async () => {
  expect(shown()).toBeUndefined()
  await update({ status: 'available', version, releaseNotes: 'Faster.' })
  expect(shown()).toBe('Downloading Orvanta v1.20.0…')
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBeNull()
  press("What's new")
  expect(screen.getByText('Faster.')).toBeDefined()
  // 12,345,678 / 1,048,576 is 11.77 and 98,765,432 / 1,048,576 is 94.19; below 100 MB both keep
  // one decimal.
  await update({ status: 'downloading', version, percent: 45, transferred: 12_345_678, total: 98_765_432 })
  expect(shown()).toBe('Downloading Orvanta v1.20.0… 45% · 11.8 of 94.2 MB')
  press('Dismiss update notice')
  // The percentage isn't part of the notice's key, so 46% is still the closed notice. `ready` has
  // another key and shows.
  await update({ status: 'downloading', version, percent: 46 })
  expect(shown()).toBeUndefined()
  await update({ status: 'ready', version })
  expect(shown()).toBe('Update ready — restart Orvanta to apply.')
  press('Later')
  expect(shown()).toBeUndefined()
  // "Later" hides the notice but leaves the state at `ready`, so the shortcut installs and doesn't
  // check.
  act(() => void dispatchShortcut('check-for-updates', Date.now() + 1e6))
  expect(main.bridge.app.installUpdate).toHaveBeenCalledOnce()
})

it('shows that an install failed, also when the same failure was closed before', async () => {
  // The second round works because the `ready` notice in between has cleared the dismissed error
  // key.
  for (let attempt = 1; attempt <= 2; attempt++) {
    await update({ status: 'ready', version })
    press('Restart now')
    await update({ status: 'error', version, error: 'No space left.', manual: true })
    expect(shown()).toBe('Orvanta v1.20.0 could not be installed.')
    expect(screen.getByText('No space left.')).toBeDefined()
    press('Dismiss update notice')
    await update({ status: 'error', version, error: 'No space left.', manual: true })
    expect(shown()).toBeUndefined()
  }
  await update({ status: 'error', version, error: 'Still no space left.', manual: true })
  // The third call: two came from "Restart now", and this error names a version, so trying again
  // installs.
  press('Try again')
  expect(main.bridge.app.installUpdate).toHaveBeenCalledTimes(3)
})

it('answers every check that the user asks for, and only those', async () => {
  // Without `manual` these three statuses have no key and stay silent.
  for (const status of ['checking', 'none', 'error'] as const) {
    await update({ status })
    expect(shown()).toBeUndefined()
  }
  for (let check = 0; check < 2; check++) {
    await update({ status: 'checking', manual: true })
    expect(shown()).toBe('Checking for updates…')
    await update({ status: 'none', manual: true })
    expect(shown()).toBe("You're up to date — Orvanta 1.19.20 is the latest version.")
    // 5999 ms and then 1 ms more meet the limit of 6000 ms exactly.
    await act(async () => vi.advanceTimersByTime(5999))
    expect(shown()).toBeDefined()
    await act(async () => vi.advanceTimersByTime(1))
    expect(shown()).toBeUndefined()
  }
  await update({ status: 'error', manual: true, error: 'No answer.' })
  press('Dismiss update notice')
  await update({ status: 'error', manual: true, error: 'No answer.' })
  expect(shown()).toBeUndefined()
  // Another error text makes another key, so the notice returns. It has no version, so the button
  // checks again.
  await update({ status: 'error', manual: true, error: 'Refused.' })
  press('Try again')
  expect(main.bridge.app.checkForUpdates).toHaveBeenCalledOnce()
})

// Without a total just the percentage is told. 104,857,599 bytes are one short of 100 MB and so
// keep a decimal, which rounds to 100.0; the total is exactly 100 MB and has none.
it.each([
  [{}, '0%'],
  [{ percent: 99, transferred: 104_857_599, total: 104_857_600 }, '99% · 100.0 of 100 MB'],
])('tells of %j', (state, label) => {
  expect(transferLabel({ status: 'downloading', currentVersion: '1', ...state })).toBe(label)
})
