/*
 * Runs a live conversation from the request for a grant to its single 'ended' event. A start moves
 * from pending to a connection once the grant has been checked, and the connection becomes ready
 * when the service names the expected session. From then on the page's calls become frames to the
 * service, and the service's frames become events for the page. Both directions first check that
 * the connection still stands and belongs to the signed-in account. Errors of the connection and
 * ordinary stops meet in one place, which releases the timer and the socket.
 */
import type { Stop } from '../../../platform/index.ts'
import {
  type LiveVoiceErrorCode,
  type LiveVoiceEvent,
  type LiveVoiceMetrics,
  type LiveVoiceStarted,
  type LiveVoiceStartInput,
  type LiveVoiceState,
  liveVoiceErrors,
  parseLiveVoiceMetrics,
} from '../../../shared/live-voice.ts'
import { compact, fields } from '../../../shared/plain-checks.ts'
import { isLiveAudio } from '../../../shared/voice.ts'
import type { Clock } from '../../core/index.ts'
import {
  isVoiceItemId,
  MAX_VOICE_BACKLOG_BYTES,
  type OpenVoiceSocket,
  trustedLiveVoiceUrl,
  VOICE_CONNECT_LIMIT_MS,
  type VoiceSocket,
} from '../relay/index.ts'
import { AvatarExchange } from './avatar-exchange.ts'
import { type LiveVoiceGrant, readLiveVoiceGrant } from './grant.ts'
import { SpokenItems } from './spoken-items.ts'

/**
 * A longer text is dropped whole, not cut.
 */
const MAX_TRANSCRIPT_CHARACTERS = 24_000
/**
 * One hour, itself still allowed.
 */
const MAX_PLAYBACK_POSITION_MS = 3_600_000
/** Between two reports, and between two measurements of the way to the service. */
const REPORT_SPACING_MS = 1_000
/** After that, an answer that didn't come isn't waited for. */
const PING_PATIENCE_MS = 10_000
/**
 * A round trip that is longer, or negative, is not reported.
 */
const LONGEST_ROUND_TRIP_MS = 60_000

/**
 * Typed as unknown so that any value can be looked up, while the compiler still checks that each
 * entry is a real state.
 */
const states: readonly unknown[] = ['listening', 'thinking', 'checking', 'speaking'] satisfies LiveVoiceState[]
const isState = (value: unknown): value is LiveVoiceState => states.includes(value)

interface LiveVoiceRelayOptions {
  /** Names the signed-in account: another one ends the conversation. */
  identity(): string | null
  /** The origin of the assistant service. */
  trustedOrigin(): string
  /** Asks the service for a grant; its answer comes unchecked. */
  createSession(input: LiveVoiceStartInput): Promise<unknown>
  /**
   * Runs in the middle of the relay's own steps, so a listener may call back into it. Ending and
   * losing the avatar therefore change their state before they emit.
   */
  emit(event: LiveVoiceEvent): void
  openSocket: OpenVoiceSocket
  clock: Clock
  /** Milliseconds on a clock that nobody sets. */
  elapsed(): number
}

/**
 * Everything that belongs to one socket. Callbacks and helpers compare this object by reference,
 * so a late event of an earlier connection can't touch the one that replaced it.
 */
interface Connection {
  readonly sessionId: string
  readonly identity: string
  /**
   * The service's own id, used only to recognise its ready frame. Events to the page carry
   * sessionId instead.
   */
  readonly serviceSessionId: string
  readonly socket: VoiceSocket
  /**
   * Called when the session is ready and again when it ends, so it must bear a second call.
   */
  readonly stopTimer: Stop
  readonly items: SpokenItems
  readonly avatar: AvatarExchange
  /**
   * This and refused settle the promise that start waits for. After the first of them, a later
   * refusal has no effect.
   */
  started(): void
  refused(failure: Error): void
  ready: boolean
  playbackReady: boolean
  /**
   * In elapsed() milliseconds, like lastPing. Both begin at minus infinity, so the first report
   * and the first ping pass at once.
   */
  lastReport: number
  lastPing: number
  pings: number
  /**
   * The measurement still waiting for its answer, or null.
   */
  ping: { sequence: number; startedAt: number } | null
}

