/*
 * Runs whole conversations of LiveConversation with a bridge, page, avatar, microphone and speaker
 * that the tests control. What create returns plays both outer sides: happen delivers an event
 * from the service, hear feeds the microphone, and of and sessions show what was requested. The
 * tests then compare the state from live.get with those requests. Time measured by performance
 * moves only when a test advances it, while promises are let through with settled. Microphones,
 * output state and the list of pages to leave are shared by the module and prepared or emptied
 * around each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LiveVoiceEvent } from '../../../shared/live-voice.ts'
import { ScriptedAudioContext } from '../../audio/scripted-audio.ts'
import type { AvatarConnection, AvatarConnectionCallbacks } from './avatar-connection.ts'
import { LiveConversation } from './live-conversation.ts'
import type { LiveVoiceBridge } from './live-session.ts'

/**
 * Leaves out the session for each kind of event separately. A plain Omit on the union would keep
 * only the fields that all kinds share, and lose pcm or itemId.
 */
type Happening = LiveVoiceEvent extends infer E ? (E extends unknown ? Omit<E, 'sessionId'> : never) : never

const node = { connect: () => undefined, disconnect: () => undefined }
/** Where what each microphone hears arrives, the newest last. */
let microphones: { onmessage: ((message: object) => void) | null }[]
let outputState: AudioContextState
let freeMicrophone: () => void
const leaving: (() => void)[] = []
/**
 * An immediate runs after the promise callbacks that are waiting, including those they add. This
 * needs the real setImmediate, which is why no test fakes it.
 */
const settled = () => new Promise(resolve => setImmediate(resolve))

class Context extends ScriptedAudioContext {
  readonly sampleRate = 24_000
  readonly audioWorklet = { addModule: async () => undefined }
  createMediaStreamSource = () => node
  async resume() {
    // Read when resume is called, so a test can change what happens to the next context.
    this.state = outputState
  }
}

