import { randomUUID } from 'node:crypto'
import type { AppWindow } from '../../../platform/index.ts'
import type { PendingApprovalPrompt } from '../../../shared/approvals.ts'
import type { Clock } from '../../core/index.ts'
import { approvalPreferenceScope, type DesktopSession } from '../../identity/index.ts'
import type { NativeApprovalConnection } from '../connection.ts'
import type { ApprovalIdentity, ApprovalRequest } from '../records/records.ts'
import type { AutomaticPromptHandoff } from '../review/active-review.ts'
import { automaticApprovalAvailable } from '../words/automatic.ts'
import type { AutomaticApprovalPromptStore } from './prompt-history.ts'

const PROMPT_LIFE_MS = 15_000

/** Where the prompt would be read aloud. */
export interface PromptPlace {
  window: AppWindow
  /** The loaded page; null until it has asked for anything. */
  document: string | null
  /** The person has the approvals before them. */
  visible: boolean
}

export interface AutomaticPromptOptions {
  currentSession(): DesktopSession | null
  enabled(): boolean
  unlocked(): boolean
  /** Somebody speaks, or a review is open. */
  busy(): boolean
  /** Renews the assistant's proof if it is due, which replaces the session. False when there is none to be had. */
  renewProof(): Promise<boolean>
  store: Pick<AutomaticApprovalPromptStore, 'claim' | 'isClaimed'>
  currentPlace(): PromptPlace | null
  showWindow(): void
  /** Leads the page to the approvals and tells it that there is a prompt. */
  notify(): void
  clock: Clock
}

interface AutomaticApprovalPrompt extends PendingApprovalPrompt {
  epoch: number
  account: string
  identity: ApprovalIdentity
  request: ApprovalRequest
  window: AppWindow | null
  document: string | null
}

/**
 * Offers a new request to be read aloud by itself: each version once, to the one page that the person has before them.
 * It is claimed for good before anything is shown.
 */
export class AutomaticApprovalPromptService {
  private prompt: AutomaticApprovalPrompt | null = null
  /** Moves whenever what was offered before must not count any more. */
  private epoch = 0
  private offering = false
  private disposed = false

  constructor(private readonly options: AutomaticPromptOptions) {}

  async offer(connection: NativeApprovalConnection, requests: readonly ApprovalRequest[]): Promise<void> {
    const { busy } = this.options
    const account = this.account()
    if (this.offering || !account) return
    if (this.prompt) this.pending()
    if (this.prompt || !this.isEligible(account) || busy()) return
    const { epoch } = this
    const isStill = () => this.epoch === epoch && this.isEligible(account) && !busy()
    this.offering = true
    try {
      const { decisions_available, identity } = connection.capabilities
      if (!decisions_available) return
      const request = await this.claimFirst(requests.filter(automaticApprovalAvailable), connection, identity, isStill)
      if (request) this.show(account, identity, request, isStill)
    } finally {
      this.offering = false
    }
  }

  /** The prompt for the page that the person has before them. The first that asks is the only one that gets it. */
  pending(): PendingApprovalPrompt | null {
    const { prompt } = this
    const place = this.options.currentPlace()
    if (!prompt || !this.hasHandoff() || !place?.visible || place.document === null) return null
    prompt.document ??= place.document
    return { promptId: prompt.promptId, expiresAt: prompt.expiresAt }
  }

  hasHandoff(): boolean {
    const { prompt } = this
    if (!prompt?.window) return false
    const place = this.options.currentPlace()
    const holds =
      this.isEligible(prompt.account) &&
      prompt.epoch === this.epoch &&
      prompt.expiresAt > this.options.clock.now() &&
      !this.options.busy() &&
      place?.window === prompt.window &&
      (prompt.document === null || prompt.document === place.document)
    if (!holds) this.invalidate()
    return holds
  }

  /** Hands the prompt over, once. What it hands over holds as long as its window, setting and session do. */
  consume(promptId: string): AutomaticPromptHandoff {
    const { prompt } = this
    if (!prompt || this.pending()?.promptId !== promptId)
      throw new Error('This automatic approval prompt expired. Use Review by voice or the native application.')
    this.prompt = null
    const { account, epoch, identity, request } = prompt
    const assertCurrent = () => {
      const place = this.options.currentPlace()
      const holds =
        this.isEligible(account) &&
        this.epoch === epoch &&
        place?.visible === true &&
        place.window === prompt.window &&
        place.document === prompt.document
      if (!holds)
        throw new Error('The automatic approval review ended because its window, setting or signed-in session changed.')
    }
    assertCurrent()
    return { identity, request, assertCurrent }
  }

  /** Another page takes the place of the one that was told. */
  navigationStarted(): void {
    if (this.prompt?.document) this.invalidate()
  }

  /** The person has begun another review. */
  cancelHandoff(): void {
    if (this.prompt || this.offering) this.invalidate()
  }

  invalidate(): void {
    this.epoch++
    this.prompt = null
  }

  dispose(): void {
    this.disposed = true
    this.invalidate()
  }

  /** A renewed session is still the account's. */
  private account(): string | null {
    const { clock, currentSession } = this.options
    return approvalPreferenceScope(currentSession(), clock.now())
  }

  private isEligible(account: string): boolean {
    const { enabled, unlocked } = this.options
    return !this.disposed && enabled() && unlocked() && this.account() === account
  }

  private async claimFirst(
    requests: readonly ApprovalRequest[],
    connection: NativeApprovalConnection,
    identity: ApprovalIdentity,
    isStill: () => boolean,
  ): Promise<ApprovalRequest | null> {
    const { renewProof, store } = this.options
    for (const request of requests) {
      if (await store.isClaimed(identity, request)) continue
      // Without a proof nothing could be read aloud, and nobody would ever hear of this request again.
      if (!(await renewProof()) || !isStill()) return null
      connection.assertCurrent()
      const claimed = await store.claim(identity, request)
      if (!isStill()) return null
      connection.assertCurrent()
      if (claimed) return request
    }
    return null
  }

  private show(account: string, identity: ApprovalIdentity, request: ApprovalRequest, isStill: () => boolean): void {
    const { clock, currentPlace, notify, showWindow } = this.options
    const prompt: AutomaticApprovalPrompt = {
      promptId: randomUUID(),
      expiresAt: clock.now() + PROMPT_LIFE_MS,
      epoch: this.epoch,
      account,
      identity,
      request: structuredClone(request),
      window: null,
      document: null,
    }
    this.prompt = prompt
    showWindow()
    const place = currentPlace()
    if (!isStill() || this.prompt !== prompt || !place) {
      this.invalidate()
      return
    }
    prompt.window = place.window
    notify()
  }
}
