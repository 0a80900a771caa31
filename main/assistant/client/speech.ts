/*
 * Asks for a spoken version of one message and sorts the answer into a finished speech or a job
 * that will make it. It uses the transport's exchange and reporting directly, because the status
 * of the answer matters and failures get their own wording.
 */
import { normalizeVynAiJob, normalizeVynAiSpeech, type VynAiSpeechReceipt } from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { VynAiUnavailableError } from '../failures.ts'
import { messageIdentifier } from './arguments.ts'
import { envelopeError, friendly, RefusedAnswer, unwrap } from './refusals.ts'
import { type AssistantTransport, refuse } from './transport.ts'
import { ownerFacing } from './wording.ts'

const TIMEOUT = 60_000

const speechFailure = (failure: unknown): Error => {
  const mapped = friendly(failure)
  if (!(failure instanceof RefusedAnswer)) return mapped
  if (failure.status === 404) return new VynAiUnavailableError('That message is no longer in this chat.')
  // Only a 422 can lose its mapped words here: when its code is NOT_A_VYN_REPLY, or when
  // ownerFacing leaves nothing of them.
  const hasReason = envelopeError(failure.body)?.code !== 'NOT_A_VYN_REPLY' && ownerFacing(mapped.message) !== ''
  return failure.status !== 422 || hasReason
    ? mapped
    : new VynAiUnavailableError('This message cannot be summarised aloud.')
}

export const speechMethods = (transport: AssistantTransport) => ({
  /** Has an earlier reply be put so that it can be read aloud: at once, or by a job. */
  async requestSpeech(
    session: DesktopSession,
    chatId: number,
    messageId: number,
    key: string,
  ): Promise<VynAiSpeechReceipt> {
    const [chat, message] = [messageIdentifier(chatId), messageIdentifier(messageId)]
    return transport.reporting(
      `speech request failed: chat ${chat} message ${message}`,
      async () => {
        const path = `/chats/${chat}/messages/${message}/speech`
        const answer = await transport.exchange(session, 'POST', path, { body: {}, key, timeout: TIMEOUT })
        const { job: sentJob, speech: sentSpeech, message_id } = fields(unwrap(answer.json()))
        const job = normalizeVynAiJob(sentJob)
        // A job counts only for the chat that was asked about. A job for another chat, or a 202
        // without a usable job, is refused before any speech is looked at.
        if (job?.chat_id === chat) return { job }
        if (job || answer.status === 202) return refuse('Vyn returned an invalid speech job.', true)
        const speech = normalizeVynAiSpeech(sentSpeech)
        // An answer without a message_id is accepted; asked for 7 and told 8, it is refused.
        const isOther = typeof message_id === 'number' && message_id !== message
        return speech && !isOther
          ? { message_id: message, speech }
          : refuse('Vyn returned an invalid spoken summary.', true)
      },
      speechFailure,
    )
  },
})
