/*
 * Answers the window's live voice requests and keeps the rules around a conversation, while
 * LiveVoiceRelay handles the session with the service. A request is checked for availability and
 * shape, then goes to LiveConversation or straight to its relay. A start redeems the shortcut,
 * watches the window, renews the proof, takes the microphone and lets the relay connect, in that
 * order. Events come back through deliver(), which frees the microphone on 'ended'. A lost window,
 * a changed account or dispose() ends both waiting starts and a running conversation.
 */
import type { Sender, Stop } from '../../../platform/index.ts'
import { isLiveVoiceProfileId } from '../../../shared/assistant/index.ts'
import {
  type LiveVoiceEvent,
  type LiveVoicePermissionMode,
  type LiveVoiceStarted,
  type LiveVoiceStartInput,
  parseLiveVoiceMetrics,
} from '../../../shared/live-voice.ts'
import { compact, fields, hasOnlyKeys } from '../../../shared/plain-checks.ts'
import { bytesOf, isPositiveId, isVoiceIdentifier } from '../../../shared/voice.ts'
import { type Clock, type LiveWindow, type Requests, sendEvent, WindowWatch } from '../../core/index.ts'
import { assistantAccount } from '../../identity/index.ts'
import type { VynAiAccess } from '../../session/index.ts'
import type { AudioLease, AudioSessionArbiter } from '../audio-session-arbiter.ts'
import { assertVoiceConversationsAvailable } from '../availability.ts'
import type { OpenVoiceSocket } from '../relay/index.ts'
import type { VoiceShortcutRuntime } from '../shortcut/voice-shortcut-runtime.ts'
import { LiveVoiceRelay } from './live-voice-relay.ts'

interface LiveVoiceIpcOptions extends Pick<VoiceShortcutRuntime, 'assertAudioAllowed' | 'consumeShortcut'> {
  access: Pick<VynAiAccess, 'vynAi' | 'withVynAiSession' | 'currentSession' | 'onSessionChanged'>
  getWindow: LiveWindow
  audio: AudioSessionArbiter
  storeBuild: boolean
  /** The origin of the assistant service. */
  trustedOrigin(): string
  openSocket: OpenVoiceSocket
  clock: Clock
}

const UNAVAILABLE = 'Live voice is unavailable in this window.'
const changed = () => new Error('The live voice session changed while connecting.')

const INVALID = 'That live voice session is invalid.'
const readSessionId = (value: unknown): string => {
  const { sessionId } = fields(value)
  if (!isVoiceIdentifier(sessionId)) throw new Error(INVALID)
  return sessionId
}

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
/**
 * The satisfies clause checks that each entry is a real mode, but doesn't notice a mode that is
 * missing here. The list is typed as unknown so that includes() takes an unchecked value.
 */
const permissionModes: readonly unknown[] = ['auto', 'read-only', 'full-access'] satisfies LiveVoicePermissionMode[]
/**
 * A key that isn't in this list makes the whole start fail, so a new option needs an entry here
 * and a rule in readStart().
 */
const startKeys: readonly (keyof LiveVoiceStartInput)[] = [
  'sessionId',
  'chatId',
  'permissionMode',
  'visualMode',
  'voiceProfileId',
  'avatarProfileId',
  'clientCallId',
  'shortcutRequestId',
]

/** The service takes the session's id for the key that makes a second try the same start, and refuses shorter ones. */
const SHORTEST_KEY = 16

/**
 * The rules are tried in their order and the first that fails gives the sentence. An id of 15
 * characters is refused before them, one of 16 goes on to them.
 */
const readStart = (value: unknown): LiveVoiceStartInput => {
  const sessionId = readSessionId(value)
  if (sessionId.length < SHORTEST_KEY) throw new Error(INVALID)
  const given = fields(value)
  const { chatId, visualMode, voiceProfileId, avatarProfileId, clientCallId, shortcutRequestId } = given
  const isChosen = (id: unknown) => id === undefined || isLiveVoiceProfileId(id)
  const rules: [boolean, string][] = [
    [chatId === null || isPositiveId(chatId), 'That chat is unavailable.'],
    [permissionModes.includes(given.permissionMode), 'That voice permission mode is invalid.'],
    [[undefined, 'audio', 'avatar'].includes(visualMode as undefined), 'That voice view is invalid.'],
    [isChosen(voiceProfileId) && isChosen(avatarProfileId), 'That live voice profile is invalid.'],
    [
      clientCallId === undefined || (typeof clientCallId === 'string' && UUID.test(clientCallId)),
      'That voice call is invalid.',
    ],
    [hasOnlyKeys(given, startKeys), 'That live voice option is unsupported.'],
    [
      shortcutRequestId === undefined || typeof shortcutRequestId === 'string',
      'That voice shortcut expired. Press the shortcut again.',
    ],
  ]
  for (const [holds, sentence] of rules) if (!holds) throw new Error(sentence)
  return { ...compact(given), sessionId } as LiveVoiceStartInput
}

