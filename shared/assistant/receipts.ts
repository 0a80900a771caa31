// What the service answers when a turn is started, retried or stopped.

import { compact, positiveId, z } from '../checks.ts'
import { executionMetadata } from './chats.ts'
import { accept, count, type Described, later, optional, record, uuid } from './fields.ts'
import type { VynAiJob } from './jobs.ts'
import { VYN_AI_PERMISSION_MODES } from './permission-modes.ts'
import type { VynAiSpeech } from './speech.ts'

/**
 * Both ids are required. A permission mode that isn't known is left out, and the receipt still
 * stands.
 */
const sendReceipt = later(() =>
  record({
    chat_id: positiveId,
    message_id: positiveId,
    permission_mode: optional(z.enum(VYN_AI_PERMISSION_MODES)),
    ...executionMetadata(),
  }),
)

/**
 * The chat may be named directly or by a nested `chat`, and the direct fields win: a `chat` with
 * id 3 and version 5 gives `chat_id` 3 and `event_version` 5 if neither is sent outside it. A
 * version of 0 counts as sent. Only `message_id` is required, so the result may lack a chat.
 */
const retryReceipt = later(() =>
  z
    .object({
      chat_id: optional(positiveId),
      chat: optional(z.object({ id: positiveId, event_version: optional(count) })),
      message_id: positiveId,
      event_version: optional(count),
      /** How many messages were set aside. */
      superseded: optional(count),
    })
    .transform(({ chat_id, chat, message_id, event_version, superseded }) =>
      compact({
        chat_id: chat_id ?? chat?.id,
        message_id,
        event_version: event_version ?? chat?.event_version,
        superseded,
      }),
    ),
)

/**
 * Only the two final states are taken, in any case and with spaces around them: ' Stopped ' is
 * read, 'running' refuses the receipt. Progress above 100 becomes 100, and what is no count
 * becomes 0.
 */
const stopReceipt = later(() =>
  record({
    id: positiveId,
    status: z
      .string()
      .max(80)
      .trim()
      .toLowerCase()
      .pipe(z.enum(['cancelled', 'stopped'])),
    progress: count.transform(progress => Math.min(progress, 100)).catch(0),
    event_version: executionMetadata().event_version,
    execution_id: executionMetadata().execution_id,
    execution_state: executionMetadata().execution_state,
  }),
)

/** Feedback starts a turn of its own, which may continue the work under another id. */
const feedbackReceipt = later(() =>
  record({
    chat_id: positiveId,
    message_id: positiveId,
    iteration_id: uuid,
    ...executionMetadata(),
  }),
)

export type VynAiSendReceipt = Described<typeof sendReceipt>
/**
 * `chat_id` may be missing here, unlike in the receipts for sending and feedback.
 */
export type VynAiRetryReceipt = Described<typeof retryReceipt>
export type VynAiStopReceipt = Described<typeof stopReceipt>
export type VynAiFeedbackReceipt = Described<typeof feedbackReceipt>
/** The summary itself, or the job that will add it to the message. */
export type VynAiSpeechReceipt = { job: VynAiJob } | { message_id: number; speech: VynAiSpeech }

/**
 * As with the three below, null means that the answer didn't have the expected form. It doesn't
 * tell whether the service acted.
 */
export const normalizeVynAiSendReceipt = (value: unknown): VynAiSendReceipt | null => accept(sendReceipt(), value)
export const normalizeVynAiRetryReceipt = (value: unknown): VynAiRetryReceipt | null => accept(retryReceipt(), value)
export const normalizeVynAiStopReceipt = (value: unknown): VynAiStopReceipt | null => accept(stopReceipt(), value)
export const normalizeVynAiFeedbackReceipt = (value: unknown): VynAiFeedbackReceipt | null =>
  accept(feedbackReceipt(), value)
