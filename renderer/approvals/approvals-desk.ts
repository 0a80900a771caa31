import type { OrvantaBridge } from '../../bridge/index.ts'
import type {
  ApprovalInboxStatus,
  ApprovalRecovery,
  ApprovalReviewEvent,
  ApprovalReviewPhase,
  ApprovalReviewState,
} from '../../shared/approvals.ts'
import { messageOf } from '../kit/index.ts'
import { keepReason } from './kept-reasons.ts'
import { SpokenPart } from './spoken-part.ts'

export interface ApprovalsView {
  status: ApprovalInboxStatus | null
  review: ApprovalReviewState | null
  recoveries: ApprovalRecovery[]
  /** What went wrong last; empty when nothing did. */
  error: string
  /** Why the last review was closed, unless the person closed it. */
  ended: string
  /** Something that was begun here is still under way. */
  busy: boolean
  listening: boolean
  speaking: boolean
}

type ApprovalsBridge = Pick<OrvantaBridge, 'approvalInbox' | 'approvalManual' | 'approvalReview'>

const ended: ApprovalReviewPhase[] = ['completed', 'closed', 'manual', 'uncertain']

/** Whether a review runs; nothing else may begin meanwhile. */
export const activeReview = (review: ApprovalReviewState | null): boolean =>
  review !== null && !ended.includes(review.phase)

/** What the approvals page knows and does. Every decision is made elsewhere: this shows, plays, hears and asks. */
export class ApprovalsDesk {
  private view: ApprovalsView = {
    status: null,
    review: null,
    recoveries: [],
    error: '',
    ended: '',
    busy: false,
    listening: false,
    speaking: false,
  }
  private readonly observers = new Set<() => void>()
  private spoken: SpokenPart | null = null
  private running = false
  /** A state that was told is newer than the one that was asked for. */
  private told = false
  /** The review that the person closed. */
  private dismissed = ''
  private recoveriesRead = 0
  private readonly attempted = new Set<string>()
  private checking = false
  private checkAgain = false

  constructor(private readonly bridge: ApprovalsBridge) {}

  readonly getView = (): ApprovalsView => this.view

  readonly observe = (observer: () => void) => {
    this.observers.add(observer)
    return () => void this.observers.delete(observer)
  }

  get hasVoice(): boolean {
    return this.bridge.approvalReview !== undefined
  }

  /** Begins with the page, and ends its review with it. */
  start(): () => void {
    const { approvalInbox, approvalManual, approvalReview } = this.bridge
    this.running = true
    this.told = false
    if (approvalReview)
      this.spoken = new SpokenPart({
        reviews: approvalReview,
        viewId: () => this.view.review?.viewId,
        changed: state => this.change(state),
        failed: (failure, fallback) => this.endUnheard(messageOf(failure, fallback)),
      })
    const stops = [
      approvalInbox.onStatus(status => this.change({ status })),
      approvalManual.onEvent(event => this.receive(event)),
      approvalReview?.onAutomatic(() => void this.checkAutomatic()),
    ]
    void this.load()
    void this.checkAutomatic()
    return () => {
      this.running = false
      for (const stop of stops) stop?.()
      this.spoken?.close()
      this.spoken = null
      this.dismissQuietly()
    }
  }

  refresh(): Promise<void> {
    return this.run(() => this.bridge.approvalInbox.refresh())
  }

  configure(settings: Parameters<ApprovalsBridge['approvalInbox']['configure']>[0]): Promise<void> {
    return this.run(() => this.bridge.approvalInbox.configure(settings))
  }

  review(requestId: string): Promise<void> {
    return this.run(() => this.bridge.approvalManual.start({ requestId }))
  }

  reviewByVoice(requestId: string): Promise<void> {
    return this.run(async () => {
      this.spoken?.prepare()
      await this.bridge.approvalReview?.start({ requestId })
    })
  }

  openNative(requestId: string): Promise<void> {
    return this.run(() => this.bridge.approvalInbox.openNative({ requestId }))
  }

  prepare(viewId: string, choiceId: string, reason: string): Promise<void> {
    return this.run(() => this.bridge.approvalManual.prepare({ viewId, choiceId, reason }))
  }

  confirm(viewId: string, confirmationId: string): Promise<void> {
    return this.run(() => this.bridge.approvalManual.confirm({ viewId, confirmationId }))
  }

