import { randomUUID } from 'node:crypto'
import type { Stop } from '../../../platform/index.ts'
import type {
  ApprovalReviewEvent,
  ApprovalReviewPhase,
  ApprovalReviewState,
  VoiceIntent,
} from '../../../shared/approvals.ts'
import { withoutHiddenCharacters } from '../../../shared/assistant/index.ts'
import type { Clock } from '../../core/index.ts'
import type { ApprovalVoiceEvent, ApprovalVoiceRelay, AudioLease, AudioSessionArbiter } from '../../voice/index.ts'
import { DecisionNotSentError, isUsableReason, type NativeApprovalConnection } from '../connection.ts'
import type { ApprovalAttempt, ApprovalJournalStore } from '../journal.ts'
import type {
  ApprovalChallenge,
  ApprovalDetail,
  ApprovalIdentity,
  ApprovalRequest,
  CompletedReceipt,
} from '../records/records.ts'
import { matchesApprovalReceipt, sameApprovalIdentity, sameApprovalRequest } from '../records/same.ts'
import { automaticApprovalAvailable } from '../words/automatic.ts'
import { confirmsApproval, parseApprovalDecision, voiceActions } from '../words/spoken-grammar.ts'
import { approvalReadback, isSpeakable, nativeApprovalSummary } from '../words/summary.ts'
import { type ApprovalVoiceContext, approvalContextDigest, approvalVoiceContext } from '../words/voice-context.ts'
import { type Exchanged, SpokenExchange, type SpokenStage } from './spoken-exchange.ts'

const SPEECH_LIMIT_MS = 90_000
const LISTENING_MS = 30_000
const MAX_MESSAGE_CHARACTERS = 500

export type ReviewMode = ApprovalReviewState['mode']
type ReviewTransport = Pick<ApprovalVoiceRelay<ApprovalVoiceContext>, 'start' | 'send' | 'sendAudio' | 'close'>

/** What a review that began by itself was offered for. */
export interface AutomaticPromptHandoff {
  identity: ApprovalIdentity
  request: ApprovalRequest
  /** Fails once its window, setting or session no longer holds. */
  assertCurrent(): void
}

export interface ReviewOptions {
  source: { open(): Promise<NativeApprovalConnection> }
  /** The signed-in site's address; empty without a session. */
  sourceOrigin(): string
  /** Fails with the sentence why a review may not run now. */
  assertEligible(mode: ReviewMode): void
  audio: AudioSessionArbiter
  journal: Pick<ApprovalJournalStore, 'find' | 'put' | 'remove'>
  emit(event: ApprovalReviewEvent): void
  createTransport(emit: (event: ApprovalVoiceEvent) => void): ReviewTransport
  clock: Clock
}

interface ReviewStart {
  mode: ReviewMode
  /** Only to settle an earlier decision: the screens don't learn which request it was until its receipt says so. */
  recoveryOnly?: boolean
  automatic?: AutomaticPromptHandoff
}

interface ActiveApprovalReview {
  state: ApprovalReviewState
  lease: AudioLease | null
  transport: ReviewTransport | null
  speech: SpokenExchange | null
  automatic: AutomaticPromptHandoff | undefined
  connection: NativeApprovalConnection | null
  detail: ApprovalDetail | null
  /** The site's name of each choice that the screens have. */
  manualChoices: Map<string, string>
  challenge: ApprovalChallenge | null
  intent: VoiceIntent | null
  /** The decision that may have been made. */
  attempt: ApprovalAttempt | null
  receipt: CompletedReceipt | null
  stopTimer: Stop
  stopped: boolean
}

const MANUAL = 'Review this request in the native application.'
const NOT_ACTIVE = 'This approval review is no longer active.'
const NOT_CURRENT = 'Open the current request and review it before confirming.'

const safeMessage = (failure: unknown, fallback: string): string =>
  failure instanceof Error && failure.message.length <= MAX_MESSAGE_CHARACTERS ? failure.message : fallback

