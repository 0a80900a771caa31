/*
 * Tests the shortcut from spelling to redeemed press, with the real runtime, service, store and
 * arbiter on a memory platform, a manual clock and a hand-made window. The session and its change
 * callback are module variables: a test assigns the session and then calls sessionChanged, since
 * the assignment alone tells nobody. Requests are asked as the page would ask them, while presses
 * and locks come from the platform. What start creates is disposed after the test, and the clock
 * must then have nothing left waiting.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AppWindow, Sender, WindowEvents } from '../../../platform/index.ts'
import { createMemoryPlatform, type MemoryPlatform } from '../../../platform/memory/index.ts'
import { StateFile } from '../../core/files.ts'
import { ManualClock, quiet } from '../../core/manual-clock.ts'
import { scriptedRequests } from '../../core/scripted-requests.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { AudioSessionArbiter } from '../audio-session-arbiter.ts'
import { normalizeVoiceAccelerator } from './accelerator.ts'
import { createVoiceShortcutRuntime } from './voice-shortcut-runtime.ts'

// The last row has 95 spaces and 6 characters, 101 in all: the length is checked before trimming,
// so it fails although 'ctrl+k' alone would pass. 'control+' leaves an empty key, and in
// 'control+Ctrl' the last part is a modifier where a key must stand.
it.each([
  ['shift+ctrl+k', 'Control+Shift+K'],
  ['cmdorctrl + space', 'CommandOrControl+Space'],
  ['Command+Control+K', 'Command+Control+K'],
  ['option+f24', 'Alt+F24'],
  ['Shift+Space', null],
  ['ctrl+control+a', null],
  ['cmdorctrl+ctrl+a', null],
  ['control+f25', null],
  ['control+', null],
  ['control+Ctrl', null],
  [`${' '.repeat(95)}ctrl+k`, null],
])('writes %j as %j', (given, keys) => expect(normalizeVoiceAccelerator(given)).toBe(keys))

const mara = {
  backend: 'vyn',
  siteUrl: 'https://pos.vyn.test',
  deviceId: 'd',
  user: { id: '11' },
  permissions: ['sales', 'dashboard'],
  vyn: { business_id: 3 },
} as unknown as DesktopSession
/**
 * Differs from mara in the user id alone, so a test that swaps them shows that the user makes the
 * identity.
 */
const tomas = { ...mara, user: { id: '12' } } as unknown as DesktopSession

let folder: string
let session: DesktopSession | null
let sessionChanged: () => void
let clock: ManualClock
let audio: AudioSessionArbiter
const stops: (() => void)[] = []

/** A window whose events and state the test sets. */
const createWindow = () => {
  const listeners = new Map<string, Set<(...details: never[]) => void>>()
  const state = { visible: true, focused: true, minimized: false, maximized: false }
  const sent: string[] = []
  const window = {
    url: 'app://bundle/#/',
    destroyed: false,
    state,
    messages: { send: (channel: string) => sent.push(channel) },
    on(event: string, listener: (...details: never[]) => void) {
      const all = listeners.get(event) ?? new Set()
      listeners.set(event, all.add(listener))
      return () => all.delete(listener)
    },
  } as unknown as AppWindow
  const emit = (event: keyof WindowEvents, ...details: unknown[]) => {
    // The listeners take details of their own kinds, which the test passes through unchecked.
    for (const listener of listeners.get(event) ?? []) listener(...(details as never[]))
  }
  // Counts the notices of a press by the end of their channel name; status messages go to the same
  // list and must not be counted.
  return { window, state, emit, asked: () => sent.filter(channel => channel.endsWith(':requested')).length }
}

const start = async (os: 'macos' | 'linux' = 'macos', platform: MemoryPlatform = createMemoryPlatform()) => {
  const page = createWindow()
  const from = { window: page.window, document: 'first', mainFrame: true } as Sender
  const { ask, requests } = scriptedRequests(from)
  const runtime = createVoiceShortcutRuntime(requests, {
    access: {
      // Read anew at each call, so an assignment in a test counts at once.
      currentSession: () => session,
      onSessionChanged(listener) {
        // Hands the runtime's listener to the test. The runtime reads the session through
        // currentSession and ignores these arguments, hence the casts.
        sessionChanged = () => listener(session as never, undefined as never)
        return () => undefined
      },
    },
    audio,
    getWindow: () => page.window,
    showWindow: () => undefined,
    facts: { os, storeBuild: false },
    power: platform.power,
    shortcuts: platform.shortcuts,
    file: new StateFile(join(folder, 'voice-shortcut.json')),
    clock,
  })
  // Registered before initialize, so that a failing load still gets cleaned up.
  stops.push(() => runtime.dispose())
  await runtime.service.initialize()
  // The result tells whether the keys were registered at the platform, which a later test relies
  // on.
  const press = () => platform.happen.shortcut('Control+Shift+K')
  return { ...page, ask, runtime, platform, from, press }
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvanta-shortcut-'))
  session = mara
  clock = new ManualClock()
  audio = new AudioSessionArbiter()
})
afterEach(() => {
  // Disposal has to come before the look at the clock: it is what ends the timers that are still
  // running. The splice empties the list for the next test.
  for (const stop of stops.splice(0)) stop()
  expect(clock.waits).toEqual([])
  rmSync(folder, { recursive: true, force: true })
})

const on = { enabled: true, accelerator: 'ctrl+shift+k' }

