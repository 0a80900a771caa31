// What the page of automations knows and does. Its data is its own: an answer that comes late, or for what is no longer
// selected, changes nothing.

import { createStore } from 'zustand/vanilla'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { VynAiAutomationExecution, VynAiCustomization } from '../../shared/assistant/index.ts'
import type { RealtimeStatus } from '../../shared/realtime.ts'
import { messageOf } from '../kit/index.ts'
import {
  bindingFor,
  bindingSignature,
  type CustomizationBinding,
  confirmationWords,
  type DecisionKind,
  decisionAvailability,
  decisionSatisfied,
} from './decisions.ts'

/**
 * The review uses no other calls of the bridge, so any object with these will do as its service.
 */
export type AutomationService = Pick<
  OrvantaBridge['vynAi'],
  | 'customizations'
  | 'customization'
  | 'customizationExecutions'
  | 'approveCustomization'
  | 'rejectCustomization'
  | 'reissueCustomizationApproval'
  | 'deployCustomization'
  | 'rollbackCustomization'
>
type AutomationEvents = Pick<OrvantaBridge['realtime'], 'onVynAiControlPlaneEvent'>

/**
 * Used for the size of the lists asked for and also as the cap when merge puts a new record in
 * front.
 */
const LIMIT = 50
/** Events come in bursts. */
const REFRESH_DELAY = 80

/** The open question. Its key stays the same for every attempt. */
export interface PendingDecision {
  kind: DecisionKind
  /**
   * Taken from the record when the question is opened. It is compared with the current record
   * before sending, and the request is built from it.
   */
  binding: CustomizationBinding
  idempotencyKey: string
  confirmation: string
  reason: string
  error: string
}

export interface ReviewState {
  customizations: readonly VynAiCustomization[]
  selectedId: string | null
  /**
   * The entry from the list at first, then the record as last read.
   */
  detail: VynAiCustomization | null
  /** Worked out when the record comes, not by the clock. */
  available: readonly DecisionKind[]
  executions: readonly VynAiAutomationExecution[]
  section: 'preview' | 'executions'
  loadingList: boolean
  loadingDetail: boolean
  loadingExecutions: boolean
  /**
   * Set by refreshSelected only; a reconnect reads the same things without it.
   */
  refreshing: boolean
  listError: string
  detailError: string
  executionError: string
  pending: PendingDecision | null
  /**
   * True from sending until the outcome is known. Meanwhile a second run and a cancel do nothing.
   */
  mutating: boolean
}

/**
 * The list counts as loading before anything was asked for, so an empty list isn't taken for a
 * result. loadList only ever clears that flag; retryList sets it again.
 */
const start: ReviewState = {
  customizations: [],
  selectedId: null,
  detail: null,
  available: [],
  executions: [],
  section: 'preview',
  loadingList: true,
  loadingDetail: false,
  loadingExecutions: false,
  refreshing: false,
  listError: '',
  detailError: '',
  executionError: '',
  pending: null,
  mutating: false,
}

/**
 * Each change of the detail goes through here, so the decisions on offer belong to the record
 * shown.
 */
const withDetail = (detail: VynAiCustomization | null) => ({ detail, available: decisionAvailability(detail) })

/**
 * A decision goes from beginDecision through changeDecision to runDecision, which ends in settle
 * or leaves the question open with an error. Loads may overlap freely, as each checks whether it
 * still counts before it writes its answer.
 */