type Frame = Record<string, unknown>
/** Without the session, which is always the connection's. */
type EventOf<E = LiveVoiceEvent> = E extends unknown ? Omit<E, 'sessionId'> : never

/**
 * One spoken conversation between the page and the assistant's voice service. The ticket that lets it in is spent here
 * and reaches nobody else; every frame is checked, in both directions.
 */
export class LiveVoiceRelay {
  private connection: Connection | null = null
  /** The start whose grant is on its way. */
  private pending: string | null = null
  /**
   * Raised by each start and each close, so a start can tell after waiting whether it is still the
   * latest.
   */
  private generation = 0

  constructor(private readonly options: LiveVoiceRelayOptions) {}

  /** Answers once the service is ready to listen. */
  async start(input: LiveVoiceStartInput): Promise<LiveVoiceStarted> {
    // Ends whatever stands or is pending before the new id is noted, so there is one conversation
    // at a time.
    this.close()
    const { identity, createSession, trustedOrigin, clock } = this.options
    // On a new relay the close above makes this 1 and the start makes it 2. A close while the
    // grant is on its way makes it 3, and the start that remembers 2 gives up.
    const generation = ++this.generation
    this.pending = input.sessionId
    try {
      const account = identity()
      if (account === null) throw new Error('Sign in to use live voice.')
      const answer = await createSession(input)
      // The account is compared too, so a grant made for one user is never spent under another.
      if (this.generation !== generation || identity() !== account)
        throw new Error('The live voice session changed while connecting.')
      const grant = readLiveVoiceGrant(answer, input, clock.now())
      // The address is checked before a socket exists, so the ticket can't go to a host that isn't
      // accepted.
      const url = trustedLiveVoiceUrl(grant.access.websocket_url, trustedOrigin())
      await this.connect(url, grant, account, input.visualMode === 'avatar')
      return grant.started
    } finally {
      // A start that was overtaken must not wipe the pending id of the one that replaced it.
      if (this.generation === generation) this.pending = null
    }
  }

  /** Ends the session of this id, whether it stands already or not. */
  stop(sessionId: string): void {
    if (this.pending === sessionId || this.connection?.sessionId === sessionId) this.close()
  }

  close(): void {
    // Raised even when nothing is running, which also turns away a grant that is still on its way.
    this.generation++
    const { pending, connection } = this
    this.pending = null
    if (connection) {
      // A farewell is only sent for a session that the service has confirmed.
      if (connection.ready && connection.socket.isOpen) {
        try {
          connection.socket.send({ type: 'session.stop' })
        } catch {
          // It ends here either way.
        }
      }
      this.finish(connection)
    } else if (pending !== null) this.options.emit({ sessionId: pending, type: 'ended' })
  }

  /** One piece of what the microphone hears. */
  sendAudio(sessionId: string, pcm: Uint8Array): void {
    const connection = this.of(sessionId)
    // Audio from before the ready frame is dropped, not kept for later, and an empty chunk isn't
    // an error.
    if (!connection.ready || pcm.length === 0) return
    if (!isLiveAudio(pcm)) throw new Error('That microphone audio chunk is invalid.')
    // When the socket can't keep up, the conversation ends rather than letting speech arrive ever
    // later.
    if (connection.socket.backlog > MAX_VOICE_BACKLOG_BYTES) this.fail(connection, 'audio_backpressure')
    else this.transmit(connection, pcm)
  }

  playbackReady(sessionId: string): void {
    const connection = this.of(sessionId)
    const { ready, socket } = connection
    if (!ready || !socket.isOpen) throw new Error('Live voice playback is not connected.')
    if (connection.playbackReady) return
    // Sent directly, so a failing send reaches the caller. The flag is set only afterwards, which
    // leaves a further try open.
    socket.send({ type: 'playback.ready' })
    connection.playbackReady = true
  }

  /** The user spoke over the item when so much of it had been heard. */
  interrupt(sessionId: string, itemId: string, audioEndMs: number): void {
    const connection = this.of(sessionId)
    const { items, ready } = connection
    const isPosition = Number.isInteger(audioEndMs) && audioEndMs >= 0 && audioEndMs <= MAX_PLAYBACK_POSITION_MS
    if (!isPosition || !items.hasPlayed(itemId)) throw new Error('That playback interruption is invalid.')
    // Blocked before the service is told, so audio and transcripts already on their way are
    // dropped.
    items.block(itemId)
    if (ready) this.transmit(connection, { type: 'playback.interrupted', item_id: itemId, audio_end_ms: audioEndMs })
  }