it('lets a press start one conversation, from the window that was told of it', async () => {
  const { ask, runtime, from, press, asked } = await start()
  expect(await ask('voiceShortcutConfigure', on)).toMatchObject({ registered: true, accelerator: 'Control+Shift+K' })
  press()
  press()
  // Two presses give two notices but a single request, whose end is still counted from the first
  // press.
  expect(asked()).toBe(2)
  const request = await ask('voiceShortcutPending')
  expect(request?.expiresAt).toBe(clock.now() + 15_000)
  // The same window with another document, as after a page has been replaced.
  const other = { ...from, document: 'second' }
  runtime.consumeShortcut(request?.requestId ?? '', from)
  // The first redemption removed the binding, so the same page can't use the id again.
  expect(() => runtime.consumeShortcut(request?.requestId ?? '', from)).toThrow('press the voice shortcut again')
  press()
  const next = await ask('voiceShortcutPending')
  expect(next?.requestId).not.toBe(request?.requestId)
  expect(() => runtime.consumeShortcut(next?.requestId ?? '', other)).toThrow('press the voice shortcut again')
})

// The last row leaves the session as it is. The service has recorded no account yet, so this first
// call counts as a change and voids the press.
it.each<[string, (parts: Awaited<ReturnType<typeof start>>) => unknown]>([
  ['15 seconds', () => clock.pass(15_000)],
  ['another window in front', ({ emit }) => emit('blur')],
  ['a reload', ({ emit }) => emit('navigated', 'app://bundle/#/vyn-ai')],
  ['the screen lock', ({ platform }) => platform.happen.power('lock')],
  ['a sign-out', () => sessionChanged()],
])('forgets a press after %s', async (_, happens) => {
  const parts = await start()
  await parts.ask('voiceShortcutConfigure', on)
  parts.press()
  expect(await parts.ask('voiceShortcutPending')).not.toBeNull()
  // Changes just the part after the hash, which isn't a new page, so the press survives. The
  // reload row then navigates to this same address once more, and that does end it.
  parts.emit('navigated', 'app://bundle/#/vyn-ai')
  expect(await parts.ask('voiceShortcutPending')).not.toBeNull()
  await happens(parts)
  expect(await parts.ask('voiceShortcutPending')).toBeNull()
})

it('brings a press to the window that it opens', async () => {
  const { ask, press, emit } = await start()
  await ask('voiceShortcutConfigure', on)
  press()
  // No page has asked for the press yet, so none is bound to it, and loading a page takes nothing
  // away. After a pending call the same event would end the request.
  emit('navigated', 'app://bundle/index.html')
  expect(await ask('voiceShortcutPending')).not.toBeNull()
})

it('ends a conversation with its account, not when the session is renewed', async () => {
  await start()
  // Lets the service record mara's account; without this the renewal below would itself count as a
  // change.
  sessionChanged()
  const cancel = vi.fn()
  audio.acquire('live', 'a', cancel)
  // A new object with the same user, as a renewal brings it.
  session = { ...mara }
  sessionChanged()
  expect(cancel).not.toHaveBeenCalled()
  session = tomas
  sessionChanged()
  expect(cancel).toHaveBeenCalledOnce()
})

it('keeps the keys for the account that chose them', async () => {
  const { ask, press, runtime } = await start()
  await ask('voiceShortcutConfigure', on)
  expect(runtime.service.keepsProcessAlive).toBe(true)
  session = tomas
  sessionChanged()
  // The callback returns no promise, so the test has to let the queued registration settle before
  // it presses.
  await quiet()
  expect(press()).toBe(false)
  expect(await ask('voiceShortcutStatus')).toMatchObject({ enabled: false, message: 'The voice shortcut is off.' })
  // Permissions in another order still give the same identity, so the saved keys come back without
  // a new configure call.
  session = { ...mara, permissions: ['dashboard', 'sales'] } as DesktopSession
  sessionChanged()
  await quiet()
  expect(press()).toBe(true)
  expect(readFileSync(join(folder, 'voice-shortcut.json'), 'utf8')).toMatch(/^\{"version":1,"scope":"[0-9a-f]{64}",/)
})

it('ends whoever speaks when the screen is locked, and refuses to begin until it is unlocked', async () => {
  const { ask, runtime, platform } = await start()
  await ask('voiceShortcutConfigure', on)
  const cancel = vi.fn()
  audio.acquire('live', 'a', cancel)
  platform.happen.power('lock')
  expect(cancel).toHaveBeenCalledOnce()
  expect((await ask('voiceShortcutStatus')).message).toContain('is paused while the computer is locked')
  expect(() => runtime.assertAudioAllowed()).toThrow('Unlock this computer before starting voice.')
  platform.happen.power('unlock')
  // Stands without an expectation: a throw here would fail the test.
  runtime.assertAudioAllowed()
})

it('says why the keys do not work', async () => {
  const platform = createMemoryPlatform()
  platform.script.shortcutsTaken = true
  const { ask } = await start('macos', platform)
  expect((await ask('voiceShortcutConfigure', on)).message).toContain('That shortcut is in use by another app')
  const choose = 'Choose a shortcut with Control, Command or Alt'
  // 'bad' has no modifier, and it is refused even though the shortcut would be off.
  await expect(ask('voiceShortcutConfigure', { enabled: false, accelerator: 'bad' })).rejects.toThrow(choose)
  await expect(ask('voiceShortcutConfigure', { ...on, more: 1 })).rejects.toThrow(choose)

  // Uses the same folder, so it loads the enabled shortcut that the first runtime saved, yet
  // registers nothing. Turning the shortcut off is still allowed here.
  const linux = await start('linux')
  await expect(linux.ask('voiceShortcutConfigure', on)).rejects.toThrow('unavailable on this computer')
  expect(await linux.ask('voiceShortcutConfigure', { ...on, enabled: false })).toMatchObject({
    supported: false,
    message: 'The voice shortcut needs Windows or macOS screen-lock detection.',
  })
  // The lock state isn't known on this system, so it must not keep voice from starting.
  linux.runtime.assertAudioAllowed()
})
