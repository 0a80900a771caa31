/*
 * Carries a spoken approval review between the application and the assistant service over one
 * socket. Starting checks a grant, opens the socket and spends the ticket; the connection can be
 * used once the service has confirmed the session. Each control then sets the state, a segment to
 * be spoken or a window to listen in, against which incoming frames and sound are judged. Socket
 * failures, the connect limit, a changed account and unexpected input all lead to the same closing
 * path, which drops the connection before it tells anyone.
 */
import type { Stop } from '../../platform/index.ts'
import { fields, hasControlCharactersInLines, isRecord } from '../../shared/plain-checks.ts'
import { isLiveAudio } from '../../shared/voice.ts'
import type { Clock } from '../core/index.ts'
import {
  isVoiceItemId,
  MAX_VOICE_BACKLOG_BYTES,
  type OpenVoiceSocket,
  trustedLiveVoiceUrl,
  usableAccess,
  VOICE_CONNECT_LIMIT_MS,
  type VoiceSocket,
} from './relay/index.ts'

/** 90 seconds. */
const MAX_SEGMENT_BYTES = 4_320_000
const MAX_SPOKEN_CHARACTERS = 12_000
const MAX_TRANSCRIPT_CHARACTERS = 2_200
const PURPOSE = 'native_approval'

export type ApprovalVoiceControl =
  | {
      type: 'approval.speak'
      segment_id: string
      stage: 'summary' | 'readback' | 'receipt'
      text: string
      review_digest: string | null
    }
  | {
      type: 'approval.listen'
      /** The segment that was just spoken. */
      segment_id: string
      listen_id: string
      stage: 'decision' | 'confirmation'
      expires_at: string
      review_digest: string | null
    }
  | { type: 'approval.cancel' }

/**
 * 'closed' comes once for each connection, also for one that never became ready. A start that
 * fails before its socket is opened tells nothing.
 */
export type ApprovalVoiceEvent =
  | { type: 'audio'; segment_id: string; pcm: Uint8Array }
  | { type: 'approval.spoken'; segment_id: string; text: string; review_digest: string | null }
  | { type: 'playback.start' | 'playback.done'; segment_id: string }
  | {
      type: 'approval.listening'
      segment_id: string
      listen_id: string
      stage: string
      expires_at: string
      review_digest: string | null
    }
  | {
      type: 'approval.transcript'
      listen_id: string
      item_id: string
      text: string
      final: true
      review_digest: string | null
    }
  | { type: 'closed' }

export interface ApprovalVoiceOptions<Context> {
  /** Names the signed-in account: another value ends the connection. */
  identity(): string | null
  /** The origin of the assistant service. */
  trustedOrigin(): string
  emit(event: ApprovalVoiceEvent): void
  /** Asks the service for a grant; its answer comes unchecked. */
  create(context: Context, digest: string, key: string): Promise<unknown>
  openSocket: OpenVoiceSocket
  clock: Clock
}

/**
 * What the service may play now. `bytes` grows only between start and end, so a count above zero
 * also proves that playback had started.
 */
interface SpokenSegment {
  id: string
  digest: string | null
  started: boolean
  done: boolean
  bytes: number
}

/**
 * Made from the control that asked for it; the service has to repeat these values before
 * microphone sound is let through.
 */
interface ListenWindow {
  id: string
  segmentId: string
  stage: string
  digest: string | null
  expires: number
  /** The service has said that it listens. */
  ready: boolean
}

/**
 * At most one of `segment` and `window` is set, as each control that sets one clears the other.
 */
interface Connection {
  socket: VoiceSocket
  identity: string
  sessionId: string
  digest: string
  ready: boolean
  segment: SpokenSegment | null
  window: ListenWindow | null
  stopTimer: Stop
  started(): void
  refused(failure: Error): void
}

/**
 * Counts code points, not UTF-16 units: an emoji made of a surrogate pair is one character.
 */
const textWithin = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && !hasControlCharactersInLines(value) && [...value].length <= maximum

/**
 * The connection of one spoken review. The service may only say what the present step expects, with the ids and digests
 * that belong to it; anything else closes the connection.
 */
export class ApprovalVoiceRelay<Context = unknown> {
  private connection: Connection | null = null
  /**
   * Raised by each start and each close, so a start that was waiting can tell that it has been
   * overtaken.
   */
  private generation = 0
  private starting = false

  constructor(private readonly options: ApprovalVoiceOptions<Context>) {}