const readControl = (value: unknown): string => {
  if (!hasOnlyKeys(fields(value), ['sessionId'])) throw new Error('That voice control is invalid.')
  return readSessionId(value)
}

/** The one live conversation of the process: it holds the microphone, and belongs to a window and an account. */
class LiveConversation {
  readonly relay: LiveVoiceRelay
  private lease: AudioLease | null = null
  /** Starts that wait for the account's proof; they don't have the microphone yet. */
  private readonly waiting = new Set<{ sessionId: string }>()
  /** Whose conversation it is. */
  private account: string | null = null
  private readonly window = new WindowWatch('sight', { left: () => this.close() })
  private readonly stopObserving: Stop
  private disposed = false

  constructor(private readonly options: LiveVoiceIpcOptions) {
    const { access, trustedOrigin, openSocket, clock } = options
    this.relay = new LiveVoiceRelay({
      identity: () => this.identity(),
      trustedOrigin,
      createSession: input => this.createSession(input),
      emit: event => this.deliver(event),
      openSocket,
      clock,
      elapsed: () => performance.now(),
    })
    // The same account with a new token goes on talking.
    this.stopObserving = access.onSessionChanged(() => {
      // The account is noted before the renewal begins, so the notice of a renewal compares equal.
      // After a sign-out or a change of user it doesn't, and the conversation closes.
      if (this.identity() !== this.account) this.close()
    })
  }

  /**
   * Disposing doesn't remove the handlers, so this is what makes them refuse afterwards.
   */
  assertAvailable(): void {
    assertVoiceConversationsAvailable(this.options.storeBuild)
    if (this.disposed) throw new Error(UNAVAILABLE)
  }

  /** A token that has lapsed while its renewal is on the way is still the same account's. */
  identity(): string | null {
    return assistantAccount(this.options.access.currentSession())
  }

  /**
   * Taking shortcutRequestId out of the input keeps it from the service. It is redeemed before the
   * first await, so a press that has expired costs no renewal.
   */
  async start({ shortcutRequestId, ...input }: LiveVoiceStartInput, from: Sender): Promise<LiveVoiceStarted> {
    const { audio, assertAudioAllowed, consumeShortcut } = this.options
    if (shortcutRequestId !== undefined) consumeShortcut(shortcutRequestId, from)
    // Watched before the first wait, so that a window minimized during the renewal ends the start.
    this.window.watch(from.window)
    await this.renewProof(input.sessionId)
    // This was checked when the request arrived, but the renewal took time and the answer may
    // differ by now.
    assertAudioAllowed()
    // Outside the try: when someone else has the microphone this throws, and there is no lease of
    // ours to give back. A cancelled lease closes the relay, whose 'ended' event then leads to
    // release().
    const lease = audio.acquire('live', input.sessionId, () => this.relay.close())
    this.lease = lease
    try {
      return await this.relay.start(input)
    } catch (failure) {
      this.release(lease)
      throw failure
    }
  }

  /**
   * A start that still waits for its proof is unknown to the relay, so both places are asked.
   */
  stop(sessionId: string): void {
    this.abandon(sessionId)
    this.relay.stop(sessionId)
  }

  dispose(): void {
    if (this.disposed) return
    this.disposed = true
    this.stopObserving()
    this.window.stop()
    this.close()
  }

  /** A renewal changes the session, so it comes before anything that a changed session ends. */
  private async renewProof(sessionId: string): Promise<void> {
    const { access } = this.options
    if (!access.currentSession()) throw new Error('Sign in to use live voice.')
    this.account = this.identity()
    // An object of its own, because two starts with the same id must be told apart in the set.
    const start = { sessionId }
    this.waiting.add(start)
    try {
      await access.withVynAiSession(async () => undefined)
      // Gone from the set means that abandon() ended it during the wait and has sent its 'ended'
      // event. The caller still needs the refusal.
      if (!this.waiting.has(start)) throw changed()
    } finally {
      this.waiting.delete(start)
    }
  }

  /**
   * Lease and account are noted before the wait and compared once the session is there. Without
   * that, a conversation that ended or changed hands meanwhile would still open a session at the
   * service.
   */
  private createSession(input: LiveVoiceStartInput): Promise<unknown> {
    const { access, audio, assertAudioAllowed } = this.options
    const { lease } = this
    const account = this.identity()
    return access.withVynAiSession(async session => {
      if (!lease || !audio.owns(lease) || this.identity() !== account) throw changed()
      assertAudioAllowed()
      return access.vynAi.startLiveVoice(session, input)
    })
  }

  private deliver(event: LiveVoiceEvent): void {
    const { lease } = this
    // Freed before the event goes out, so a screen that starts again on 'ended' finds the
    // microphone free. The ids are compared because the event may be for a start that was still
    // waiting while another conversation holds the lease.
    if (event.type === 'ended' && lease?.sessionId === event.sessionId) this.release(lease)
    const window = this.options.getWindow()
    if (window && !window.destroyed) sendEvent(() => window, 'liveVoiceEvent', event)
    else this.relay.close()
  }