  /** Stops the answer, also one of which nothing was heard yet. */
  interruptResponse(sessionId: string): void {
    const connection = this.of(sessionId)
    const { items } = connection
    // With nothing playing there is no item to block, but the service is still asked to stop.
    if (items.current !== null) items.block(items.current)
    this.control(connection, { type: 'response.interrupt' })
  }

  connectAvatar(sessionId: string, clientSdp: string): void {
    const connection = this.of(sessionId)
    // The order matters: offer() uses up the single offer, so it must not run while the session
    // isn't ready.
    if (!connection.ready || !connection.avatar.offer(clientSdp)) throw new Error('That avatar connection is invalid.')
    this.control(connection, { type: 'avatar.connect', client_sdp: clientSdp })
  }

  avatarReady(sessionId: string): void {
    const connection = this.of(sessionId)
    // Throws before the service's answer has come, and gives false from the second call on.
    if (connection.avatar.ready()) this.control(connection, { type: 'avatar.ready' })
  }

  disableAvatar(sessionId: string): void {
    const connection = this.of(sessionId)
    const { avatar } = connection
    if (avatar.disabled || !avatar.wanted) return
    // Set before the frame is sent, so that servers or answers still arriving are ignored. The
    // page gets no event, since it asked for this itself.
    avatar.disabled = true
    this.control(connection, { type: 'avatar.disable' })
  }

  telemetry(sessionId: string, given: LiveVoiceMetrics): void {
    const connection = this.of(sessionId)
    // Checked before the spacing, so an invalid report throws even when a valid one would be
    // dropped as too early.
    const metrics = parseLiveVoiceMetrics(given)
    if (!metrics) throw new Error('That voice performance report is invalid.')
    const now = this.options.elapsed()
    if (now - connection.lastReport < REPORT_SPACING_MS) return
    connection.lastReport = now
    this.control(connection, { type: 'telemetry', metrics })
  }

  /** The answer comes as an event. */
  measureLatency(sessionId: string): void {
    const connection = this.of(sessionId)
    const startedAt = this.options.elapsed()
    const sinceLast = startedAt - connection.lastPing
    // An unanswered ping holds back the next for 10,000 ms, an answered one for 1,000 ms, both
    // counted from when it was sent. At exactly that age the next one goes out.
    if (sinceLast < (connection.ping ? PING_PATIENCE_MS : REPORT_SPACING_MS)) return
    const sequence = ++connection.pings
    connection.lastPing = startedAt
    connection.ping = { sequence, startedAt }
    this.control(connection, { type: 'telemetry.ping', sequence })
  }

  private connect(url: string, { access, started }: LiveVoiceGrant, identity: string, hasAvatar: boolean) {
    const { openSocket, clock } = this.options
    // The ticket moves out of the grant, which start still holds, into a variable that is emptied
    // on first use.
    let ticket: string | null = access.ticket
    access.ticket = ''
    // Fulfilled by the service's ready frame, not by the open socket, and rejected when the
    // connection ends before that.
    return new Promise<void>((resolve, refused) => {
      // Wraps a socket callback so that it runs only for the standing connection. The check also
      // closes the conversation if the account has changed, so a frame for the former user isn't
      // passed on.
      const whileCurrent =
        <T extends unknown[]>(act: (...details: T) => void) =>
        (...details: T) => {
          if (this.current() === connection) act(...details)
        }
      // The callbacks below refer to this constant, so openSocket and the timer must not call them
      // before the object is complete.
      const connection: Connection = {
        sessionId: started.sessionId,
        identity,
        serviceSessionId: access.session_id,
        items: new SpokenItems(),
        avatar: new AvatarExchange(hasAvatar),
        started: () => {
          resolve()
          this.emit(connection, { type: 'ready', chatId: started.chatId })
        },
        refused,
        ready: false,
        playbackReady: false,
        lastReport: Number.NEGATIVE_INFINITY,
        lastPing: Number.NEGATIVE_INFINITY,
        pings: 0,
        ping: null,
        stopTimer: clock.after(VOICE_CONNECT_LIMIT_MS, () => this.fail(connection)),
        socket: openSocket(url, {
          opened: () => {
            const start = { type: 'session.start', ticket }
            // Emptied before the check, so it is gone even if the connection has meanwhile been
            // replaced.
            ticket = null
            if (this.current() === connection) this.transmit(connection, start)
          },
          audio: whileCurrent(pcm => this.hear(connection, pcm)),
          frame: whileCurrent(frame => this.receive(connection, fields(frame))),
          failed: whileCurrent(() => this.fail(connection)),
          // Needs no wrapper, since finish ignores a connection that no longer stands.
          closed: () => this.finish(connection),
        }),
      }
      // The pending id gives way to the connection in one go, so a close finds one or the other
      // and reports a single end.
      this.connection = connection
      this.pending = null
    })
  }