beforeEach(() => {
  microphones = []
  outputState = 'running'
  freeMicrophone = vi.fn()
  // Only this clock is faked here; tests about waiting install the timeouts as well.
  vi.useFakeTimers({ toFake: ['performance'] })
  // A new map for each test, so settings changed in one don't reach the next.
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  vi.stubGlobal('navigator', {
    mediaDevices: { getUserMedia: async () => ({ getTracks: () => [{ stop: freeMicrophone }] }) },
  })
  vi.stubGlobal('AudioContext', Context)
  vi.stubGlobal('window', globalThis)
  vi.stubGlobal(
    'AudioWorkletNode',
    class {
      port = { onmessage: null, postMessage() {} }
      connect = node.connect
      disconnect = node.disconnect
      constructor() {
        // The port is kept so that hear can call the onmessage which the conversation sets on it
        // later.
        microphones.push(this.port)
      }
    },
  )
})
afterEach(async () => {
  // Runs while the faked globals are still in place, since ending a conversation uses them. A test
  // may have left already, so leaving twice has to do no harm.
  for (const leave of leaving.splice(0)) leave()
  await settled()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const catalog = {
  available: true,
  default_voice_profile_id: 'maren',
  default_avatar_profile_id: 'ingrid',
  voices: [{ id: 'maren' }, { id: 'ivo' }],
  avatars: [{ id: 'ingrid' }],
}

type Answers = Partial<Record<string, () => Promise<unknown>>>

const create = (given: Answers = {}) => {
  /** What the main process was asked, in order: the request and what it said beside the session. */
  const asked: [string, object][] = []
  const sessions: string[] = []
  let tell = (_event: LiveVoiceEvent) => {}
  // Kept as an object that tests may change later: a request looks up its answer when it is made.
  // What the caller gives replaces the defaults.
  const answers: Answers = {
    capabilities: async () => catalog,
    start: async () => ({ chatId: 7 }),
    ...given,
  }
  const ask = (name: string) => (input?: { sessionId: string }) => {
    // Session ids are new each time, so they are kept apart and the rest can be compared
    // literally.
    const { sessionId = '', ...rest } = input ?? {}
    if (name === 'start') sessions.push(sessionId)
    asked.push([name, rest])
    // The request is on record before it is answered, even if the answer throws at once. Names
    // without an answer resolve to nothing.
    return (answers[name] ?? (async () => undefined))()
  }
  // Any name read from the bridge becomes a request, so the tests need no list of its methods.
  const bridge = new Proxy({} as LiveVoiceBridge, {
    get: (_, name: string) =>
      name === 'onEvent'
        ? (listener: typeof tell) => {
            tell = listener
            return () => undefined
          }
        : ask(name),
  })
  const place: { chatId: number | null } = { chatId: null }
  const onBeforeStart = vi.fn()
  // Only records its calls; a test plays the avatar's side through avatarTells, which is null
  // until the conversation has asked for an avatar.
  const avatar = {
    connect: vi.fn(async () => undefined),
    startPlayback: vi.fn(),
    clearPlayback: vi.fn(),
    isPlaying: () => false,
    close: vi.fn(),
  }
  let avatarTells: AvatarConnectionCallbacks | null = null
  const live = new LiveConversation({
    bridge,
    page: {
      chatId: () => place.chatId,
      permissionMode: () => 'auto',
      volume: () => 1,
      onBeforeStart,
      // Behaves like the page, which moves into the chat that the call was given and reports the
      // move. The conversation must not take this for a change to another chat.
      onChat: id => {
        place.chatId = id
        live.followPage()
      },
    },
    createAvatar(callbacks) {
      avatarTells = callbacks
      return avatar as unknown as AvatarConnection
    },
  })
  const leave = live.show()
  leaving.push(leave)
  // Speaks for the newest session unless another is given, which is how an event from an ended one
  // is played.
  const happen = (event: Happening, sessionId = sessions.at(-1) ?? '') =>
    tell({ sessionId, ...event } as LiveVoiceEvent)
  // One chunk is 960 samples at 24,000 a second, thus 40 ms. Two loud ones make the 80 ms that
  // count as an interruption, and six quiet ones the 240 ms after which the next may follow.
  const hear = (level: number, chunks = 1) => {
    for (let chunk = 0; chunk < chunks; chunk++)
      microphones.at(-1)?.onmessage?.({ data: { samples: new Float32Array(960).fill(level), sampleRate: 24_000 } })
  }
  const start = async () => {
    // Lets the first reading of the catalogue finish before the call begins; the wait after toggle
    // then lets the session open.
    await settled()
    live.toggle()
    await settled()
  }
  /** The requests of these names. */
  const of = (...names: string[]) => asked.filter(([name]) => names.includes(name))
  // The microphone's context is passed over, because its source is the plain node above and never
  // enters the list.
  const output = () => ScriptedAudioContext.made.findLast(({ sources }) => sources.length > 0)
  return {
    ...{
      answers,
      asked,
      avatar,
      avatarTells: () => avatarTells,
      happen,
      hear,
      leave,
      live,
      of,
      onBeforeStart,
    },
    ...{ output, place, sessions, start },
  }
}

/**
 * 48,000 bytes are one second: 24,000 samples of two bytes each.
 */
const sound = (itemId: string, seconds = 1) =>
  ({ type: 'audio', itemId, pcm: new Uint8Array(seconds * 48_000) }) satisfies Happening
const speaks = { type: 'state', state: 'speaking' } satisfies Happening

it('is ready when the service and the microphone are, and sends nothing that was said before', async () => {
  const { answers, happen, hear, live, of, onBeforeStart, sessions, start } = create()
  let connect = (_started: object) => {}
  // Holds the request open, so the service's events can arrive before the answer to start does.
  answers.start = () => new Promise(resolve => (connect = resolve))
  await start()
  expect(onBeforeStart).toHaveBeenCalledOnce()
  hear(0.5, 3)
  happen({ type: 'ready', chatId: 7 })
  happen({ type: 'state', state: 'listening' })
  // The ready event alone isn't enough while start is unanswered, and the loud chunks from before
  // are dropped rather than kept for later.
  expect(live.get()).toMatchObject({ active: true, phase: 'connecting' })
  expect(of('playbackReady', 'sendAudio', 'interruptResponse')).toEqual([])
  connect({ chatId: 7 })
  await settled()
  // The page has followed into the new chat, and the call goes on.
  expect(live.get().phase).toBe('listening')
  expect(sessions).toHaveLength(1)
  // Silence is sent too, but only after the service has been told that playback is ready.
  hear(0)
  expect(of('playbackReady', 'sendAudio').map(([name]) => name)).toEqual(['playbackReady', 'sendAudio'])
  live.toggleMute()
  vi.advanceTimersByTime(1000)
  // Muted chunks are not sent: the count stays at the one from before.
  hear(0.5, 5)
  expect(of('sendAudio')).toHaveLength(1)
  expect(of('measureLatency', 'telemetry')).toHaveLength(4)
})

it('falls silent at the second loud chunk, and tells how much was heard', async () => {
  const { happen, hear, live, of, output, start } = create()
  await start()
  happen({ type: 'state', state: 'thinking' })
  happen(speaks)
  happen({ type: 'playback-start', itemId: 'a' })
  happen(sound('a', 2))
  expect(live.get()).toMatchObject({ phase: 'speaking', canInterrupt: true })
  const context = output()
  // The context has rendered 600 ms, but less has left the speaker. The 500 ms reported below
  // follow the output, so the service knows what was really heard.
  if (context) Object.assign(context, { currentTime: 0.6, outputTime: 0.515 })
  // 40 ms of speech are too short to interrupt, so the sound still runs; the next chunk completes
  // the 80.
  hear(0.3)
  expect(context?.sources[0]?.stopped).toBe(false)
  hear(0.3)
  expect(context?.sources[0]?.stopped).toBe(true)
  expect(live.get()).toMatchObject({ phase: 'listening', canInterrupt: false })
  // What still arrives for an interrupted item is neither played nor reported again: there remains
  // one source and one interrupt.
  happen(sound('a'))
  happen({ type: 'playback-start', itemId: 'a' })
  happen({ type: 'playback-clear', itemId: 'a' })
  happen({ type: 'playback-clear', itemId: 'b' })
  expect(context?.sources).toHaveLength(1)
  expect(of('interrupt', 'interruptResponse')).toEqual([['interrupt', { itemId: 'a', audioEndMs: 500 }]])

  // 240 ms of quiet end the first interruption. The next speech meets a reply that is only being
  // thought of, so the request names no item and no time heard.
  hear(0, 6)
  happen({ type: 'state', state: 'thinking' })
  hear(0.3, 2)
  expect(of('interruptResponse')).toHaveLength(1)
})

it('speaks as long as it is heard, whatever the service does', async () => {
  const { happen, live, output, start } = create()
  await start()
  happen({ type: 'state', state: 'thinking' })
  happen({ type: 'playback-start', itemId: 'a' })
  happen(sound('a'))
  happen({ type: 'playback-done', itemId: 'a' })
  // The service has finished, but a second of sound is still playing. Only the end of the source
  // brings the phase back to listening.
  happen({ type: 'state', state: 'listening' })
  expect(live.get().phase).toBe('speaking')
  output()?.sources[0]?.end()
  expect(live.get().phase).toBe('listening')
})

it('shows what each side said last', async () => {
  const { happen, live, start } = create()
  await start()
  const write = (role: 'user' | 'assistant', itemId: string, text: string, final = false) =>
    happen({ type: 'transcript', role, itemId, text, final })
  write('assistant', 'a', 'Nine ')
  write('user', 'u', 'Who owes', true)
  // Pieces of one item are joined even when the other side has spoken in between.
  write('assistant', 'a', 'thousand')
  expect(live.get()).toMatchObject({ userText: 'Who owes', assistantText: 'Nine thousand' })
  // A final text replaces the pieces instead of following them: “Nine thousand” becomes “9,000”.
  // The next item starts from nothing and is held to 24,000 characters.
  write('assistant', 'a', '9,000', true)
  write('assistant', 'b', 'x'.repeat(24_001))
  expect(live.get().assistantText).toHaveLength(24_000)
})

it('says why it has ended, and tries again as the same call', async () => {
  const { asked, happen, live, of, sessions, start } = create()
  await start()
  live.toggleMute()
  happen({ type: 'error', code: 'quota_exhausted', message: 'Used up.' })
  // The end that follows an error must not wipe away its message.
  happen({ type: 'ended' })
  expect(live.get()).toMatchObject({ active: false, phase: 'error', error: 'Used up.', muted: true })
  await start()
  // Comes late from the first session and must not end the second.
  happen({ type: 'ended' }, sessions[0])
  expect(live.get()).toMatchObject({ active: true, error: '', muted: true })
  const [first, second] = of('start').map(([, input]) => input as { clientCallId: string })
  // After a failure the call keeps its id and stays muted. After a deliberate stop the next one
  // gets a new id and an open microphone.
  expect(second?.clientCallId).toBe(first?.clientCallId)
  live.stop()
  await start()
  expect((of('start')[2]?.[1] as typeof first)?.clientCallId).not.toBe(first?.clientCallId)
  expect(live.get().muted).toBe(false)
  // Each session was ended before the next one began.
  expect(asked.map(([name]) => name).filter(name => name === 'start' || name === 'stop')).toEqual([
    'start',
    'stop',
    'start',
    'stop',
    'start',
  ])
})

it.each<[string, (parts: ReturnType<typeof create>) => void]>([
  ['the user', ({ live }) => live.toggle()],
  [
    'another chat',
    ({ live, place }) => {
      place.chatId = 8
      live.followPage()
    },
  ],
  ['leaving the page', ({ leave }) => leave()],
])('is ended by %s, while it connects as well', async (_, end) => {
  // Once with the session running and once with start still unanswered.
  for (const isConnecting of [false, true]) {
    const parts = create()
    const { answers, live, of, start } = parts
    let refuse = (_failure: Error) => {}
    if (isConnecting)
      answers.start = () =>
        new Promise((_, reject) => {
          refuse = reject
        })
    await start()
    end(parts)
    // The refusal arrives after the end, so it must not appear as an error. While the session
    // runs, this does nothing.
    refuse(new Error('ended'))
    await settled()
    expect(live.get()).toMatchObject({ active: false, error: '' })
    expect(freeMicrophone).toHaveBeenCalled()
    expect(of('stop')).toHaveLength(1)
  }
})

it('ends at the service although the microphone never opens', async () => {
  vi.useRealTimers()
  // The timeouts are needed here as well, because the end waits for the microphone with a time
  // limit.
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] })
  let open: (stream: object) => void = () => undefined
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(
    new Promise(resolve => {
      open = resolve as typeof open
    }),
  )
  const { live, of, start } = create()
  await start()
  live.stop()
  await settled()
  // The stop is held back while the start is still under way, yet for no more than two seconds.
  expect(of('stop')).toEqual([])
  await vi.advanceTimersByTimeAsync(2_000)
  expect(of('stop')).toHaveLength(1)
  // A microphone granted after the end is released at once, or it would stay open with nobody
  // listening.
  open({ getTracks: () => [{ stop: freeMicrophone }] })
  await settled()
  expect(freeMicrophone).toHaveBeenCalledOnce()
})

