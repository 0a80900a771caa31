// The reply that the assistant is writing, piece by piece. The pieces may be lost, late, out of order or of a turn that
// is over; what is shown of them is never trusted, and at the first doubt it goes. The saved reply comes in any case.

import {
  normalizeVynAiActivitySnapshot,
  normalizeVynAiStreamEvent,
  STREAM_CLOCK_TOLERANCE_MS,
  type VynAiActivitySnapshot,
  type VynAiStreamEvent,
} from '../../../shared/assistant/index.ts'
import { beginning, dateTimeMs } from '../../../shared/plain-checks.ts'
import { mergeVynAiActivitySnapshots, sameVynAiActivityTurn } from './activity-snapshots.ts'

const PREVIEW_MAX_TTL_MS = 15_000
const SEND_WINDOW_MS = 30_000
const MAX_HELD_FRAMES = 64
const MAX_HELD_BYTES = 262_144
const MAX_STREAM_AGE_MS = 900_000
const MAX_ANSWER = 20_000
const MAX_PROGRESS = 2_000
const MAX_REMEMBERED = 128

interface StreamPreview {
  chatId: number
  ownerMessageId: number
  streamId: string
  claimedAt: number
  /** The chat's version on which the stream rests. It never goes back. */
  anchorVersion: number
  /** Anchors below it belong to a turn that is over. */
  claimFloor: number
  sequence: number
  answer: string
  /** The reply is longer: this is its beginning. */
  answerCut: boolean
  progress: string
  expiresAt: number
  startedAt: number
  /** The stream has ended: the text stays as it is until the saved reply takes its place. */
  settled: boolean
}

/** What the page knows when a frame comes. */
export interface StreamScope {
  chatId: number | null
  /** The message whose reply may be shown. */
  ownerMessageId: number | null
  admissionVersion: number
  working: boolean
}

/** Frames may overtake the receipt of the message that they answer: they wait here until it is known. */
interface SendWindow {
  chatId: number | null
  startedAt: number
  frames: VynAiStreamEvent[]
  bytes: number
  approved?: StreamScope
}

type ResumableStream = Pick<StreamPreview, 'chatId' | 'ownerMessageId' | 'streamId' | 'claimedAt' | 'sequence'>

const utf8Length = (text: string) => new TextEncoder().encode(text).length

/** Remembers the newest keys only. */
const remember = <K, V>(known: Map<K, V>, key: K, value: V) => {
  known.set(key, value)
  for (const oldest of known.keys()) {
    if (known.size <= MAX_REMEMBERED) return
    known.delete(oldest)
  }
}

/** Counted by this computer's clock, so that a difference between the clocks changes nothing. */
const localExpiry = ({ expires_at, occurred_at }: VynAiStreamEvent, now: number): number =>
  now + Math.min(PREVIEW_MAX_TTL_MS, Math.max(0, dateTimeMs(expires_at) - dateTimeMs(occurred_at)))

export class StreamBuffer {
  preview: StreamPreview | null = null
  activity: { chatId: number; snapshot: VynAiActivitySnapshot } | null = null
  private window: SendWindow | null = null
  private resumable: ResumableStream | null = null
  /** Streams that are never shown again. */
  private readonly closed = new Map<string, true>()
  private readonly claimFloors = new Map<number, number>()
  private readonly latestClaims = new Map<number, number>()
  /** Chats whose turn the user has stopped, with their version at that moment. */
  private readonly interrupted = new Map<number, number>()
  /** The last moment at which the transport began anew. */
  private notBefore = 0

  constructor(private readonly now: () => number) {}

  beginSend(chatId: number | null): void {
    this.clear()
    this.window = { chatId, startedAt: this.now(), frames: [], bytes: 0 }
  }

  confirmSend(chatId: number, ownerMessageId: number, admissionVersion: number): void {
    const { window } = this
    if (!window) return
    const isLate = this.now() - window.startedAt > SEND_WINDOW_MS
    if (isLate || (window.chatId !== null && window.chatId !== chatId) || ownerMessageId < 1) {
      this.window = null
      return
    }
    const approved = { chatId, ownerMessageId, admissionVersion, working: true }
    const { frames } = window
    this.window = { ...window, frames: [], bytes: 0, approved }
    for (const frame of frames) this.apply(frame, approved)
  }

  accept(value: unknown, scope: StreamScope): void {
    this.expire()
    const { window } = this
    if (!window) this.apply(value, scope)
    else if (window.approved) this.apply(value, window.approved)
    else this.hold(window, value)
  }