  /** The connection, while the account is the one that it was made for. */
  private current(): Connection | null {
    // Closing clears the field, so after a change of account this returns null.
    if (this.connection && this.connection.identity !== this.options.identity()) this.close()
    return this.connection
  }

  private of(sessionId: string): Connection {
    const connection = this.current()
    // With no connection the id is undefined, which matches no session, so this throws as well.
    if (connection?.sessionId !== sessionId) throw new Error('That live voice session is no longer active.')
    return connection
  }

  private emit({ sessionId }: Connection, event: EventOf): void {
    this.options.emit({ sessionId, ...event })
  }

  /**
   * A send that throws ends the conversation and doesn't reach the caller.
   */
  private transmit(connection: Connection, frame: object): void {
    try {
      connection.socket.send(frame)
    } catch {
      this.fail(connection)
    }
  }

  /**
   * For frames that need a confirmed session. Here the caller does get an error when there is
   * none.
   */
  private control(connection: Connection, frame: object): void {
    if (!connection.ready || !connection.socket.isOpen) throw new Error('Live voice is not connected.')
    this.transmit(connection, frame)
  }

  private fail(connection: Connection, given: unknown = 'connection_failed'): void {
    if (this.connection !== connection) return
    // Only the table's own keys count, so a code such as 'toString', which every object inherits,
    // becomes 'connection_failed'.
    const isKnown = typeof given === 'string' && Object.hasOwn(liveVoiceErrors, given)
    const code = isKnown ? (given as LiveVoiceErrorCode) : 'connection_failed'
    const message = liveVoiceErrors[code]
    this.emit(connection, { type: 'error', code, message })
    this.finish(connection, message)
  }

  private finish(connection: Connection, reason = 'Live voice stopped before connecting.'): void {
    if (this.connection !== connection) return
    // Cleared first: closing the socket or emitting may lead back here, and the check above then
    // stops a second 'ended'.
    this.connection = null
    connection.stopTimer()
    connection.refused(new Error(reason))
    connection.socket.close()
    this.emit(connection, { type: 'ended' })
  }

  private hear(connection: Connection, pcm: Uint8Array): void {
    const { ready, items } = connection
    // Audio carries no item id and belongs to the current item. Without one it is dropped before
    // its size is checked, so leftovers of an interrupted answer can't end the conversation.
    if (!ready || items.current === null) return
    if (isLiveAudio(pcm)) this.emit(connection, { type: 'audio', itemId: items.current, pcm })
    else this.fail(connection)
  }

  private receive(connection: Connection, frame: Frame): void {
    switch (frame.type) {
      case 'session.ready':
        if (connection.ready || frame.session_id !== connection.serviceSessionId) return
        // Set before started(), which emits, so a listener that calls back at once finds the
        // session ready.
        connection.ready = true
        connection.stopTimer()
        connection.started()
        return
      case 'session.error':
        this.fail(connection, frame.code)
        return
      case 'session.ended':
        this.finish(connection)
        return
      default:
        // Before the session is ready, only its ready, error and end frames count.
        if (connection.ready) this.follow(connection, frame)
    }
  }