it('goes on in another session for another voice, and not for another drawing', async () => {
  const { answers, live, of, sessions, start } = create()
  await start()
  live.toggleMute()
  // How the sound is drawn concerns only the page, so the session stays.
  live.changeSettings({ audioVisual: 'spectrum' })
  expect(of('stop')).toEqual([])
  let stopped = () => {}
  // Keeps the old session ending. The new one may not start before this is answered, though the
  // state already shows connecting.
  answers.stop = () => new Promise<void>(resolve => (stopped = resolve))
  live.changeSettings({ voiceProfileId: 'ivo' })
  await settled()
  expect(live.get()).toMatchObject({ active: true, phase: 'connecting', muted: true })
  expect(sessions).toHaveLength(1)
  stopped()
  await settled()
  expect(live.get()).toMatchObject({ active: true, phase: 'listening', muted: true })
  const [first, second] = of('start').map(([, input]) => input as Record<string, unknown>)
  // The same call goes on, with its id unchanged; only the chat, known by now, and the voice
  // differ.
  expect(second).toEqual({ ...first, chatId: 7, voiceProfileId: 'ivo' })

  live.changeSettings({ voiceProfileId: 'maren' })
  // Stopped while the change still waits for the old session: once that has ended, no third may
  // start.
  live.stop()
  stopped()
  await settled()
  expect(sessions).toHaveLength(2)
})

