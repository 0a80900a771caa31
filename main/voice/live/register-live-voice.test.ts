/*
 * Drives the live voice requests from start to end against a scripted window, voice socket,
 * assistant service and clock. create() builds one complete set with a real AudioSessionArbiter,
 * and begin() takes it as far as a ready conversation. The signed-in session is a variable outside
 * create(), and become() changes it and tells the conversation built last. The tests look at what
 * a renewed token leaves alone, what ends a conversation at the stages of its start, who holds the
 * microphone, and which input is refused.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { AppWindow, Sender } from '../../../platform/index.ts'
import type { LiveVoiceEvent } from '../../../shared/live-voice.ts'
import { ManualClock, quiet } from '../../core/manual-clock.ts'
import { scriptedRequests } from '../../core/scripted-requests.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import type { VynAiAccess } from '../../session/index.ts'
import { AudioSessionArbiter } from '../audio-session-arbiter.ts'
import { ScriptedVoiceSocket } from '../scripted-socket.ts'
import { registerLiveVoiceIpc } from './register-live-voice.ts'

const clock = new ManualClock()
/** No shorter one would do. */
const ID = 'session-00000001'
let session: DesktopSession | null
/**
 * Set by the latest create(), whose listener replaces the one before it, so become() reaches the
 * newest conversation alone and needs a create() first.
 */
let sessionChanged: () => void

const become = (next: DesktopSession | null) => {
  session = next
  sessionChanged()
}
/** The same account with another token. */
const renew = () => become({ ...posSession, token: 'renewed', expiresAt: clock.in(60_000) })
const other = { ...posSession, user: { ...posSession.user, id: 'eve@acme.test' } }

const create = () => {
  const events: LiveVoiceEvent[] = []
  const happenings = new Map<string, () => void>()
  const window = {
    url: 'app://bundle/',
    destroyed: false,
    messages: { send: (_channel: string, event: LiveVoiceEvent) => events.push(event) },
    on(event: string, listener: () => void) {
      happenings.set(event, listener)
      return () => happenings.delete(event)
    },
  } as unknown as AppWindow
  const { ask, requests } = scriptedRequests({ window } as Partial<Sender>)
  const service = new ScriptedVoiceSocket()
  const audio = new AudioSessionArbiter()
  const startLiveVoice = vi.fn(
    async (): Promise<unknown> => ({
      session_id: 'service-1',
      chat_id: 7,
      ticket: 'the-only-ticket-there-is',
      expires_at: clock.in(60_000),
      websocket_url: 'wss://pos.test/vyn-ai/live-voice',
    }),
  )
  const consumeShortcut = vi.fn()
  /** What is done before the service is asked, as a renewal of the proof would be. */
  const prepare = vi.fn(async () => undefined as unknown)
  const access = {
    vynAi: { startLiveVoice, liveVoiceCapabilities: async () => ({}) },
    currentSession: () => session,
    // The session is read after prepare(), so a prepare() that renews it hands the new token to
    // the operation.
    async withVynAiSession(operation: (session: DesktopSession) => unknown) {
      await prepare()
      return operation(session as DesktopSession)
    },
    onSessionChanged(listener: () => void) {
      sessionChanged = listener
      return () => undefined
    },
  } as unknown as VynAiAccess
  const dispose = registerLiveVoiceIpc(requests, {
    access,
    getWindow: () => window,
    audio,
    assertAudioAllowed: () => undefined,
    consumeShortcut,
    storeBuild: false,
    trustedOrigin: () => 'https://pos.test/api',
    openSocket: service.open,
    clock,
  })
  const input = { sessionId: ID, chatId: null, permissionMode: 'auto' }
  const start = (more: object = {}) => ask('liveVoiceStart', { ...input, ...more })
  // The start stays pending while the service joins and says it is ready, and is awaited last.
  // quiet() lets it get as far as the socket first.
  const begin = async () => {
    const started = start()
    await quiet()
    service.join()
    service.say({ type: 'session.ready', session_id: 'service-1' })
    await started
  }
  const ends = () => events.filter(({ type }) => type === 'ended').length
  const happen = (event: string) => happenings.get(event)?.()
  return { ask, audio, begin, consumeShortcut, dispose, ends, events, happen, prepare, service, start, startLiveVoice }
}

beforeEach(() => {
  session = posSession
})

it('renews a due proof before it begins, and talks on through later renewals', async () => {
  const { audio, begin, ends, events, prepare, service } = create()
  // The token lapsed one millisecond ago, and prepare() renews it while the start waits. The
  // listener then runs in the middle of the start and must find the same account.
  session = { ...posSession, expiresAt: clock.in(-1) }
  prepare.mockImplementationOnce(async () => renew())
  await begin()
  renew()
  // Assigned without become(), so no listener runs: the token has simply lapsed, and the next
  // event still has to come through.
  session = { ...posSession, expiresAt: clock.in(-1) }
  service.say({ type: 'session.state', state: 'thinking' })
  expect(events.map(({ type }) => type)).toEqual(['ready', 'state'])
  expect(audio.current?.kind).toBe('live')
  become(other)
  expect(ends()).toBe(1)
  expect(service.isOpen).toBe(false)
  expect(audio.current).toBeNull()
})