const completedText = ({ action_label, native_state }: CompletedReceipt): string =>
  `Native decision completed: ${action_label}. Current state: ${native_state}.`

/**
 * The one review that may be open: from the first read of a request to the receipt of the decision on it. Every step
 * first makes sure that what was shown still holds. A decision is on the disk before it is sent, and nothing but its
 * receipt settles one whose outcome isn't known.
 */
export class ApprovalReviewCoordinator {
  private active: ActiveApprovalReview | null = null

  constructor(private readonly options: ReviewOptions) {}

  current(): ApprovalReviewState | null {
    return this.active && structuredClone(this.active.state)
  }

  get isOpen(): boolean {
    return this.active !== null && !this.active.stopped
  }

  assertFree(): void {
    if (this.isOpen) throw new Error('Finish the current approval review first.')
  }

  /** Resolves once the review waits for the person or has ended; what ended it stands in its state. */
  async start(requestId: string, { mode, recoveryOnly = false, automatic }: ReviewStart): Promise<void> {
    const { assertEligible, audio, clock, createTransport, emit } = this.options
    this.assertFree()
    assertEligible(mode)
    automatic?.assertCurrent()
    const viewId = randomUUID()
    const transport = mode === 'voice' ? createTransport(event => this.receive(active, event)) : null
    const lease =
      mode === 'voice'
        ? audio.acquire('approval', viewId, () => {
            if (this.active === active) this.invalidate()
          })
        : null
    const active: ActiveApprovalReview = {
      state: {
        viewId,
        requestId: recoveryOnly ? '' : requestId,
        phase: 'connecting',
        mode,
        summary: '',
        actions: [],
        message: 'Loading the current native request.',
      },
      lease,
      transport,
      speech: transport && new SpokenExchange(viewId, transport, emit, clock),
      automatic,
      connection: null,
      detail: null,
      manualChoices: new Map(),
      challenge: null,
      intent: null,
      attempt: null,
      receipt: null,
      stopTimer: () => undefined,
      stopped: false,
    }
    this.active = active
    this.publish(active)
    await this.orManual(active, 'This request requires review in the native application.', () =>
      this.open(active, requestId, recoveryOnly),
    )
  }

  /** Has the site prepare the chosen action; the person confirms it afterwards. */
  async prepareManual(viewId: string, choiceId: string, reason: string): Promise<void> {
    const active = this.manualReview(viewId, 'reviewing')
    this.assertCurrent(active)
    const { connection, detail } = active
    const action = detail?.actions.find(({ id, available }) => available && id === active.manualChoices.get(choiceId))
    if (!connection || !detail || !action || !isUsableReason(reason, action.reason_required))
      throw new Error('Choose a current action and provide its required reason.')
    Object.assign(active.state, { actionLabel: action.label, reason })
    this.show(active, 'preparing', 'Checking the current document and preparing your decision.')
    await this.orManual(active, 'The document changed or could not be checked. Start a fresh review.', async () => {
      const challenge = await connection.prepare(detail, action.id, reason)
      this.assertCurrent(active)
      active.challenge = challenge
      active.state.confirmationId = randomUUID()
      this.setTimer(
        active,
        Date.parse(challenge.expires_at),
        'This confirmation expired. Open a fresh review before deciding.',
      )
      this.show(active, 'confirming', 'Confirm this exact action and reason after reviewing all the changes below.')
    })
  }

  async confirmManual(viewId: string, confirmationId: string): Promise<void> {
    const active = this.manualReview(viewId, 'confirming')
    if (!active.challenge || active.state.confirmationId !== confirmationId)
      throw new Error('Use the confirmation shown in the current review.')
    delete active.state.confirmationId
    active.stopTimer()
    await this.submit(active, active.challenge)
  }

  sendAudio(viewId: string, listenId: string, pcm: unknown): void {
    const { active } = this
    if (active?.state.viewId !== viewId || !active.speech?.isListening(listenId)) return
    if (!this.isCurrent(active)) this.invalidate()
    else if (active.speech.sendAudio(listenId, pcm) === 'late')
      this.finish(active, 'manual', 'The listening window expired. Review the request again.')
  }