  private close(): void {
    this.abandon()
    this.relay.close()
  }

  private abandon(sessionId?: string): void {
    // A copy is walked and each start is removed before its event goes out, so what happens during
    // the delivery can't end it twice. Without a sessionId every waiting start is ended.
    for (const start of [...this.waiting]) {
      if (sessionId !== undefined && start.sessionId !== sessionId) continue
      this.waiting.delete(start)
      this.deliver({ sessionId: start.sessionId, type: 'ended' })
    }
  }

  private release(lease: AudioLease): void {
    this.options.audio.release(lease)
    // A late failure of an old start must not clear the lease of a newer one.
    if (this.lease === lease) this.lease = null
  }
}

/** Installs what the screens ask of live conversations. The answer ends a running one for good. */
export const registerLiveVoiceIpc = (requests: Requests, options: LiveVoiceIpcOptions): Stop => {
  const { access, assertAudioAllowed } = options
  const conversation = new LiveConversation(options)
  const { relay } = conversation
  const fromWindow = { mainFrameOnly: UNAVAILABLE }
  const available =
    <T>(read: (value: unknown) => T) =>
    (value: unknown): T => {
      conversation.assertAvailable()
      return read(value)
    }

  requests.handle(
    'liveVoiceCapabilities',
    available(() => undefined),
    async () => {
      // The account is noted before the call, so options loaded for one account aren't given to
      // another. With nobody signed in, null on both sides would compare equal, so null is refused
      // by itself.
      const account = conversation.identity()
      const catalogue = await access.withVynAiSession(session => access.vynAi.liveVoiceCapabilities(session))
      if (account === null || conversation.identity() !== account)
        throw new Error('The signed-in session changed while loading voice options.')
      return catalogue
    },
    fromWindow,
  )
  requests.handle(
    'liveVoiceStart',
    available(value => {
      assertAudioAllowed()
      return readStart(value)
    }),
    (input, from) => conversation.start(input, from),
    // The shortcut is a press of its own.
    { ...fromWindow, byPerson: ({ shortcutRequestId }) => (shortcutRequestId === undefined ? 'recently' : null) },
  )
  requests.listen('liveVoiceAudio', value => {
    conversation.assertAvailable()
    assertAudioAllowed()
    // Audio is listened to and gets no answer. A value that gives no bytes is dropped before its
    // session id is read.
    const pcm = bytesOf(fields(value).pcm)
    if (pcm) relay.sendAudio(readSessionId(value), pcm)
  })
  // Stopping goes through the conversation, which also knows the starts that wait. The controls
  // after it concern a session that the relay already has.
  requests.handle('liveVoiceStop', available(readSessionId), id => conversation.stop(id), fromWindow)
  requests.handle('liveVoicePlaybackReady', available(readSessionId), id => relay.playbackReady(id), fromWindow)
  requests.handle('liveVoiceInterruptResponse', available(readControl), id => relay.interruptResponse(id), fromWindow)
  requests.handle('liveVoiceDisableAvatar', available(readControl), id => relay.disableAvatar(id), fromWindow)
  requests.handle('liveVoiceAvatarReady', available(readControl), id => relay.avatarReady(id), fromWindow)
  requests.handle('liveVoiceMeasureLatency', available(readControl), id => relay.measureLatency(id), fromWindow)

  requests.handle(
    'liveVoiceInterrupt',
    available(value => {
      const { itemId, audioEndMs } = fields(value)
      if (typeof itemId !== 'string' || typeof audioEndMs !== 'number') throw new Error('That interruption is invalid.')
      return { sessionId: readSessionId(value), itemId, audioEndMs }
    }),
    ({ sessionId, itemId, audioEndMs }) => relay.interrupt(sessionId, itemId, audioEndMs),
    fromWindow,
  )
  requests.handle(
    'liveVoiceAvatarConnect',
    available(value => {
      const { clientSdp } = fields(value)
      if (typeof clientSdp !== 'string') throw new Error('That avatar connection is invalid.')
      return { sessionId: readSessionId(value), clientSdp }
    }),
    ({ sessionId, clientSdp }) => relay.connectAvatar(sessionId, clientSdp),
    fromWindow,
  )
  requests.handle(
    'liveVoiceTelemetry',
    available(value => {
      const given = fields(value)
      const metrics = parseLiveVoiceMetrics(given.metrics)
      // One extra key refuses the report even when the metrics themselves can be read.
      if (!metrics || !hasOnlyKeys(given, ['sessionId', 'metrics']))
        throw new Error('That voice performance report is invalid.')
      return { sessionId: readSessionId(value), metrics }
    }),
    ({ sessionId, metrics }) => relay.telemetry(sessionId, metrics),
    fromWindow,
  )

  return () => conversation.dispose()
}