it('loses the avatar quietly', async () => {
  const { avatar, avatarTells, happen, live, of, start } = create()
  // The catalogue, which lists the avatars, is read before one is chosen.
  await settled()
  live.changeSettings({ visualMode: 'avatar' })
  await start()
  happen({ type: 'avatar-ice', iceServers: [] })
  expect(avatar.connect).toHaveBeenCalled()
  happen({ type: 'playback-start', itemId: 'a', audioSource: 'avatar' })
  expect(avatar.startPlayback).toHaveBeenCalled()
  // The time before the avatar is heard doesn't count: of 350 ms since the start, 250 are
  // reported.
  vi.advanceTimersByTime(100)
  avatarTells()?.onPlaybackChanged?.(true)
  vi.advanceTimersByTime(250)
  live.interrupt()
  expect(of('interrupt')).toEqual([['interrupt', { itemId: 'a', audioEndMs: 250 }]])
  // Losing the picture costs neither the call nor its session: there is a notice instead of an
  // error, and the service is told once to stop the avatar.
  avatarTells()?.onState('unavailable')
  expect(live.get()).toMatchObject({ active: true, error: '', avatarState: 'unavailable' })
  expect(live.get().notice).toContain('Avatar unavailable. Your voice conversation continues')
  expect(of('disableAvatar')).toHaveLength(1)
  live.changeSettings({ visualMode: 'audio' })
  expect(live.get().notice).toBe('Voice conversation continues without the avatar.')
  expect(of('start')).toHaveLength(1)
})