  playbackDrained(viewId: string, segmentId: string): void {
    const { active } = this
    if (active?.state.viewId !== viewId || active.stopped || !active.speech) return
    if (!this.isCurrent(active)) this.invalidate()
    else this.exchange(active, speech => speech.drained(segmentId))
  }

  /** Looks up what became of a decision. There is no other way out of "uncertain". */
  async reconcile(viewId: string): Promise<void> {
    const { active } = this
    const { assertEligible, source } = this.options
    const isOpen = () => this.active === active && active?.state.phase === 'uncertain'
    if (!active?.attempt || active.state.viewId !== viewId || !isOpen()) return
    const { attempt, state } = active
    assertEligible(state.mode)
    try {
      const connection = await source.open()
      if (!isOpen()) return
      assertEligible(state.mode)
      if (!sameApprovalIdentity(connection.capabilities.identity, attempt.identity))
        throw new Error(
          'This receipt belongs to the earlier native session. Check the request in the native application.',
        )
      const receipt = await connection.receipt(attempt.key)
      if (!isOpen()) return
      assertEligible(state.mode)
      if (receipt.outcome !== 'completed')
        throw new Error(
          'No completed native receipt is available yet. Check again or review the request in the native application.',
        )
      if (!matchesApprovalReceipt(attempt, receipt))
        throw new Error('The native receipt did not match this decision. Review the request in the native application.')
      active.receipt = receipt
      await this.forget(attempt)
      if (!isOpen()) return
      assertEligible(state.mode)
      state.requestId = receipt.request_id
      state.summary = `Native receipt for ${receipt.request_id}.`
      this.finish(active, 'completed', '')
    } catch (failure) {
      if (!isOpen()) return
      this.show(
        active,
        'uncertain',
        state.requestId === ''
          ? 'The native receipt could not be verified in this session. Check the native application.'
          : safeMessage(failure, 'The native receipt could not be checked.'),
      )
    }
  }

  dismiss(viewId: string): void {
    if (this.active?.state.viewId === viewId) this.close('Approval review closed.')
  }

  /** What the review was started under doesn't hold any more. */
  invalidate(): void {
    this.close('Approval review ended because the window, screen or signed-in session changed.')
  }

  invalidateAutomatic(): void {
    if (this.active?.automatic && !this.active.stopped) this.invalidate()
  }

  sessionChanged(): void {
    this.invalidate()
    this.active = null
  }

  get mode(): ReviewMode | null {
    return this.active?.state.mode ?? null
  }

  // --- Whether it still counts ---

  private assertCurrent(active: ActiveApprovalReview): void {
    const { assertEligible, audio, clock } = this.options
    const { lease, challenge, receipt } = active
    if (this.active !== active || active.stopped || (lease && !audio.owns(lease))) throw new Error(NOT_ACTIVE)
    assertEligible(active.state.mode)
    active.automatic?.assertCurrent()
    active.connection?.assertCurrent()
    if (!receipt && challenge && Date.parse(challenge.expires_at) <= clock.now())
      throw new Error('The native confirmation expired. Review the request again.')
  }

  private isCurrent(active: ActiveApprovalReview): boolean {
    try {
      this.assertCurrent(active)
      return true
    } catch {
      return false
    }
  }

  private isRunning(active: ActiveApprovalReview): boolean {
    return this.active === active && !active.stopped
  }

  private manualReview(viewId: string, phase: ApprovalReviewPhase): ActiveApprovalReview {
    const { active } = this
    const { state } = active ?? {}
    if (!active || state?.viewId !== viewId || state.mode !== 'manual' || state.phase !== phase)
      throw new Error(NOT_CURRENT)
    return active
  }

