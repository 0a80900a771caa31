/*
 * Sends messages to the assistant, asks for a reply to be made anew and stops a running turn. The
 * methods share one transport and keep no state of their own. They build the request, pass it on,
 * normalize the answer into a receipt and refuse a receipt that is unusable or, for a retry or a
 * stop, names another chat.
 */
import {
  normalizeVynAiReferences,
  normalizeVynAiRetryReceipt,
  normalizeVynAiSendReceipt,
  normalizeVynAiStopReceipt,
  type VynAiRetryMode,
  type VynAiRetryReceipt,
  type VynAiSendInput,
  type VynAiSendReceipt,
  type VynAiStopReceipt,
} from '../../../shared/assistant/index.ts'
import { compact, fields, unlessEmpty } from '../../../shared/checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { VynAiUnavailableError } from '../failures.ts'
import { messageIdentifier, projectId } from './arguments.ts'
import { envelopeError, friendly, RefusedAnswer, unwrap } from './refusals.ts'
import { type AssistantTransport, refuse } from './transport.ts'
import { ownerFacing } from './wording.ts'

const SEND_TIMEOUT = 60_000

/** Why a reply can't be answered anew. */
const retryFailure = (failure: unknown): Error => {
  // A failure without an answer from the service counts as status 0, so it passes the checks below
  // and ends as whatever `friendly` makes of it.
  const { status, body } = failure instanceof RefusedAnswer ? failure : { status: 0, body: undefined }
  const { code = '', message = '' } = envelopeError(body) ?? {}
  // A 409 with any other code is left to `friendly`, since it need not mean that an answer is
  // still running.
  if (status === 409 && (code === '' || code === 'CHAT_BUSY'))
    return new VynAiUnavailableError(ownerFacing(message) || 'Stop the current answer first.')
  if (status === 404) return new VynAiUnavailableError('That message is no longer in this chat.')
  const mapped = friendly(failure)
  // ownerFacing gives an empty text for messages about the service's own claims and runners; a 422
  // with such a message gets the general sentence below.
  const hasReason = code !== 'NOT_A_VYN_REPLY' && ownerFacing(mapped.message) !== ''
  return status !== 422 || hasReason ? mapped : new VynAiUnavailableError('This message cannot be retried.')
}

/** Starts and steers what the assistant does. Its replies come as events. */
export const turnMethods = (transport: AssistantTransport) => ({
  async send(session: DesktopSession, input: VynAiSendInput): Promise<VynAiSendReceipt> {
    const { chatId, clientToken, references = [] } = input
    // For an existing chat the project is ignored, not even checked.
    const project = chatId === null && input.projectId !== undefined ? projectId(input.projectId) : undefined
    const source = session.backend === 'vyn' ? 'vyn_pos' : 'enterprise'
    const found = normalizeVynAiReferences(references)
    // A shorter list means that the normalizer dropped something: the same file twice gives 1 < 2.
    // The whole message is then refused before sending, rather than sent with some files missing.
    if (found.length < references.length || found.some(reference => reference.source !== source))
      return refuse('One of the referenced files is not available from this workspace.')
    const body = compact({
      chat_id: chatId ?? undefined,
      body: input.body,
      title: input.title,
      client_token: clientToken,
      permission_mode: input.permissionMode ?? 'auto',
      attachment_ids: unlessEmpty(input.attachmentIds),
      references: unlessEmpty(found),
      project_id: project,
    })
    // The client token is both a body field and the idempotency key, so a repeat of the message
    // must reuse it in both places.
    const call = { body, key: clientToken, timeout: SEND_TIMEOUT }
    const receipt = normalizeVynAiSendReceipt(await transport.request(session, 'POST', '/chats/messages', call))
    // The message may have been stored although its receipt is unreadable, hence the flag that
    // allows a repeat under the same token.
    return receipt ?? refuse('Vyn returned an invalid message receipt.', true)
  },

  /** Has the message that a reply answered be answered anew. */
  async retryMessage(
    session: DesktopSession,
    chatId: number,
    messageId: number,
    mode: VynAiRetryMode,
    key: string,
    guidance = '',
  ): Promise<VynAiRetryReceipt> {
    // Both ids are checked outside `reporting`, so a bad id is not logged as a failed retry.
    const [chat, message] = [messageIdentifier(chatId), messageIdentifier(messageId)]
    const call = { body: guidance === '' ? { mode } : { mode, guidance }, key }
    return transport.reporting(
      `retry failed: chat ${chat} message ${message}`,
      async () => {
        const answer = await transport.exchange(session, 'POST', `/chats/${chat}/messages/${message}/retry`, call)
        const receipt = normalizeVynAiRetryReceipt(unwrap(answer.json()))
        return receipt?.chat_id === chat ? receipt : refuse('Vyn returned an invalid retry receipt.', true)
      },
      retryFailure,
    )
  },

  async cancel(session: DesktopSession, chatId: number, key: string): Promise<VynAiStopReceipt> {
    const answer = fields(await transport.request(session, 'POST', `/chats/${chatId}/cancel`, { key }))
    const receipt = normalizeVynAiStopReceipt(answer.chat ?? answer)
    return receipt?.id === chatId ? receipt : refuse('Vyn returned an invalid chat after stopping it.')
  },
})
