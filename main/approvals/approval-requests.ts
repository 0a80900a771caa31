// What the screens ask of the approvals.

import type { Facts, Opener, Sender, Stop } from '../../platform/index.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { fields, hasOnlyKeys } from '../../shared/checks.ts'
import type { Gets } from '../../shared/messages.ts'
import { bytesOf } from '../../shared/voice.ts'
import { type HandlerOptions, noInput, type Requests, unread } from '../core/index.ts'
import { type DesktopSession, sameEnterpriseIdentity } from '../identity/index.ts'
import { assertVoiceConversationsAvailable } from '../voice/index.ts'
import type { AutomaticApprovalPromptService } from './inbox/automatic-prompts.ts'
import type { ApprovalInboxService } from './inbox/inbox-service.ts'
import { nativeDocumentUrl } from './native-document.ts'
import type { ApprovalRecoveries } from './recoveries.ts'
import type { ReviewMode } from './review/active-review.ts'
import type { ApprovalReviewCoordinator } from './review/coordinator.ts'
import type { ReviewPlace } from './review-place.ts'

interface ApprovalRequestsOptions {
  inbox: ApprovalInboxService
  coordinator: ApprovalReviewCoordinator
  automatic: AutomaticApprovalPromptService
  recoveries: ApprovalRecoveries
  place: ReviewPlace
  /**
   * A function and not a value: openNative calls it before and after a wait to learn whether the
   * account has changed meanwhile.
   */
  currentSession(): DesktopSession | null
  /** Whether the approvals page is to be opened; told once. */
  takeNavigation(): boolean
  /**
   * Awaited before a spoken review only. A rejection stops that start; the boolean itself is not
   * looked at here.
   */
  renewProof(): Promise<boolean>
  /** When the confirmation that waits was shown. */
  confirmingSince(): number
  facts: Pick<Facts, 'storeBuild'>
  opener: Pick<Opener, 'url'>
}

/**
 * Goes with each request that serve registers; the one-way audio signal at the end is registered
 * without it.
 */
const mainFrameOnly = 'Use the Orvanta window to review native approvals.'

const field = (value: unknown, key: string): string => {
  // An absent member fails the type check. Exactly 200 characters still pass, 201 do not, and an
  // empty string is let through.
  const text = fields(value)[key]
  if (typeof text !== 'string' || text.length > 200) throw new Error('That native approval request is invalid.')
  return text
}

/** Reads a record that has exactly these members. */
const exactFields =
  <K extends string>(...keys: K[]) =>
  (value: unknown): Record<K, string> => {
    const given = fields(value)
    // The count finds what is left out as well as what is too much. Where only `requestId` is
    // expected, `{}` fails with 0 members and `{ requestId, more }` with 2, before any value is
    // read.
    if (!hasOnlyKeys(given, keys) || Object.keys(given).length !== keys.length)
      throw new Error('Use the controls in the current approval review.')
    return Object.fromEntries(keys.map(key => [key, field(given, key)])) as Record<K, string>
  }

/**
 * Unlike exactFields, this and viewOf read their one member and do not object to others beside it.
 */
const requestOf = (value: unknown): string => field(value, 'requestId')
const viewOf = (value: unknown): string => field(value, 'viewId')

const readPreparation = (value: unknown) => {
  // The reason is taken out first because exactFields would hold it to the 200 characters of an
  // id. What remains must be the two ids and nothing else. An empty reason is accepted here.
  const { reason, ...ids } = fields(value)
  const named = exactFields('viewId', 'choiceId')(ids)
  if (typeof reason !== 'string') throw new Error('Provide the reason as text.')
  return { ...named, reason }
}

/**
 * Registers every request and signal of the approvals and returns one function that takes them all
 * off again.
 */