  /** Resolves once the service is ready to speak. */
  async start(context: Context, digest: string, key: string): Promise<void> {
    const { identity, create, clock, trustedOrigin } = this.options
    if (this.connection || this.starting) throw new Error('Approval voice is already connected.')
    // Set before the first await; otherwise two quick calls could both pass the check above and
    // open two sockets.
    this.starting = true
    const generation = ++this.generation
    try {
      const owner = identity()
      if (!owner) throw new Error('Sign in before reviewing native approvals.')
      const grant = await create(context, digest, key)
      // While the grant was under way the relay may have been closed or the account changed; the
      // grant then belongs to nobody here.
      if (this.generation !== generation || identity() !== owner)
        throw new Error('The native approval session changed while connecting.')
      const access = usableAccess(grant, clock.now())
      const { purpose, context_digest } = fields(grant)
      // The grant has to name this very purpose and digest, so one issued for another request is
      // refused before any socket opens.
      if (!access || purpose !== PURPOSE || context_digest !== digest)
        throw new Error('The approval voice grant could not be verified.')
      const url = trustedLiveVoiceUrl(access.websocket_url, trustedOrigin())
      await this.connect(url, access.ticket, { identity: owner, sessionId: access.session_id, digest })
    } finally {
      // After a close, a newer start may already be running; only the latest one may clear the
      // flag.
      if (this.generation === generation) this.starting = false
    }
  }

  send(control: ApprovalVoiceControl): void {
    const connection = this.current()
    if (!connection?.ready) throw new Error('The approval voice connection is no longer active.')
    if (control.type === 'approval.cancel') {
      this.close()
      return
    }
    const { segment_id, review_digest } = control
    if (control.type === 'approval.speak') {
      // Fresh counters for each segment, even when an id is used again.
      connection.segment = { id: segment_id, digest: review_digest, started: false, done: false, bytes: 0 }
      connection.window = null
    } else {
      // Frames about the earlier segment now find none and close the connection, so playback.done
      // has to arrive before listening is asked for.
      connection.segment = null
      connection.window = {
        id: control.listen_id,
        segmentId: segment_id,
        stage: control.stage,
        digest: review_digest,
        expires: Date.parse(control.expires_at),
        ready: false,
      }
    }
    // Sent after the state is set, so that the service's answer is measured against the new step.
    this.transmit(connection, control)
  }

  /** Passes on what the microphone hears while the service listens; anything else is dropped. */
  sendAudio(pcm: Uint8Array): void {
    const connection = this.current()
    const { window } = connection ?? {}
    if (!connection?.ready || !window?.ready || this.hasEnded(window) || !isLiveAudio(pcm)) return
    // Sound that piles up unsent ends the connection instead of leaving gaps in what the service
    // hears.
    if (connection.socket.backlog > MAX_VOICE_BACKLOG_BYTES) this.close()
    else this.transmit(connection, pcm)
  }

  close(): void {
    // Makes a start that still waits for its grant fail, while the cleared flag lets a new one
    // begin at once.
    this.generation++
    this.starting = false
    const { connection } = this
    if (!connection) return
    // Cleared first: a socket that reports its own closing then finds another value here, so
    // nothing is closed or told twice.
    this.connection = null
    connection.stopTimer()
    // Without effect once the start has resolved, since a promise settles only once.
    connection.refused(new Error('Approval voice could not connect. Review the request on screen.'))
    if (connection.ready && connection.socket.isOpen) {
      try {
        connection.socket.send({ type: 'approval.cancel' } satisfies ApprovalVoiceControl)
      } catch {
        // It ends here either way.
      }
    }
    connection.socket.close()
    this.options.emit({ type: 'closed' })
  }

  private connect(
    url: string,
    ticket: string,
    owner: Pick<Connection, 'identity' | 'sessionId' | 'digest'>,
  ): Promise<void> {
    const { openSocket, clock } = this.options
    return new Promise((started, refused) => {
      // Guards the socket's handlers: events of a replaced connection are ignored, and the account
      // is checked again with each one.
      const whileCurrent =
        <T extends unknown[]>(act: (...details: T) => void) =>
        (...details: T) => {
          if (this.current() === connection) act(...details)
        }
      // Compares the field directly, so a late failure of an old socket can't close the connection
      // that followed it.
      const close = () => {
        if (this.connection === connection) this.close()
      }
      const begin = whileCurrent((spent: string) => this.transmit(connection, { type: 'session.start', ticket: spent }))
      // The handlers refer to this constant, which has no value until openSocket returns; a socket
      // must therefore not call them while it is being opened.
      const connection: Connection = {
        ...owner,
        ready: false,
        segment: null,
        window: null,
        started,
        refused,
        stopTimer: clock.after(VOICE_CONNECT_LIMIT_MS, close),
        socket: openSocket(url, {
          opened() {
            // Taken out and blanked before sending, so the ticket isn't kept for the life of the
            // connection.
            const spent = ticket
            ticket = ''
            begin(spent)
          },
          audio: whileCurrent(pcm => this.expect(this.hear(connection, pcm))),
          frame: whileCurrent(frame => this.expect(isRecord(frame) && this.receive(connection, frame))),
          failed: close,
          closed: close,
        }),
      }
      this.connection = connection
    })
  }

