// The text of an answer while it is being written. Nobody relies on it: the saved reply takes its place.

import { randomUUID } from 'node:crypto'
import { now, type Publish } from './chats.ts'
import { type Activity, type Chat, channelOf, type Execution } from './records.ts'
import { snapshotView } from './views.ts'

/**
 * In milliseconds, added to the time of each frame to give its expiry.
 */
const LIFE = 15_000
/**
 * Counting begins at 1, so a stream has at most 4096 frames. Whatever follows is dropped without a
 * word, the end included.
 */
const LAST_SEQUENCE = 4096

export class AnswerStream {
  private readonly id = randomUUID()
  private sequence = 0
  private answer = ''

  constructor(
    private readonly chat: Chat,
    private readonly execution: Execution,
    private readonly publish: Publish,
  ) {}

  /** Begins anew; what was written so far follows at once, for whoever has only now connected. */
  reset(): void {
    // The id and the sequence go on as before; a reset does not start the count again.
    this.frame('reset', '', { activity_snapshot: snapshotView(this.execution) })
    // Cuts the answer into parts of up to 1000 characters: 2500 become 1000, 1000 and 500. The s
    // flag takes line breaks along, and u keeps a surrogate pair whole. An empty answer sends no
    // part.
    for (const [part] of this.answer.matchAll(/.{1,1000}/gsu)) this.frame('answer_delta', part)
  }

  step(activity: Activity): void {
    this.frame('process_summary_delta', `${activity.label}\n`, { activity })
  }

  write(text: string): void {
    // Kept even when the frame is dropped, because reset sends from here.
    this.answer += text
    this.frame('answer_delta', text)
  }

  end(): void {
    this.frame('end', '', { activity_snapshot: snapshotView(this.execution) })
  }

  private frame(kind: string, text: string, further: Record<string, unknown> = {}): void {
    if (this.sequence === LAST_SEQUENCE) return
    const { chat, execution } = this
    const { businessId, userId } = chat.owner
    const occurred = now()
    this.publish(channelOf(chat.owner), 'vyn-ai.stream', {
      schema_version: 1,
      type: 'stream',
      chat_id: chat.id,
      conversation_id: chat.id,
      task_id: chat.id,
      business_id: businessId,
      owner_user_id: userId,
      owner_message_id: execution.message.id,
      claimed_at: execution.claimedAt,
      anchor_version: chat.events.length,
      stream_id: this.id,
      sequence: ++this.sequence,
      kind,
      text,
      occurred_at: occurred,
      expires_at: new Date(Date.parse(occurred) + LIFE).toISOString(),
      ...further,
    })
  }
}