  /** A failure ends the review, unless something else already has. */
  private async orManual(active: ActiveApprovalReview, fallback: string, work: () => Promise<void>): Promise<void> {
    try {
      await work()
    } catch (failure) {
      if (!this.isRunning(active)) return
      this.finish(active, active.state.phase === 'submitting' ? 'uncertain' : 'manual', safeMessage(failure, fallback))
    }
  }

  // --- The request ---

  private async open(active: ActiveApprovalReview, requestId: string, recoveryOnly: boolean): Promise<void> {
    const { journal, source, sourceOrigin } = this.options
    const { automatic, state, transport } = active
    const connection = await source.open()
    this.assertCurrent(active)
    active.connection = connection
    const { identity, decisions_available } = connection.capabilities
    if (automatic && !sameApprovalIdentity(identity, automatic.identity))
      throw new Error('The native approval identity changed. Refresh the current inbox.')

    const attempt = await journal.find(identity, requestId)
    this.assertCurrent(active)
    if (attempt) {
      active.attempt = attempt
      this.finish(
        active,
        'uncertain',
        'A previous decision needs its native receipt checked before this request can be reviewed again.',
      )
      return
    }
    if (recoveryOnly) {
      this.finish(active, 'manual', 'No saved native decision needs recovery. Refresh the current native inbox.')
      return
    }

    const detail = await connection.detail(requestId)
    this.assertCurrent(active)
    if (automatic && !(sameApprovalRequest(detail, automatic.request) && automaticApprovalAvailable(detail)))
      throw new Error(
        'This native request changed after its automatic prompt. Refresh the inbox or review it in the native application.',
      )
    active.detail = detail
    state.summary = withoutHiddenCharacters(nativeApprovalSummary(detail))
    if (detail.summary.document_action) state.documentAction = structuredClone(detail.summary.document_action)
    state.actions = detail.actions.map(action => ({
      label: action.label,
      voiceIntent: action.voice_intent,
      available: action.available,
      ...(state.mode === 'manual' && this.choice(active, action)),
    }))
    if (state.mode === 'manual' && decisions_available && detail.actions.some(({ available }) => available)) {
      this.show(
        active,
        'reviewing',
        'Review the complete request, choose an action, and provide any required reason. You will confirm the decision separately.',
      )
      return
    }
    if (!transport || !decisions_available || voiceActions(detail.actions).length === 0) {
      this.finish(active, 'manual', 'Review this request and its configured actions in the native application.')
      return
    }
    const context = approvalVoiceContext(detail, sourceOrigin())
    await transport.start(context, approvalContextDigest(context), randomUUID())
    this.assertCurrent(active)
    this.speak(active, 'summary', context.summary_text, null)
  }

  private choice(active: ActiveApprovalReview, action: ApprovalDetail['actions'][number]) {
    const choiceId = randomUUID()
    active.manualChoices.set(choiceId, action.id)
    return { choiceId, reasonRequired: action.reason_required, unavailableReason: action.unavailable_reason }
  }

  // --- The decision ---

  private async submit(active: ActiveApprovalReview, challenge: ApprovalChallenge): Promise<void> {
    const { journal } = this.options
    const { connection, state } = active
    if (!connection) throw new Error(NOT_CURRENT)
    try {
      this.assertCurrent(active)
    } catch (failure) {
      return this.endUnsent(active, failure)
    }
    const attempt: ApprovalAttempt = {
      key: randomUUID(),
      identity: challenge.identity,
      requestId: challenge.request.request_id,
      challengeId: challenge.challenge_id,
      actionId: challenge.action_id,
      actionLabel: challenge.action_label,
      reason: challenge.reason,
    }
    active.attempt = attempt
    this.show(active, 'submitting', 'Submitting the confirmed decision to the native application.')
    try {
      await journal.put(attempt)
    } catch {
      const unsaved = new Error(
        'The decision could not be saved securely before submission. Review the request in the native application.',
      )
      return this.endUnsent(active, unsaved)
    }
    try {
      this.assertCurrent(active)
    } catch (failure) {
      return this.endUnsent(active, failure)
    }

    let receipt: CompletedReceipt
    try {
      receipt = await connection.decide(challenge, attempt.key)
    } catch (failure) {
      if (failure instanceof DecisionNotSentError) return this.endUnsent(active, failure)
      this.endUncertain(
        active,
        'The native decision response is uncertain. Check its receipt before taking another action.',
      )
      return
    }
    if (!matchesApprovalReceipt(attempt, receipt)) {
      this.endUncertain(active, 'The native receipt did not match this decision. Check its receipt before continuing.')
      return
    }
    active.receipt = receipt
    await this.forget(attempt)
    if (!this.isRunning(active)) throw new Error(NOT_ACTIVE)
    state.nativeState = receipt.native_state
    if (state.mode === 'manual') this.finish(active, 'completed', '')
    else this.speak(active, 'receipt', completedText(receipt), challenge.review_digest)
  }

