/*
 * Renders the settings page and the menu against a scripted bridge on window. The tests click as a
 * user would, check which settings were sent, and push new statuses through the bridge to see the
 * page follow. The bridge must be in place before rendering, because the components fetch it while
 * they render.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import type { BackgroundAiStatus } from '../../shared/background-ai.ts'
import { Menu } from '../kit/index.ts'
import { useAppStore } from '../shell/index.ts'
import { BackgroundAiMenu, BackgroundAiSettingsPage } from './index.ts'

const off: BackgroundAiStatus = {
  enabled: false,
  paused: false,
  launchAtLogin: false,
  signedIn: true,
  active: false,
  state: 'off',
  launchAtLoginSupported: false,
  pendingClarifications: 0,
  unsentAnswers: [],
}
const on: BackgroundAiStatus = { ...off, enabled: true, active: true, state: 'active' }

const createBridge = (status: BackgroundAiStatus) => {
  // Does nothing until a component has subscribed through onStatus.
  let tell: (next: BackgroundAiStatus) => void = () => undefined
  // configure lays each change over the status the bridge was created with and remembers nothing.
  // Started from off, a change of paused alone is answered with enabled still false.
  const backgroundAi = {
    status: vi.fn(async () => status),
    configure: vi.fn(async (change: object) => ({ ...status, ...change })),
    quit: vi.fn(async () => undefined),
    onStatus(listener: typeof tell) {
      tell = listener
      return () => undefined
    },
  }
  Object.assign(window, { orvanta: { backgroundAi } })
  // The wrapper looks tell up at each call, so it reaches the listener that subscribed later. act
  // has React finish rendering before the next line of the test.
  return { ...backgroundAi, tell: (next: BackgroundAiStatus) => act(() => tell(next)) }
}

const line = () => screen.getByRole('status').textContent
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))

afterEach(() => {
  cleanup()
  // The store outlives the rendered page, so a session set in one test would reach the next.
  useAppStore.getState().setSession(null)
})

it('switches the work on, and follows what others do to it', async () => {
  const { configure, quit, tell } = createBridge(off)
  render(<BackgroundAiSettingsPage />)
  // With no session the sentence doesn't mention the ERPNext mailbox.
  expect(screen.getByText(/^Email activity and appointments appear silently/)).toBeTruthy()
  fireEvent.click(await screen.findByRole('checkbox'))
  expect(configure).toHaveBeenCalledWith({ enabled: true, paused: false, launchAtLogin: false })
  // The answer has enabled true but active false, hence connecting until a status says otherwise.
  await screen.findByText('Background AI is connecting.')
  tell(on)
  expect(line()).toBe('Background AI is connected.')
  press('Pause background AI')
  expect(configure).toHaveBeenLastCalledWith({ paused: true })
  tell({ ...on, paused: true, active: false })
  await waitFor(() => expect(screen.getByRole('button', { name: 'Resume background AI' })).toBeTruthy())
  expect(line()).toBe('Background AI is paused.')
  // The work is active here too, yet the message is what shows.
  tell({ ...on, message: 'Background AI will reconnect automatically.' })
  expect(line()).toBe('Background AI will reconnect automatically.')
  press('Quit Orvanta')
  expect(quit).toHaveBeenCalledOnce()
})

it('offers the start at login where there is one, and says why a change was refused', async () => {
  const { configure } = createBridge({ ...on, launchAtLoginSupported: true })
  // Only the first change is refused; the next one gets the usual answer.
  configure.mockRejectedValueOnce(new Error('Sign in to Vyn AI before enabling background work.'))
  render(<BackgroundAiSettingsPage />)
  const [keep, login] = await screen.findAllByRole('checkbox')
  if (!keep || !login) throw new Error('There are no two check boxes')
  fireEvent.click(login)
  expect(configure).toHaveBeenCalledWith({ launchAtLogin: true })
  expect((await screen.findByRole('alert')).textContent).toBe('Sign in to Vyn AI before enabling background work.')
  // The refusal left enabled as it was, so this click switches off, and with it go the pause and
  // the start at login. Its success also clears the alert.
  fireEvent.click(keep)
  expect(configure).toHaveBeenLastCalledWith({ enabled: false, paused: true, launchAtLogin: false })
  await waitFor(() => expect(screen.queryByRole('alert')).toBeNull())
})

it('waits for a status when the first can’t be had', async () => {
  const { status, tell } = createBridge(off)
  status.mockRejectedValueOnce(new Error('no'))
  render(<BackgroundAiSettingsPage />)
  expect((await screen.findByRole('alert')).textContent).toBe('Background settings could not be loaded.')
  expect(screen.queryByRole('checkbox')).toBeNull()
  // A pushed status is enough to bring the controls although the first load failed. As nobody is
  // signed in, the check box is disabled.
  tell({ ...off, signedIn: false })
  expect(screen.getByRole('checkbox').getAttribute('aria-disabled')).toBe('true')
})

it('pauses from the menu, and opens the page when that fails', async () => {
  const { configure } = createBridge(on)
  configure.mockRejectedValueOnce(new Error('no'))
  render(
    <Menu trigger={<button type="button">Profile</button>}>
      <BackgroundAiMenu />
    </Menu>,
  )
  const user = userEvent.setup()
  await user.click(screen.getByRole('button', { name: 'Profile' }))
  await user.click(await screen.findByRole('menuitem', { name: 'Pause background AI' }))
  expect(configure).toHaveBeenCalledWith({ paused: true })
  // The menu shows no error itself; the changed address is the sign that the refusal was noticed.
  await waitFor(() => expect(location.hash).toBe('#/settings/background-ai'))
})
