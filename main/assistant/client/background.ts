/*
 * Reads and changes the policy for background work, and fetches and answers the questions that
 * this work raises. What the service sends back goes through the shared normalizers, and an answer
 * they can't read is refused, not passed on in part. Both the change of settings and the answer to
 * a question carry the revision the caller knew and a key the caller supplies, so the caller
 * decides whether a call repeats an earlier one.
 */
import {
  type BackgroundClarification,
  type BackgroundPolicy,
  CLARIFICATION_MAX_LENGTH,
  clarificationUuid,
  normalizeBackgroundClarification,
  normalizeBackgroundPolicy,
} from '../../../shared/assistant/index.ts'
import { boundedPositiveInteger, fields, isNonBlankText } from '../../../shared/checks.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { type AssistantTransport, refuse } from './transport.ts'

const SAVE_TIMEOUT = 10_000
const PAGE = 50
const MAX_CURSOR = 4_000

/** The switches to change; the others stay as they are. */
type BackgroundFlags = Partial<Pick<BackgroundPolicy, 'background_enabled' | 'background_paused'>>

const isCursor = (value: unknown): value is string => typeof value === 'string' && value.length <= MAX_CURSOR

/**
 * Throws on a bad question, so mapping a page with it refuses the page as a whole.
 */
const readClarification = (value: unknown): BackgroundClarification =>
  normalizeBackgroundClarification(value) ?? refuse('Vyn returned an invalid question.')

/** The assistant's work without a window: whether it may, and what it has to ask. */
export const backgroundMethods = (transport: AssistantTransport) => ({
  async automationSettings(session: DesktopSession): Promise<BackgroundPolicy> {
    const { settings } = fields(await transport.request(session, 'GET', '/automation-settings'))
    return normalizeBackgroundPolicy(settings) ?? refuse('Background AI settings are not available for this account.')
  },

  async saveAutomationSettings(
    session: DesktopSession,
    revision: number,
    flags: BackgroundFlags,
    key: string,
  ): Promise<BackgroundPolicy> {
    // The flags are spread into the body, so a switch that the caller leaves out isn't mentioned
    // to the service.
    const call = { body: { revision, ...flags }, key, timeout: SAVE_TIMEOUT }
    const { settings } = fields(await transport.request(session, 'PATCH', '/automation-settings', call))
    return normalizeBackgroundPolicy(settings) ?? refuse('Vyn did not confirm the background AI settings.')
  },

  /** Some may have been answered already. */
  async pendingClarifications(
    session: DesktopSession,
    cursor?: string,
  ): Promise<{ clarifications: BackgroundClarification[]; next_cursor: string | null }> {
    // An empty cursor passes this check, and the next line turns it into undefined, which leaves
    // it out of the query: it asks for the first page.
    if (cursor !== undefined && !isCursor(cursor)) return refuse('The question cursor is invalid.')
    const page = query({ status: 'pending', limit: PAGE, cursor: cursor || undefined })
    const answer = fields(await transport.request(session, 'GET', `/clarifications${page}`))
    const { clarifications, next_cursor } = answer
    const isPage = Array.isArray(clarifications) && clarifications.length <= PAGE
    // The end of the list must be stated as null; an answer without next_cursor is refused. A page
    // of 50 questions passes, one of 51 doesn't.
    if (!isPage || !(next_cursor === null || isCursor(next_cursor)))
      return refuse('Vyn returned an invalid list of questions.')
    return { clarifications: clarifications.map(readClarification), next_cursor }
  },

  async clarification(session: DesktopSession, id: string): Promise<BackgroundClarification> {
    // The id becomes part of the path, so its form is checked first; "../jobs" ends here.
    if (!clarificationUuid(id)) return refuse('That question is not available.')
    const answer = fields(await transport.request(session, 'GET', `/clarifications/${id}`))
    const found = readClarification(answer.clarification)
    // The comparison minds case: an id asked for in upper case doesn't match an answer in lower
    // case.
    return found.id === id ? found : refuse('Vyn returned an invalid question.')
  },

  /** Resolves once the service has confirmed the answer. */
  async answerClarification(
    session: DesktopSession,
    id: string,
    revision: number,
    answer: string,
    key: string,
  ): Promise<void> {
    const isSound = clarificationUuid(id) && boundedPositiveInteger(revision) !== 0
    // A revision of 0 is refused here, as is an answer of blanks alone. The text itself is sent as
    // it was typed, blanks included.
    if (!isSound || !isNonBlankText(answer, CLARIFICATION_MAX_LENGTH)) return refuse('That answer is invalid.')
    const call = { body: { revision, answer }, key }
    const confirmed = fields(await transport.request(session, 'POST', `/clarifications/${id}/answer`, call))
    const found = normalizeBackgroundClarification(confirmed.clarification)
    // All four must hold: the same question, now answered, with an answer id and a message id. The
    // request has already been made by then, so the refusal is marked with true, which callers see
    // as retrySameToken.
    if (found?.id !== id || found.state !== 'answered' || !confirmed.answer_id || !confirmed.answer_message_id)
      refuse('Vyn did not confirm your answer. Open the chat to check it.', true)
  },
})