  /**
   * The decision has certainly not left: nothing is to be looked up, and the request can be decided on again. A review
   * that meanwhile took the outcome for uncertain learns better.
   */
  private async endUnsent(active: ActiveApprovalReview, failure: unknown): Promise<void> {
    if (active.attempt) await this.forget(active.attempt)
    const isShown = this.active === active && (!active.stopped || active.state.phase === 'uncertain')
    if (!isShown) throw failure
    active.attempt = null
    this.finish(active, 'manual', safeMessage(failure, MANUAL))
  }

  private endUncertain(active: ActiveApprovalReview, message: string): void {
    if (this.isRunning(active)) this.finish(active, 'uncertain', message)
  }

  /** An entry that stays is settled by the next look at its receipt. */
  private async forget({ key }: ApprovalAttempt): Promise<void> {
    await this.options.journal.remove(key).catch(() => undefined)
  }

  // --- The spoken review ---

  private speak(active: ActiveApprovalReview, stage: SpokenStage, text: string, digest: string | null): void {
    const { speech } = active
    this.assertCurrent(active)
    if (!speech || !isSpeakable(text)) {
      this.finish(
        active,
        'manual',
        'This complete native readback is too long for spoken review. Your exact reason is shown; review the request in the native application.',
      )
      return
    }
    speech.stop()
    const phases = { summary: 'speaking', readback: 'confirming', receipt: 'completed' } as const
    this.show(active, phases[stage], text)
    this.setTimer(
      active,
      this.options.clock.now() + SPEECH_LIMIT_MS,
      'The spoken review could not be completed. Review the request on screen.',
    )
    speech.speak(stage, text, digest)
  }

  private receive(active: ActiveApprovalReview, event: ApprovalVoiceEvent): void {
    if (!this.isRunning(active)) return
    if (event.type === 'closed') {
      const phase = active.state.phase === 'submitting' ? 'uncertain' : 'manual'
      this.finish(active, phase, 'The approval voice connection ended. Check the request on screen.')
      return
    }
    this.exchange(active, speech => {
      this.assertCurrent(active)
      return speech.receive(event)
    })
  }

  private exchange(active: ActiveApprovalReview, step: (speech: SpokenExchange) => Exchanged): void {
    try {
      const exchanged = active.speech && step(active.speech)
      if (exchanged?.kind === 'spoken') this.afterSpeech(active, exchanged.segment)
      if (exchanged?.kind === 'listening') {
        const word = active.intent === 'reject' ? 'rejection' : 'approval'
        this.show(
          active,
          active.state.phase,
          exchanged.stage === 'decision'
            ? 'Listening for approve or reject and your reason.'
            : `Listening for confirm ${word}.`,
        )
        const { listenId, expires } = exchanged
        const expiresAt = new Date(expires).toISOString()
        this.options.emit({ type: 'listen', viewId: active.state.viewId, listenId, expiresAt })
      }
      if (exchanged?.kind === 'heard') {
        active.stopTimer()
        const { stage, text } = exchanged
        void this.orManual(active, MANUAL, async () => {
          this.assertCurrent(active)
          if (stage === 'decision') await this.decideAloud(active, text)
          else await this.confirmAloud(active, text)
        })
      }
    } catch {
      if (this.isRunning(active))
        this.finish(active, 'manual', 'The current spoken review could not be verified. Review the request on screen.')
    }
  }

