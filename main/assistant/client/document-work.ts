import {
  assertVynAiDocumentFeedback,
  assertVynAiDocumentTarget,
  documentWorkCursor,
  normalizeVynAiDocumentCompletions,
  normalizeVynAiDocumentWork,
  normalizeVynAiFeedbackReceipt,
  type VynAiDocumentCompletions,
  type VynAiDocumentFeedback,
  type VynAiDocumentTarget,
  type VynAiDocumentWork,
  type VynAiFeedbackReceipt,
} from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/checks.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { type AssistantTransport, refuse } from './transport.ts'

const FEEDBACK_TIMEOUT = 60_000

const pathOf = ({ chatId, iterationId }: VynAiDocumentTarget) => `/chats/${chatId}/document-work/${iterationId}`

/** The business documents that the assistant has prepared. */
export const documentWorkMethods = (transport: AssistantTransport) => ({
  async documentWork(session: DesktopSession, target: VynAiDocumentTarget): Promise<VynAiDocumentWork> {
    assertVynAiDocumentTarget(target)
    const answer = fields(await transport.request(session, 'GET', pathOf(target)))
    const work = normalizeVynAiDocumentWork(answer.document_work)
    return work?.iteration_id === target.iterationId.toLowerCase()
      ? work
      : refuse('Vyn returned an invalid document review. Refresh the chat and try again.')
  },

  /** What has been completed since the place in the list that was last read. */
  async documentCompletions(session: DesktopSession, after: string): Promise<VynAiDocumentCompletions> {
    if (!documentWorkCursor(after)) return refuse('That document update cursor is invalid.')
    const answer = await transport.request(session, 'GET', `/document-work/completions${query({ after })}`)
    return normalizeVynAiDocumentCompletions(answer, after) ?? refuse('Vyn returned invalid document updates.')
  },

  async documentFeedback(session: DesktopSession, feedback: VynAiDocumentFeedback): Promise<VynAiFeedbackReceipt> {
    assertVynAiDocumentFeedback(feedback)
    const { chatId, message, clientToken } = feedback
    const answer = await transport.request(session, 'POST', `${pathOf(feedback)}/feedback`, {
      body: { message: message.trim(), client_token: clientToken },
      key: clientToken,
      timeout: FEEDBACK_TIMEOUT,
    })
    const receipt = normalizeVynAiFeedbackReceipt(answer)
    return receipt?.chat_id === chatId
      ? receipt
      : refuse('Vyn returned an invalid feedback receipt. Retry to check this same request.', true)
  },
})