  private hold(window: SendWindow, value: unknown): void {
    const frame = normalizeVynAiStreamEvent(value, this.now())
    if (!frame) return
    const earliest = window.startedAt - STREAM_CLOCK_TOLERANCE_MS
    const bytes = window.bytes + utf8Length(JSON.stringify(frame))
    const fits = window.frames.length < MAX_HELD_FRAMES && bytes <= MAX_HELD_BYTES
    const belongs =
      (window.chatId === null || window.chatId === frame.chat_id) &&
      dateTimeMs(frame.occurred_at) >= earliest &&
      dateTimeMs(frame.claimed_at) >= earliest &&
      !this.interrupted.has(frame.chat_id)
    if (!fits || !belongs) return
    window.frames.push(frame)
    window.bytes = bytes
  }

  private apply(value: unknown, scope: StreamScope): void {
    const frame = normalizeVynAiStreamEvent(value, this.now())
    if (!frame || this.closed.has(frame.stream_id) || !scope.working || this.interrupted.has(frame.chat_id)) return
    if (frame.chat_id !== scope.chatId || frame.owner_message_id !== scope.ownerMessageId) return

    const claimedAt = dateTimeMs(frame.claimed_at)
    const current = this.preview?.streamId === frame.stream_id ? this.preview : null
    const resumes = !current && this.isResumable(frame, claimedAt)
    if (resumes && frame.sequence <= (this.resumable?.sequence ?? 0)) return
    if (dateTimeMs(frame.occurred_at) < this.notBefore - STREAM_CLOCK_TOLERANCE_MS) {
      if (!resumes) this.refuse(frame.stream_id)
      return
    }
    const floor = Math.max(this.claimFloors.get(frame.chat_id) ?? 0, current?.claimFloor ?? scope.admissionVersion)
    if (frame.anchor_version < floor || claimedAt < (this.latestClaims.get(frame.chat_id) ?? 0))
      this.refuse(frame.stream_id)
    else if (current) this.continue(current, frame, claimedAt)
    else if (frame.kind === 'reset' && (resumes || frame.sequence === 1)) this.begin(frame, claimedAt, floor)
    else if (!resumes) this.refuse(frame.stream_id)
  }

  private isResumable(frame: VynAiStreamEvent, claimedAt: number): boolean {
    const stream = this.resumable
    return (
      stream?.streamId === frame.stream_id &&
      stream.chatId === frame.chat_id &&
      stream.ownerMessageId === frame.owner_message_id &&
      stream.claimedAt === claimedAt
    )
  }

  private begin(frame: VynAiStreamEvent, claimedAt: number, claimFloor: number): void {
    if (this.isResumable(frame, claimedAt)) this.resumable = null
    this.clearPreview()
    const { activity } = this
    if (activity && (activity.chatId !== frame.chat_id || !sameVynAiActivityTurn(activity.snapshot, frame)))
      this.activity = null
    remember(this.latestClaims, frame.chat_id, claimedAt)
    this.preview = {
      chatId: frame.chat_id,
      ownerMessageId: frame.owner_message_id,
      streamId: frame.stream_id,
      claimedAt,
      anchorVersion: frame.anchor_version,
      claimFloor,
      sequence: frame.sequence,
      answer: '',
      answerCut: false,
      progress: '',
      expiresAt: localExpiry(frame, this.now()),
      startedAt: this.now(),
      settled: false,
    }
    this.observe(frame)
  }

  private continue(preview: StreamPreview, frame: VynAiStreamEvent, claimedAt: number): void {
    if (frame.sequence <= preview.sequence || preview.settled) return
    const isNext =
      frame.sequence === preview.sequence + 1 &&
      claimedAt === preview.claimedAt &&
      frame.owner_message_id === preview.ownerMessageId &&
      frame.anchor_version >= preview.anchorVersion &&
      this.now() - preview.startedAt <= MAX_STREAM_AGE_MS
    if (!isNext) {
      this.clearPreview()
      return
    }
    this.observe(frame)
    const next = { ...preview, sequence: frame.sequence, expiresAt: localExpiry(frame, this.now()) }
    if (frame.kind === 'end') {
      if (preview.answer === '' && preview.progress === '') this.clearPreview()
      else this.preview = { ...next, settled: true }
      return
    }
    next.anchorVersion = frame.anchor_version
    if (frame.kind === 'reset') {
      next.answer = ''
      next.answerCut = false
      next.progress = ''
    } else if (frame.kind === 'answer_delta') {
      const answer = preview.answer + frame.text
      next.answerCut ||= answer.length > MAX_ANSWER
      // Once it is cut, nothing of what follows may close the gap.
      if (!preview.answerCut) next.answer = beginning(answer, MAX_ANSWER)
    }
    // A step says it better than the text that comes with it, and the newest steps say most.
    else if (!frame.activity) next.progress = (next.progress + frame.text).slice(-MAX_PROGRESS)
    this.preview = next
  }