  reconcile(viewId: string): Promise<void> {
    return this.run(() => this.bridge.approvalManual.reconcile({ viewId }))
  }

  dismiss(viewId: string): Promise<void> {
    this.dismissed = viewId
    return this.run(() => this.bridge.approvalManual.dismiss({ viewId }))
  }

  recover(recoveryId: string): Promise<void> {
    return this.run(async () => {
      try {
        await this.bridge.approvalManual.recover({ recoveryId })
      } finally {
        // The list may be out of date: the next try needs the newest.
        await this.renewRecoveries()
      }
    })
  }

  private change(part: Partial<ApprovalsView>): void {
    if (!this.running) return
    this.view = { ...this.view, ...part }
    for (const observer of this.observers) observer()
  }

  private async run(work: () => Promise<unknown>): Promise<void> {
    this.change({ busy: true, error: '', ended: '' })
    try {
      await work()
    } catch (failure) {
      this.change({ error: messageOf(failure, 'This native request could not be completed.') })
    } finally {
      this.change({ busy: false })
    }
  }

  private async load(): Promise<void> {
    const { approvalInbox, approvalManual } = this.bridge
    const read = async <T>(work: Promise<T>, use: (answer: T) => void, failed?: string) => {
      try {
        use(await work)
      } catch {
        if (failed) this.change({ error: failed })
      }
    }
    await Promise.all([
      read(
        approvalInbox.status(),
        status => this.change({ status: this.view.status ?? status }),
        'Native approvals could not be loaded.',
      ),
      read(approvalManual.current(), review => {
        if (!this.told) this.change({ review })
      }),
      this.readRecoveries().catch(failure =>
        this.change({ error: messageOf(failure, 'Previous native decision receipts could not be loaded.') }),
      ),
    ])
    // The list may be as old as the session. Its status tells how the reading went.
    if (this.running && !activeReview(this.view.review)) await approvalInbox.refresh().catch(() => undefined)
  }

  private receive(event: ApprovalReviewEvent): void {
    if (event.type === 'state') {
      const { review: before } = this.view
      const { message, phase, requestId, viewId } = event.state
      this.told = true
      this.change({ review: event.state, ended: phase === 'closed' && viewId !== this.dismissed ? message : '' })
      if (phase === 'completed') keepReason(requestId, '')
      // A decision has been settled, or has begun to wait for its receipt.
      if (phase !== before?.phase && !activeReview(event.state)) void this.renewRecoveries()
    } else if (event.viewId === this.view.review?.viewId) this.spoken?.receive(event)
  }

  /** The decisions that wait for their receipts. An answer that comes after a newer one doesn't count. */
  private async readRecoveries(): Promise<void> {
    const reading = ++this.recoveriesRead
    const recoveries = await this.bridge.approvalManual.recoveries()
    if (reading === this.recoveriesRead) this.change({ recoveries })
  }

  /** Without an answer the list stays as it was. */
  private async renewRecoveries(): Promise<void> {
    await this.readRecoveries().catch(() => undefined)
  }

  private endUnheard(error: string): void {
    this.change({ error })
    this.dismissed = this.view.review?.viewId ?? ''
    this.dismissQuietly()
  }

  private dismissQuietly(): void {
    const { review } = this.view
    // Wherever it can't be ended any more, it has ended.
    if (review) this.bridge.approvalManual.dismiss({ viewId: review.viewId }).catch(() => undefined)
  }

  /** A request may wait to be read aloud by itself. Each is tried once. */
  private async checkAutomatic(): Promise<void> {
    const reviews = this.bridge.approvalReview
    if (!reviews) return
    if (this.checking) {
      this.checkAgain = true
      return
    }
    this.checking = true
    let began = false
    try {
      const prompt = await reviews.pendingAutomatic()
      if (!this.running || !prompt || prompt.expiresAt <= Date.now() || this.attempted.has(prompt.promptId)) return
      this.attempted.add(prompt.promptId)
      began = true
      this.change({ busy: true, error: '' })
      this.spoken?.prepare()
      await reviews.startAutomatic({ promptId: prompt.promptId })
    } catch (failure) {
      const fallback = 'This automatic prompt could not start. Use Review by voice or the native application.'
      this.change({ error: messageOf(failure, fallback) })
    } finally {
      this.checking = false
      if (began) this.change({ busy: false })
      if (this.checkAgain && this.running) {
        this.checkAgain = false
        void this.checkAutomatic()
      }
    }
  }
}