  private afterSpeech(
    active: ActiveApprovalReview,
    segment: { id: string; stage: SpokenStage; digest: string | null },
  ): void {
    const { challenge, speech, state } = active
    this.assertCurrent(active)
    if (segment.stage === 'receipt') {
      this.finish(active, 'completed', state.message)
      return
    }
    const confirmationEnds = challenge ? Date.parse(challenge.expires_at) : Number.POSITIVE_INFINITY
    const expires = Math.min(this.options.clock.now() + LISTENING_MS, confirmationEnds)
    const isSummary = segment.stage === 'summary'
    this.show(active, isSummary ? 'listening' : 'confirming', 'Preparing the microphone for this response.')
    this.setTimer(active, expires, 'No fresh decision was confirmed. Review the request again.')
    speech?.listen(segment, isSummary ? 'decision' : 'confirmation', expires)
  }

  private async decideAloud(active: ActiveApprovalReview, text: string): Promise<void> {
    const { connection, detail, state } = active
    if (!connection || !detail) throw new Error(MANUAL)
    const decision = parseApprovalDecision(text, true, detail.actions)
    if (decision.kind === 'cancel') {
      this.finish(active, 'closed', 'Approval review canceled.')
      return
    }
    if (decision.kind === 'manual') {
      this.finish(active, 'manual', decision.message)
      return
    }
    const { action, reason } = decision
    Object.assign(state, { actionLabel: action.label, reason })
    this.show(active, 'preparing', 'Preparing the exact native decision for confirmation.')
    const challenge = await connection.prepare(detail, action.id, reason)
    this.assertCurrent(active)
    if (!action.voice_intent) throw new Error(MANUAL)
    active.challenge = challenge
    active.intent = action.voice_intent
    this.speak(active, 'readback', approvalReadback(challenge, action.voice_intent), challenge.review_digest)
  }

  private async confirmAloud(active: ActiveApprovalReview, text: string): Promise<void> {
    const { challenge, intent } = active
    if (challenge && intent && confirmsApproval(text, true, intent)) await this.submit(active, challenge)
    else this.finish(active, 'manual', 'The exact native decision was not confirmed. Review the request on screen.')
  }

  // --- What the screens see ---

  private publish({ state }: ActiveApprovalReview): void {
    this.options.emit({ type: 'state', state: structuredClone(state) })
  }

  private show(active: ActiveApprovalReview, phase: ApprovalReviewPhase, message: string): void {
    // A name must not turn round the amount that follows it.
    Object.assign(active.state, { phase, message: withoutHiddenCharacters(message) })
    this.publish(active)
  }

  /** One at a time: a new one takes the place of the last. */
  private setTimer(active: ActiveApprovalReview, at: number, message: string): void {
    active.stopTimer()
    active.stopTimer = this.options.clock.after(at - this.options.clock.now(), () => {
      if (this.isRunning(active)) this.finish(active, 'manual', message)
    })
  }

  private close(message: string): void {
    if (this.active && this.active.state.phase !== 'closed') this.finish(this.active, 'closed', message)
  }

  /** A decision whose receipt is there is completed, whatever else went wrong. */
  private finish(active: ActiveApprovalReview, phase: ApprovalReviewPhase, message: string): void {
    const { lease, receipt, speech, state, transport } = active
    active.stopped = true
    active.stopTimer()
    speech?.stop()
    transport?.close()
    if (lease) this.options.audio.release(lease)
    delete state.confirmationId
    if (!speech) this.options.emit({ type: 'stop-capture', viewId: state.viewId })
    this.options.emit({ type: 'stop-audio', viewId: state.viewId })
    if (receipt && phase !== 'closed') {
      state.nativeState = receipt.native_state
      this.show(active, 'completed', completedText(receipt))
    } else this.show(active, phase, message)
  }
}