  private observe({ chat_id, owner_message_id, claimed_at, activity, activity_snapshot }: VynAiStreamEvent): void {
    if (activity_snapshot) this.restoreActivity(chat_id, activity_snapshot)
    if (!activity) return
    const piece = { schema_version: 1, owner_message_id, claimed_at, entries: [activity], truncated: false }
    this.restoreActivity(chat_id, piece, false)
  }

  /** `isComplete` says that these are all steps of the turn so far. */
  restoreActivity(chatId: number, value: unknown, isComplete = true): void {
    const snapshot = normalizeVynAiActivitySnapshot(value)
    if (!snapshot) return
    const held = this.activity?.chatId === chatId ? this.activity.snapshot : null
    this.activity = { chatId, snapshot: mergeVynAiActivitySnapshots(held, snapshot, isComplete) }
  }

  /** A reliable source says how the chat's turn stands at this version. `settle` keeps a text that has come in full. */
  authority(chatId: number, version: number, working: boolean, claimed = false, settle = false): void {
    if (claimed && (this.interrupted.get(chatId) ?? Number.POSITIVE_INFINITY) < version) this.interrupted.delete(chatId)
    if (working && !claimed) return
    const floor = this.claimFloors.get(chatId) ?? 0
    if (claimed && version > floor && this.activity?.chatId === chatId) this.activity = null
    remember(this.claimFloors, chatId, Math.max(floor, version))
    if (claimed && this.resumable?.chatId === chatId) this.resumable = null
    const preview = this.preview?.chatId === chatId ? this.preview : null
    if (!preview) return
    if (working) {
      if (preview.anchorVersion < version) this.clearPreview()
    } else if (settle && (preview.answer !== '' || preview.progress !== '')) {
      this.preview = { ...preview, settled: true }
    } else this.clearPreview()
  }

  /** The page shows something else, or its chat has gone on. */
  sync({ chatId, ownerMessageId, working }: StreamScope): void {
    const approved = this.window?.approved
    if (approved && working && approved.chatId === chatId && approved.ownerMessageId === ownerMessageId)
      this.window = null
    const { preview } = this
    if (!preview || this.window?.approved) return
    const isOther = preview.chatId !== chatId || preview.ownerMessageId !== ownerMessageId
    if (isOther || (!working && !preview.settled)) this.clearPreview()
  }

  /** The user has stopped the turn: nothing of the chat is shown until its next turn is taken up. */
  interrupt(chatId: number, version: number): void {
    if (this.preview?.chatId === chatId) this.clearPreview()
    this.window = null
    remember(this.interrupted, chatId, version)
  }

  /** Frames may have been lost: the stream can only go on from its next reset. */
  recover(): void {
    const { preview } = this
    if (preview?.settled) this.clearPreview()
    else if (preview) {
      this.resumable = preview
      this.preview = null
    }
    this.window = null
    this.notBefore = this.now()
  }

  expire(): void {
    const now = this.now()
    if (this.preview && now >= this.preview.expiresAt) this.clearPreview()
    if (this.window && now - this.window.startedAt > SEND_WINDOW_MS) this.window = null
    if (now - this.notBefore > MAX_STREAM_AGE_MS) this.resumable = null
  }

  /** Without a chat: everything. What was learned of streams and turns stays. */
  clear(chatId?: number): void {
    const concerns = (other: number | null | undefined) => chatId === undefined || other === chatId
    if (concerns(this.preview?.chatId)) this.clearPreview()
    if (concerns(this.activity?.chatId)) this.activity = null
    if (concerns(this.resumable?.chatId)) this.resumable = null
    if (concerns(this.window?.chatId) || concerns(this.window?.approved?.chatId)) this.window = null
  }

  private clearPreview(): void {
    if (!this.preview) return
    remember(this.closed, this.preview.streamId, true)
    this.preview = null
  }

  private refuse(streamId: string): void {
    if (this.preview?.streamId === streamId) this.preview = null
    remember(this.closed, streamId, true)
  }
}