// Each way to end is tried while talking, while the service's grant is awaited, and while the
// proof is renewed. The first string names the case and is also compared below, to leave out the
// last stage for the screen lock.
it.each<[string, (parts: ReturnType<typeof create>) => unknown]>([
  ['a minimized window', ({ happen }) => happen('minimize')],
  ['a sign-out', () => become(null)],
  ['the user', ({ ask }) => ask('liveVoiceStop', { sessionId: ID })],
  ['the screen lock', ({ audio }) => audio.cancel()],
  ['quitting', ({ dispose }) => dispose()],
])('is ended by %s, once, wherever it stands', async (reason, end) => {
  const running = create()
  await running.begin()
  await end(running)
  expect(running.ends()).toBe(1)
  expect(running.audio.current).toBeNull()

  // The sign-out has left the session null, and the next start would be refused for that instead.
  session = posSession
  const connecting = create()
  let answer = (_grant: unknown) => {}
  connecting.startLiveVoice.mockReturnValueOnce(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  // The expectation is attached before the end comes, so the rejection has a handler when it
  // happens.
  const refused = expect(connecting.start()).rejects.toThrow('session changed while connecting')
  await quiet()
  await end(connecting)
  // The grant arrives after the end and must not bring the conversation back.
  answer({})
  await refused
  expect(connecting.ends()).toBe(1)
  expect(connecting.audio.current).toBeNull()

  if (reason === 'the screen lock') return // There is no lease yet to be cancelled.
  session = posSession
  const renewing = create()
  const given = expect(renewing.start()).rejects.toThrow('session changed while connecting')
  // There is no quiet() before this end, so it meets the start while the proof is still awaited.
  // That is why startLiveVoice is never called.
  await end(renewing)
  await given
  expect(renewing.ends()).toBe(1)
  expect(renewing.startLiveVoice).not.toHaveBeenCalled()
  expect(renewing.audio.current).toBeNull()
})

it('leaves the microphone to whoever has it, and gives it back when a start fails', async () => {
  const { audio, begin, start, startLiveVoice } = create()
  const lease = audio.acquire('local', 'a', () => undefined)
  await expect(start()).rejects.toThrow('Voice is already in use.')
  audio.release(lease)
  startLiveVoice.mockRejectedValueOnce(new Error('Live voice is busy right now.'))
  await expect(start()).rejects.toThrow('Live voice is busy right now.')
  await begin()
  // 18 characters pass the length rule, so it is the held microphone that refuses this one.
  await expect(start({ sessionId: `${ID}-2` })).rejects.toThrow('Voice is already in use.')
  expect(audio.current?.sessionId).toBe(ID)
})

it('redeems a press of the shortcut before anything else, and keeps it to itself', async () => {
  const { consumeShortcut, start, startLiveVoice, prepare } = create()
  consumeShortcut.mockImplementationOnce(() => {
    throw new Error('That voice shortcut expired.')
  })
  await expect(start({ shortcutRequestId: 'p' })).rejects.toThrow('That voice shortcut expired.')
  expect(prepare).not.toHaveBeenCalled()
  startLiveVoice.mockRejectedValueOnce(new Error('busy'))
  await expect(start({ shortcutRequestId: 'p' })).rejects.toThrow('busy')
  // The id of the press isn't passed on, and the first attempt never came this far, hence a single
  // call.
  expect(startLiveVoice).toHaveBeenCalledExactlyOnceWith(posSession, {
    sessionId: ID,
    chatId: null,
    permissionMode: 'auto',
  })
})

// A row's fields are laid over an input that is good for a start. ID.slice(1) has 15 characters,
// one too few. liveVoiceInterruptResponse needs no change at all: the chatId and permissionMode of
// the common input are already keys it refuses. liveVoicePlaybackReady ignores them, and is
// refused because no conversation runs.
it.each([
  ['liveVoiceStart', { sessionId: 'a b' }, 'That live voice session is invalid.'],
  ['liveVoiceStart', { sessionId: ID.slice(1) }, 'That live voice session is invalid.'],
  ['liveVoiceStart', { chatId: undefined }, 'That chat is unavailable.'],
  ['liveVoiceStart', { permissionMode: 'developer-mode' }, 'That voice permission mode is invalid.'],
  ['liveVoiceStart', { visualMode: 'video' }, 'That voice view is invalid.'],
  ['liveVoiceStart', { avatarProfileId: '-a' }, 'That live voice profile is invalid.'],
  ['liveVoiceStart', { clientCallId: 'a' }, 'That voice call is invalid.'],
  ['liveVoiceStart', { voiceProfile: 'a' }, 'That live voice option is unsupported.'],
  ['liveVoiceInterrupt', { itemId: 'a' }, 'That interruption is invalid.'],
  ['liveVoiceInterruptResponse', {}, 'That voice control is invalid.'],
  ['liveVoiceTelemetry', { metrics: { connection_ms: 1 } }, 'That voice performance report is invalid.'],
  ['liveVoicePlaybackReady', {}, 'That live voice session is no longer active.'],
] as const)('refuses %s with %j', async (request, more, sentence) => {
  const { ask, audio } = create()
  const input = { sessionId: ID, chatId: 1, permissionMode: 'auto', ...more }
  await expect(ask(request, input)).rejects.toThrow(sentence)
  expect(audio.current).toBeNull()
})