export class AutomationReview {
  private readonly state = createStore<ReviewState>(() => start)
  /**
   * Every load takes the next number of its kind and writes only while that number is the latest.
   * If loads 1 and 2 overlap, the answer to 1 finds 2 here and is dropped. The kinds count
   * separately, so reading the list doesn't outdate a read of the record.
   */
  private readonly sequence = { list: 0, detail: 0, executions: 0 }
  /**
   * Null until the first status is known, so connecting for the first time isn't taken for a
   * return.
   */
  private connection: RealtimeStatus | null = null
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly service: AutomationService) {}

  /**
   * Arrow functions, so both can be handed over as plain callbacks without losing their object.
   */
  readonly get = (): ReviewState => this.state.getState()
  readonly subscribe = (listener: () => void): (() => void) => this.state.subscribe(listener)

  private set(patch: Partial<ReviewState>): void {
    this.state.setState(patch)
  }

  /** For as long as the page is there. */
  start(events: AutomationEvents): () => void {
    void this.loadList()
    const stop = events.onVynAiControlPlaneEvent(() => {
      // Each event puts the read off again: events at 0 and 50 ms lead to one read at 130 ms.
      clearTimeout(this.timer)
      this.timer = setTimeout(() => void this.refreshSelected(true), REFRESH_DELAY)
    })
    return () => {
      stop()
      // Otherwise a read still waiting would run after the page has gone.
      clearTimeout(this.timer)
    }
  }

  /** What happened while the connection was away is read once it is back. */
  setConnection(connection: RealtimeStatus): void {
    const before = this.connection
    this.connection = connection
    if (before !== null && before !== 'live' && connection === 'live') void this.refreshBehind()
  }

  /**
   * Leaves loadingList alone at the start, so a refresh doesn't show as a first load. A failure
   * ends up in listError and the previous list stays.
   */
  async loadList(): Promise<void> {
    const turn = ++this.sequence.list
    this.set({ listError: '' })
    try {
      const { customizations } = await this.service.customizations({ limit: LIMIT })
      if (turn !== this.sequence.list) return
      // Read after the answer has come, because the selection may have changed during the wait.
      const { selectedId } = this.get()
      // Must come before the selection, since select looks the new record up in this list. If the
      // selected id is gone the first entry follows, and with an empty list it is null.
      this.set({ customizations })
      if (!customizations.some(({ id }) => id === selectedId)) this.select(customizations[0]?.id ?? null)
    } catch (failure) {
      if (turn === this.sequence.list)
        this.set({ listError: messageOf(failure, 'Vyn AI customizations could not be loaded.') })
    }
    if (turn === this.sequence.list) this.set({ loadingList: false })
  }

  retryList(): void {
    this.set({ loadingList: true })
    void this.loadList()
  }

  select(id: string | null): void {
    const { customizations, selectedId } = this.get()
    if (id === selectedId) return
    // Shown until the record itself has been read. An id that isn't listed shows no detail until
    // then.
    const listed = customizations.find(one => one.id === id) ?? null
    // The loading flags are cleared here because a load for the previous id no longer counts and
    // so won't clear them itself.
    this.set({
      selectedId: id,
      ...withDetail(listed),
      executions: [],
      detailError: '',
      executionError: '',
      loadingDetail: false,
      loadingExecutions: false,
    })
    if (id !== null) void this.read(id)
  }

  open(section: ReviewState['section']): void {
    this.set({ section })
  }

  async loadDetail(id: string): Promise<void> {
    const turn = ++this.sequence.detail
    // The number alone isn't enough, as select(null) starts no new load. The id alone isn't
    // either, since going to another record and back would let the older answer in.
    const counts = () => turn === this.sequence.detail && this.get().selectedId === id
    this.set({ loadingDetail: true, detailError: '' })
    try {
      const { customization } = await this.service.customization({ customizationId: id })
      if (counts()) this.merge(customization)
    } catch (failure) {
      if (counts()) this.set({ detailError: messageOf(failure, 'This customization could not be loaded.') })
    }
    if (counts()) this.set({ loadingDetail: false })
  }

  async loadExecutions(id: string): Promise<void> {
    const turn = ++this.sequence.executions
    const counts = () => turn === this.sequence.executions && this.get().selectedId === id
    this.set({ loadingExecutions: true, executionError: '' })
    try {
      const { executions } = await this.service.customizationExecutions({ customizationId: id, limit: LIMIT })
      if (counts()) this.set({ executions })
    } catch (failure) {
      // The executions loaded before stay in place beside the error.
      if (counts()) this.set({ executionError: messageOf(failure, 'Automation executions could not be loaded.') })
    }
    if (counts()) this.set({ loadingExecutions: false })
  }

  async refreshSelected(withList: boolean): Promise<void> {
    this.set({ refreshing: true })
    // The list comes first because it can move the selection; readSelected then takes the id that
    // is selected by now. If it did move, select has already started a read, and the newer one
    // outdates it.
    if (withList) await this.loadList()
    await this.readSelected()
    this.set({ refreshing: false })
  }

  /** The same for what nobody has asked for. */
  private async refreshBehind(): Promise<void> {
    await this.loadList()
    await this.readSelected()
  }

  private async readSelected(): Promise<void> {
    const { selectedId } = this.get()
    if (selectedId !== null) await this.read(selectedId)
  }

  beginDecision(kind: DecisionKind): void {
    const { detail } = this.get()
    if (!detail) return
    const binding = bindingFor(detail, kind)
    if (!binding) {
      this.set({ detailError: 'Refresh the customization before continuing.' })
      return
    }
    // Made once for each question, so a second attempt after an error carries the same key, while
    // closing and asking again gives a new one.
    const idempotencyKey = crypto.randomUUID()
    this.set({ pending: { kind, binding, idempotencyKey, confirmation: '', reason: '', error: '' } })
  }

  /** While it is being carried out, a decision can't be taken back. */
  cancelDecision(): void {
    if (!this.get().mutating) this.set({ pending: null })
  }

  changeDecision(patch: Partial<Pick<PendingDecision, 'confirmation' | 'reason' | 'error'>>): void {
    const { pending } = this.get()
    // Without an open question there is nothing to change, and none is created.
    if (pending) this.set({ pending: { ...pending, ...patch } })
  }

  async runDecision(): Promise<void> {
    const { pending, detail, mutating } = this.get()
    // No wait lies between this check and setting mutating, so two quick clicks send one request.
    if (!pending || !detail || mutating) return
    const { kind, binding } = pending
    const current = bindingFor(detail, kind)
    // The record may have been read again since the question was opened. Sending is allowed only
    // if the binding it would give now matches the confirmed one.
    if (!current || bindingSignature(current) !== bindingSignature(binding)) {
      this.changeDecision({
        error: 'This target changed while the dialog was open. Close it and review the refreshed preview.',
      })
      return
    }
    const word = confirmationWords[kind]
    // Compared exactly and without trimming. A wrong word sends nothing and sets no error.
    if (word !== undefined && pending.confirmation !== word) return

    this.set({ mutating: true })
    this.changeDecision({ error: '' })
    try {
      const { customization } = await this.send(pending)
      this.settle(customization)
    } catch (failure) {
      // The answer may have been lost after the decision was carried out.
      const found = await this.service.customization({ customizationId: binding.customizationId }).catch(() => null)
      // Judged by the confirmed binding. If this read fails too, found is null and the question
      // stays open with the first failure.
      if (found && decisionSatisfied(kind, binding, found.customization)) this.settle(found.customization)
      else {
        // Brings the detail up to date, so the next attempt is compared with the record as it is
        // now.
        if (found) this.merge(found.customization)
        this.changeDecision({ error: messageOf(failure, 'The customization operation could not be completed.') })
      }
    }
    this.set({ mutating: false })
  }

  private async read(id: string): Promise<void> {
    await Promise.all([this.loadDetail(id), this.loadExecutions(id)])
  }

  private merge(customization: VynAiCustomization): void {
    const { customizations, selectedId } = this.get()
    // A listed record is replaced where it stands. Any other goes to the front, and with 50 listed
    // the last one drops out. The detail changes only if the record is the selected one.
    const isListed = customizations.some(({ id }) => id === customization.id)
    this.set({
      customizations: isListed
        ? customizations.map(one => (one.id === customization.id ? customization : one))
        : [customization, ...customizations].slice(0, LIMIT),
      ...(customization.id === selectedId && withDetail(customization)),
    })
  }

  private settle(customization: VynAiCustomization): void {
    // Shows the answer at once; the list is then read again behind it.
    this.merge(customization)
    this.set({ pending: null })
    void this.loadList()
    if (this.get().selectedId === customization.id) void this.loadExecutions(customization.id)
  }

  /** Always what was confirmed, whatever the page shows by now. */
  private send({ kind, binding, idempotencyKey, reason }: PendingDecision) {
    const { customizationId, revisionChecksum } = binding
    const target = { customizationId, idempotencyKey }
    const note = reason.trim()
    // For the decisions about a revision. A rollback takes target instead and names the
    // deployment, the version and the checksum of the definition.
    const reviewed = { ...target, revisionChecksum }
    // There is no default: a new kind needs its own case, or runDecision gets nothing to take a
    // customization from.
    switch (kind) {
      case 'approve':
        return this.service.approveCustomization({ ...reviewed, ...(note !== '' && { reason: note }) })
      case 'reject':
        return this.service.rejectCustomization({ ...reviewed, ...(note !== '' && { reason: note }) })
      case 'reissue':
        return this.service.reissueCustomizationApproval(reviewed)
      case 'deploy':
        return this.service.deployCustomization({
          ...reviewed,
          approvalId: binding.approvalId ?? '',
          confirmation: 'DEPLOY',
        })
      case 'rollback':
        return this.service.rollbackCustomization({
          ...target,
          confirmation: 'ROLLBACK',
          deploymentId: binding.deploymentId ?? '',
          automationVersion: binding.automationVersion ?? 0,
          definitionChecksum: binding.definitionChecksum ?? '',
        })
    }
  }
}
