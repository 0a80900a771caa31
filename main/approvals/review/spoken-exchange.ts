import { randomUUID } from 'node:crypto'
import type { ApprovalReviewEvent } from '../../../shared/approvals.ts'
import { isLiveAudio } from '../../../shared/voice.ts'
import type { Clock } from '../../core/index.ts'
import type { ApprovalVoiceControl, ApprovalVoiceEvent, ApprovalVoiceRelay } from '../../voice/index.ts'

export type SpokenStage = 'summary' | 'readback' | 'receipt'
type ListeningStage = 'decision' | 'confirmation'

/** One text that the service speaks. */
interface SpokenSegment {
  id: string
  stage: SpokenStage
  text: string
  digest: string | null
  /** The service has said which text it spoke, and it was this one. */
  spoken: boolean
  started: boolean
  bytes: number
  /** All of its sound has been sent. */
  done: boolean
  /** The page has played it to its end. */
  drained: boolean
}

/** The time in which one answer is heard. */
interface ListeningWindow {
  id: string
  segmentId: string
  stage: ListeningStage
  digest: string | null
  expires: number
  /** The service has said that it listens. */
  ready: boolean
}

export type Exchanged =
  | { kind: 'spoken'; segment: Pick<SpokenSegment, 'id' | 'stage' | 'digest'> }
  | { kind: 'listening'; stage: ListeningStage; listenId: string; expires: number }
  | { kind: 'heard'; stage: ListeningStage; text: string }
  | null

type ExchangeTransport = Pick<ApprovalVoiceRelay, 'send' | 'sendAudio'>

const normalizedSpokenText = (text: string): string => text.replace(/\s+/g, ' ').trim()

/**
 * Speaking and listening in turn. A text counts as spoken once the service has confirmed its words, has sent all of its
 * sound and the page has played it; only then may anybody listen. What belongs to an earlier turn is ignored, and what
 * contradicts this one fails.
 */
export class SpokenExchange {
  private segment: SpokenSegment | null = null
  private window: ListeningWindow | null = null

  constructor(
    private readonly viewId: string,
    private readonly transport: ExchangeTransport,
    private readonly emit: (event: ApprovalReviewEvent) => void,
    private readonly clock: Clock,
  ) {}

  /** Nothing is heard and nothing counts as spoken from now on. */
  stop(): void {
    this.segment = null
    this.window = null
    this.emit({ type: 'stop-capture', viewId: this.viewId })
  }

  speak(stage: SpokenStage, text: string, digest: string | null): void {
    const id = randomUUID()
    this.segment = {
      id,
      stage,
      text,
      digest,
      spoken: false,
      started: false,
      bytes: 0,
      done: false,
      drained: false,
    }
    this.transport.send({ type: 'approval.speak', segment_id: id, stage, text, review_digest: digest })
  }

  /** Listens for the answer to what was spoken, until the given time. */
  listen(segment: { id: string; digest: string | null }, stage: ListeningStage, expires: number): void {
    const id = randomUUID()
    this.window = { id, segmentId: segment.id, stage, digest: segment.digest, expires, ready: false }
    const control: ApprovalVoiceControl = {
      type: 'approval.listen',
      segment_id: segment.id,
      listen_id: id,
      stage,
      expires_at: new Date(expires).toISOString(),
      review_digest: segment.digest,
    }
    this.transport.send(control)
  }

  receive(event: ApprovalVoiceEvent): Exchanged {
    switch (event.type) {
      case 'approval.listening':
        return this.acknowledge(event)
      case 'approval.transcript':
        return this.hear(event)
      case 'closed':
        return null
      default:
        return this.segment?.id === event.segment_id ? this.follow(this.segment, event) : null
    }
  }

  /** The page has played the segment. Reports that come early are ignored. */
  drained(segmentId: string): Exchanged {
    const { segment } = this
    if (segment?.id !== segmentId || !segment.done) return null
    segment.drained = true
    return this.advance(segment)
  }

  /** "late" when the window that the sound was meant for has ended. */
  sendAudio(listenId: string, pcm: unknown): 'late' | undefined {
    const { window } = this
    if (!window?.ready || window.id !== listenId) return
    if (this.clock.now() >= window.expires) return 'late'
    if (pcm instanceof Uint8Array && isLiveAudio(pcm)) this.transport.sendAudio(pcm)
  }

  isListening(listenId: string): boolean {
    return this.window?.ready === true && this.window.id === listenId
  }

  private follow(segment: SpokenSegment, event: Extract<ApprovalVoiceEvent, { segment_id: string }>): Exchanged {
    const { viewId } = this
    const { id: segmentId } = segment
    switch (event.type) {
      case 'playback.start':
        if (segment.started) throw new Error('The spoken review restarted.')
        segment.started = true
        this.emit({ type: 'playback-start', viewId, segmentId })
        return null
      case 'audio':
        if (!segment.started || segment.done) throw new Error('The spoken review audio was out of order.')
        segment.bytes += event.pcm.length
        this.emit({ type: 'audio', viewId, segmentId, pcm: event.pcm })
        return null
      case 'playback.done':
        if (!segment.started || segment.bytes === 0 || segment.done)
          throw new Error('The spoken review was incomplete.')
        segment.done = true
        this.emit({ type: 'playback-done', viewId, segmentId })
        return null
      case 'approval.spoken':
        if (
          event.review_digest !== segment.digest ||
          normalizedSpokenText(event.text) !== normalizedSpokenText(segment.text)
        )
          throw new Error('The spoken native review did not match.')
        segment.spoken = true
        return this.advance(segment)
      default:
        return null
    }
  }

  private advance(segment: SpokenSegment): Exchanged {
    if (!segment.spoken || !segment.done || !segment.drained) return null
    this.segment = null
    return { kind: 'spoken', segment }
  }

  private acknowledge(event: Extract<ApprovalVoiceEvent, { type: 'approval.listening' }>): Exchanged {
    const { window } = this
    const isAsAsked =
      window !== null &&
      !window.ready &&
      event.listen_id === window.id &&
      event.segment_id === window.segmentId &&
      event.stage === window.stage &&
      event.review_digest === window.digest &&
      Date.parse(event.expires_at) === window.expires &&
      this.clock.now() < window.expires
    if (!isAsAsked) throw new Error('The microphone acknowledgment did not match this response.')
    window.ready = true
    const { id: listenId, stage, expires } = window
    return { kind: 'listening', stage, listenId, expires }
  }

  private hear(event: Extract<ApprovalVoiceEvent, { type: 'approval.transcript' }>): Exchanged {
    const { window } = this
    const counts =
      window?.ready &&
      event.listen_id === window.id &&
      event.review_digest === window.digest &&
      event.final &&
      this.clock.now() < window.expires
    if (!counts) return null
    this.stop()
    return { kind: 'heard', stage: window.stage, text: event.text }
  }
}