export const serveApprovals = (requests: Requests, options: ApprovalRequestsOptions): Stop => {
  const { automatic, coordinator, currentSession, facts, inbox, place, recoveries } = options

  const startByHand = async (requestId: string, mode: ReviewMode): Promise<void> => {
    // Happens for both modes and before the checks, so the handoff is cancelled even if the start
    // is then refused.
    automatic.cancelHandoff()
    if (mode === 'voice') {
      // Both checks come before the renewal, so a refused spoken start renews nothing. The renewal
      // is awaited before the review exists, which keeps it from falling into the conversation.
      coordinator.assertFree()
      place.assertEligible(mode)
      await options.renewProof()
    }
    await coordinator.start(requestId, { mode })
  }

  const confirm = async ({ viewId, confirmationId }: { viewId: string; confirmationId: string }): Promise<void> => {
    // A failed confirmation still reaches the page as an error; the refresh runs in either case
    // and the answer does not wait for it.
    try {
      await coordinator.confirmManual(viewId, confirmationId)
    } finally {
      // The decision may have been made although its review ended before the answer.
      void inbox.refresh()
    }
  }

  const openNative = async (requestId: string): Promise<void> => {
    const session = currentSession()
    if (!session) throw new Error('Sign in to view this native request.')
    // A request that has been decided may be gone from the inbox while its review is still on the
    // screen. Then the review's own document serves; if there is none either, the inbox's failure
    // is what the page gets.
    const document = await inbox.nativeDocument(requestId).catch(failure => {
      const reviewed = coordinator.documentOf(requestId)
      if (!reviewed) throw failure
      return reviewed
    })
    // The account may have changed while the document was fetched. Identities are compared and not
    // the objects, since a renewed proof brings a new session object for the same account.
    const active = currentSession()
    if (!active || !sameEnterpriseIdentity(session, active)) throw new Error('The signed-in approval session changed.')
    await options.opener.url(nativeDocumentUrl(session.siteUrl, document))
  }

  const recover = async (recoveryId: string): Promise<void> => {
    // The page knows only the recovery's id; the request behind it is looked up here.
    await coordinator.start(recoveries.requestOf(recoveryId), { mode: 'manual', recoveryOnly: true })
    const state = coordinator.current()
    // Reconciled only if the start has left the outcome uncertain; any other phase stays as it is.
    if (state?.phase === 'uncertain') await coordinator.reconcile(state.viewId)
  }

  const readPrompt = (value: unknown): string => {
    assertVoiceConversationsAvailable(facts.storeBuild)
    if (Object.keys(fields(value)).length !== 1) throw new Error('Use the current automatic approval prompt.')
    return field(value, 'promptId')
  }
  const startAutomatic = async (promptId: string): Promise<void> => {
    // Consumed before the start, so a prompt serves once even if the review then fails to begin.
    // Neither startByHand's renewal nor its checks are run on this way.
    const prompt = automatic.consume(promptId)
    await coordinator.start(prompt.request.request_id, { mode: 'voice', automatic: prompt })
  }

  /** Every request begins to watch the window that it came from. */
  const serve = <K extends RequestKey, T>(
    key: K,
    read: (value: unknown) => T,
    act: (input: T) => Gets<K> | Promise<Gets<K>>,
    byPerson?: HandlerOptions<T>['byPerson'],
  ): Stop =>
    requests.handle(
      key,
      read,
      (input, { document }: Sender) => {
        // Comes before the act, so that the check of the place in startByHand already knows the
        // asking window.
        place.asked(document)
        return act(input)
      },
      { mainFrameOnly, byPerson },
    )

  // The last argument of serve says which press of the person a request needs: none if it is left
  // out or null, a recent one for 'recently', and for a confirmation one made since it was shown.
  const stops = [
    serve('approvalInboxStatus', noInput, () => inbox.status()),
    serve(
      'approvalInboxConfigure',
      unread,
      input => inbox.configure(input),
      // Automatic prompts open the microphone by themselves.
      input => (fields(input).automaticSpokenPrompts === true ? 'recently' : null),
    ),
    serve('approvalInboxRefresh', noInput, () => inbox.refresh()),
    serve('approvalInboxOpenNative', requestOf, openNative),
    serve('approvalInboxNavigation', noInput, () => options.takeNavigation()),
    serve('approvalReviewManualStart', exactFields('requestId'), ({ requestId }) => startByHand(requestId, 'manual')),
    serve('approvalReviewManualPrepare', readPreparation, ({ viewId, choiceId, reason }) =>
      coordinator.prepareManual(viewId, choiceId, reason),
    ),
    serve('approvalReviewManualConfirm', exactFields('viewId', 'confirmationId'), confirm, () => ({
      since: options.confirmingSince(),
    })),
    serve('approvalReviewCurrent', noInput, () => coordinator.current()),
    serve('approvalReviewDismiss', viewOf, viewId => coordinator.dismiss(viewId)),
    serve('approvalReviewReconcile', viewOf, viewId => coordinator.reconcile(viewId)),
    serve('approvalReviewRecoveries', noInput, () => recoveries.list()),
    serve('approvalReviewRecover', value => field(value, 'recoveryId'), recover),
    serve(
      'approvalReviewStart',
      requestOf,
      requestId => startByHand(requestId, 'voice'),
      () => 'recently',
    ),
    serve('approvalReviewAutomaticPending', noInput, () => automatic.pending()),
    serve('approvalReviewAutomaticStart', readPrompt, startAutomatic),
    serve(
      'approvalReviewDrained',
      value => [viewOf(value), field(value, 'segmentId')] as const,
      ([viewId, segmentId]) => coordinator.playbackDrained(viewId, segmentId),
    ),
    requests.listen('approvalReviewAudio', value => {
      assertVoiceConversationsAvailable(facts.storeBuild)
      // Without sound bytes the signal is dropped before its ids are read.
      const pcm = bytesOf(fields(value).pcm)
      if (pcm) coordinator.sendAudio(viewOf(value), field(value, 'listenId'), pcm)
    }),
  ]
  // Stops the requests in the order in which they were registered.
  return () => {
    for (const stop of stops) stop()
  }
}