  /** What the service says in the course of a conversation. Whatever isn't known is left alone. */
  private follow(connection: Connection, frame: Frame): void {
    const { items } = connection
    const { type } = frame
    // A missing or malformed id becomes null, which most cases drop but a clear takes to mean the
    // current item.
    const itemId = isVoiceItemId(frame.item_id) ? frame.item_id : null
    switch (type) {
      case 'performance': {
        const metrics = parseLiveVoiceMetrics(frame.metrics)
        if (metrics) this.emit(connection, { type, metrics })
        return
      }
      case 'telemetry.pong':
        this.measured(connection, frame.sequence)
        return
      case 'avatar.unavailable':
      case 'avatar.ice':
      case 'avatar.answer':
        this.followAvatar(connection, frame)
        return
      case 'session.state':
        if (isState(frame.state)) this.emit(connection, { type: 'state', state: frame.state })
        return
      case 'transcript.delta':
      case 'transcript.final': {
        const { role, text } = frame
        if (itemId === null || (role !== 'user' && role !== 'assistant')) return
        if (typeof text !== 'string' || text.length > MAX_TRANSCRIPT_CHARACTERS) return
        // Only the assistant's words can be cut off. What the user said is passed on regardless.
        if (role === 'assistant' && items.isBlocked(itemId)) return
        this.emit(connection, { type: 'transcript', role, itemId, text, final: type === 'transcript.final' })
        return
      }
      case 'playback.start': {
        if (itemId === null || !items.begin(itemId)) return
        const { audio_source: source } = frame
        // An unknown source doesn't stop the playback; it is simply not named.
        const audioSource = source === 'pcm' || source === 'avatar' ? source : undefined
        this.emit(connection, { type: 'playback-start', itemId, ...compact({ audioSource }) })
        return
      }
      case 'playback.done':
        // An interrupted item is no longer current, so its late end isn't reported.
        if (itemId === null || itemId !== items.current) return
        items.current = null
        this.emit(connection, { type: 'playback-done', itemId })
        return
      case 'playback.clear': {
        // If 'c' is playing, a clear without an id blocks and reports 'c'. Repeated, it finds
        // nothing current and is reported without an id. An id that never played is ignored.
        const cleared = itemId ?? items.current
        if (cleared === null) this.emit(connection, { type: 'playback-clear' })
        else if (items.hasPlayed(cleared)) {
          items.block(cleared)
          this.emit(connection, { type: 'playback-clear', itemId: cleared })
        }
      }
    }
  }

  private measured(connection: Connection, sequence: unknown): void {
    const { ping } = connection
    // If ping 2 was given up for ping 3, a late answer to 2 no longer matches and can't be timed
    // against the start of 3.
    if (!ping || ping.sequence !== sequence) return
    connection.ping = null
    const elapsed = this.options.elapsed() - ping.startedAt
    if (elapsed >= 0 && elapsed <= LONGEST_ROUND_TRIP_MS)
      this.emit(connection, { type: 'performance', metrics: { relay_round_trip_ms: elapsed } })
  }

  private followAvatar(connection: Connection, { type, ice_servers, server_sdp }: Frame): void {
    const { avatar } = connection
    // The service already knows, so nothing is sent back.
    if (type === 'avatar.unavailable') {
      this.loseAvatar(connection)
      return
    }
    if (avatar.disabled) return
    if (type === 'avatar.ice') {
      const iceServers = avatar.servers(ice_servers)
      if (iceServers) {
        this.emit(connection, { type: 'avatar-ice', iceServers })
        return
      }
    } else if (avatar.answer(server_sdp)) {
      this.emit(connection, { type: 'avatar-answer', serverSdp: server_sdp })
      return
    }
    // Reached when servers or an answer were refused as malformed or out of order: the service is
    // told to stop the avatar, then the page.
    this.transmit(connection, { type: 'avatar.disable' })
    this.loseAvatar(connection)
  }

  /** The voice goes on. */
  private loseAvatar(connection: Connection): void {
    connection.avatar.disabled = true
    // The send before this may have failed and ended the conversation, and nothing should follow
    // its 'ended'.
    if (this.connection !== connection) return
    const message = 'The avatar is unavailable. Voice is still connected.'
    this.emit(connection, { type: 'avatar-unavailable', message })
  }
}