it('tells the service that the avatar isn’t wanted any more, as soon as it is there', async () => {
  const { answers, avatar, live, of, start } = create()
  await settled()
  live.changeSettings({ visualMode: 'avatar' })
  let connect = (_started: object) => {}
  // Without an answer there is no session yet that could be told. The avatar closes at once, and
  // the request follows when start is answered.
  answers.start = () => new Promise(resolve => (connect = resolve))
  await start()
  live.changeSettings({ visualMode: 'audio' })
  expect(avatar.close).toHaveBeenCalled()
  expect(of('disableAvatar')).toEqual([])
  connect({ chatId: 7 })
  await settled()
  expect(of('disableAvatar')).toHaveLength(1)
  expect(live.get()).toMatchObject({ active: true, phase: 'listening' })
})

it('goes on without sound', async () => {
  outputState = 'suspended'
  const { happen, live, of, start } = create()
  // The microphone has a context of its own.
  const resume = vi.spyOn(Context.prototype, 'resume').mockImplementationOnce(async function (this: Context) {
    // Applies to one resume only, the speaker's, which comes first. The microphone's context then
    // runs as outputState says.
    this.state = 'suspended'
  })
  outputState = 'running'
  await start()
  expect(resume).toHaveBeenCalled()
  expect(live.get().notice).toContain('Audio playback is unavailable.')
  // The reply can't be heard, so the phase doesn't claim to be speaking. The service was still
  // told once that playback is ready.
  happen({ type: 'playback-start', itemId: 'a' })
  happen(sound('a'))
  expect(live.get().phase).toBe('listening')
  expect(of('playbackReady')).toHaveLength(1)

  // An avatar that can't be heard isn't waited for.
  resume.mockImplementationOnce(async function (this: Context) {
    this.state = 'suspended'
  })
  live.changeSettings({ visualMode: 'avatar' })
  await settled()
  expect(live.get()).toMatchObject({ phase: 'listening', avatarState: 'idle' })
  expect(of('disableAvatar')).toHaveLength(1)
})

// A refusal with words of its own is shown as it is; one without gets a sentence that says which
// step failed.
it.each<[string, Answers, string]>([
  ['start', { start: () => Promise.reject(new Error('Live voice is busy.')) }, 'Live voice is busy.'],
  ['playbackReady', { playbackReady: () => Promise.reject(new Error()) }, 'could not finish preparing audio'],
  [
    'sendAudio',
    {
      // Throws at once instead of rejecting, so the conversation has to catch both ways of
      // failing.
      sendAudio: () => {
        throw new Error()
      },
    },
    'The microphone audio could not be sent.',
  ],
  ['capabilities', { capabilities: async () => ({ ...catalog, available: false }) }, 'is not available right now'],
])('fails with what %s refuses', async (_, refusals, message) => {
  const { hear, live, start } = create(refusals)
  await start()
  // Matters to the sendAudio row; in the others the call has failed by now.
  hear(0)
  await settled()
  expect(live.get()).toMatchObject({ active: false, error: expect.stringContaining(message) })
})

it('asks for the voices again until they are there, by itself or when it is told to', async () => {
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] })
  const capabilities = vi.fn(async (): Promise<unknown> => catalog)
  // Three refusals, then the catalogue: the first reading, the one after 5 seconds and the one by
  // hand fail, and the fourth succeeds.
  for (const _ of [1, 2, 3]) capabilities.mockRejectedValueOnce(new Error('Busy'))
  const { live } = create({ capabilities })
  await settled()
  expect([live.isAvailable(), live.get().catalogError]).toEqual([false, expect.stringContaining('could not be loaded')])
  vi.advanceTimersByTime(5_000)
  await settled()
  // The second wait is longer than the first: 9,999 ms after the second failure nothing has been
  // asked yet.
  vi.advanceTimersByTime(9_999)
  expect(capabilities).toHaveBeenCalledTimes(2)
  // Asking by hand replaces the waiting attempt and starts the waits anew, so after this failure 5
  // seconds are enough again.
  await live.readCatalog()
  vi.advanceTimersByTime(5_000)
  await settled()
  expect([live.isAvailable(), live.get().catalogError]).toEqual([true, ''])
  // Once the catalogue is there, no further attempt is waiting, even ten minutes later.
  vi.advanceTimersByTime(600_000)
  expect(capabilities).toHaveBeenCalledTimes(4)
})
