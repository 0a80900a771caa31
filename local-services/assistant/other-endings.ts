// How a turn ends without an ordinary answer.

import type { TurnEnding } from '../switches.ts'
import { type Chats, now } from './chats.ts'
import type { Chat, Execution } from './records.ts'
import { snapshotView } from './views.ts'

/**
 * Admission codes that only put a request off. A code that isn't listed here ends the request for
 * good.
 */
const DEFERRALS = [
  'previous_reply_settling',
  'allowance_reserved_by_others',
  'tenant_busy',
  'claim_error',
  'db_contention',
  'same_turn_dispatched',
  'previous_reply_settled_forced',
]

/** A deferral leaves the message in the queue; every other ending is final. */
export const endInstead = (chats: Chats, chat: Chat, execution: Execution, ending: TurnEnding): void => {
  const { message } = execution
  // Taken before the state changes below, whatever the ending.
  message.extras.activity_snapshot = snapshotView(execution)
  execution.lastProgressAt = now()

  if ('admission' in ending) {
    const code = ending.admission
    // `tenant_busy` is listed, so `terminal` is false and the execution goes to `retry_scheduled`;
    // an unlisted code goes on to `failed`.
    const terminal = !DEFERRALS.includes(code)
    const reason = terminal ? 'This request can’t start.' : 'This request waits until other work is done.'
    const admission = { code, category: 'admission', terminal, retry_at: ending.retryAt ?? null }
    chats.say(chat, 'system', reason, { extras: { admission } })
    // Returning from here leaves `lastFailure` untouched, since the request still waits; `delayed`
    // holds the code and the reason instead.
    if (!terminal) {
      execution.state = 'retry_scheduled'
      execution.delayed = { code, text: reason }
      chats.record(chat, 'retry_scheduled', { reason, admission_code: code })
      return
    }
    execution.state = 'failed'
    chat.lastFailure = reason
    chats.record(chat, 'failed', { reason, admission_code: code })
    return
  }

  // One reason serves the message, its details, `lastFailure` and the record, so that they agree.
  if ('recovery' in ending) {
    const reason = 'This request was interrupted before its answer was ready.'
    const recovery = { code: ending.recovery, detail: reason, occurred_at: now() }
    chats.say(chat, 'system', reason, { extras: { recovery } })
    execution.state = 'failed'
    chat.lastFailure = reason
    chats.record(chat, 'failed', { reason, recovery_code: ending.recovery })
    return
  }

  // What is left is an ending with `failure`. The chat gets a fuller sentence, said by `vyn` and
  // not by the system, while `lastFailure` and the record keep the short reason.
  const reason = 'The records could not be read.'
  const failure = {
    schema_version: 1,
    code: ending.failure,
    category: 'system',
    step_label: 'Read the records',
    public_reason: reason,
    documents: [],
    confirmed_state: 'No record was changed.',
    next_action: { kind: 'error', text: 'Try again in a moment.' },
    attempt: 1,
  }
  chats.say(chat, 'vyn', 'I could not finish this: the records could not be read.', { extras: { failure } })
  execution.state = 'failed'
  chat.lastFailure = reason
  chats.record(chat, 'failed', { reason, failure_code: ending.failure })
}