  /** The connection, while the session is the one that it was made for. */
  private current(): Connection | null {
    // An account change is noticed here, at the next use, and not at the moment it happens.
    if (this.connection && this.connection.identity !== this.options.identity()) this.close()
    return this.connection
  }

  private hasEnded({ expires }: ListenWindow): boolean {
    // Negated so that an unreadable date counts as over: Date.parse gives NaN, and every
    // comparison with NaN is false.
    return !(this.options.clock.now() < expires)
  }

  private transmit({ socket }: Connection, frame: object): void {
    try {
      socket.send(frame)
    } catch {
      this.close()
    }
  }

  private expect(isExpected: boolean): void {
    if (!isExpected) this.close()
  }

  private hear({ ready, segment }: Connection, pcm: Uint8Array): boolean {
    if (!ready || !segment?.started || segment.done || !isLiveAudio(pcm)) return false
    // Counted before the check, so the piece that crosses the limit is not passed on.
    segment.bytes += pcm.length
    if (segment.bytes > MAX_SEGMENT_BYTES) return false
    this.options.emit({ type: 'audio', segment_id: segment.id, pcm })
    return true
  }

  /** False for what the present step doesn't expect. */
  private receive(connection: Connection, frame: Record<string, unknown>): boolean {
    const { emit } = this.options
    const { segment, window } = connection
    const { type, item_id, text, review_digest } = frame
    // Until the session is confirmed no other frame will do; afterwards a second session.ready
    // falls through to the default and closes.
    if (!connection.ready) return type === 'session.ready' && this.begin(connection, frame)
    switch (type) {
      case 'approval.spoken':
        // Strict comparison: where the digest is null the service has to send null, as a field
        // left out is undefined and doesn't match.
        if (!segment || frame.segment_id !== segment.id || review_digest !== segment.digest) return false
        if (!textWithin(text, MAX_SPOKEN_CHARACTERS)) return false
        emit({ type, segment_id: segment.id, text, review_digest: segment.digest })
        return true
      case 'playback.start':
        if (!segment || item_id !== segment.id || segment.started) return false
        segment.started = true
        emit({ type, segment_id: segment.id })
        return true
      case 'playback.done':
        // An end without any sound is refused, so a segment can't pass as spoken when nothing was
        // played.
        if (!segment || item_id !== segment.id || segment.done || segment.bytes === 0) return false
        segment.done = true
        emit({ type, segment_id: segment.id })
        return true
      case 'approval.listening': {
        const { segment_id, listen_id, stage, expires_at } = frame
        // A second acknowledgement, or one that comes after the end, is refused as well.
        if (!window || window.ready || this.hasEnded(window) || typeof expires_at !== 'string') return false
        // The end is compared as an instant, not as text: 'Z' and '+00:00' name the same moment.
        // The event then carries the service's spelling.
        const isAsAsked =
          segment_id === window.segmentId &&
          listen_id === window.id &&
          stage === window.stage &&
          review_digest === window.digest &&
          Date.parse(expires_at) === window.expires
        if (!isAsAsked) return false
        window.ready = true
        const { id, segmentId, digest } = window
        emit({ type, segment_id: segmentId, listen_id: id, stage: window.stage, expires_at, review_digest: digest })
        return true
      }
      case 'approval.transcript': {
        // Words that come too late close the connection, whereas late microphone sound is merely
        // dropped.
        if (!window?.ready || this.hasEnded(window)) return false
        if (frame.listen_id !== window.id || review_digest !== window.digest || frame.final !== true) return false
        if (!isVoiceItemId(item_id) || !textWithin(text, MAX_TRANSCRIPT_CHARACTERS)) return false
        // One transcript for each window: a second finds none and closes, and microphone sound is
        // dropped until the next request to listen.
        connection.window = null
        emit({ type, listen_id: window.id, item_id, text, final: true, review_digest: window.digest })
        return true
      }
      // A known state is accepted but not passed on; it changes nothing here.
      case 'session.state':
        return ['idle', 'listening', 'thinking', 'speaking'].some(state => state === frame.state)
      default:
        return false
    }
  }

  private begin(connection: Connection, { session_id, purpose, context_digest }: Record<string, unknown>): boolean {
    if (session_id !== connection.sessionId || purpose !== PURPOSE || context_digest !== connection.digest) return false
    // From here on controls are accepted; the limit is stopped so that it can't end a working
    // connection.
    connection.ready = true
    connection.stopTimer()
    connection.started()
    return true
  }
}
