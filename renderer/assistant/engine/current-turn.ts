// What the open chat's messages say of its current turn: the newest message of the owner, and what answers it.

import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import { terminalFailureStatus } from './chat-activity.ts'
import type { ConversationState } from './conversation-state.ts'

const counts = ({ superseded_at }: VynAiMessage) => !superseded_at

/** Whether the message ends the wait for a reply. */
export const answersOwner = ({ role, job, internal, admission, recovery }: VynAiMessage): boolean =>
  role !== 'owner' && !job && !internal && (role !== 'system' || admission?.terminal === true || recovery !== undefined)

export const currentOwnerMessage = (messages: readonly VynAiMessage[]): VynAiMessage | null =>
  messages.findLast(message => message.role === 'owner' && counts(message)) ?? null

/** What sending again sends: the body of the newest message that the service has confirmed, with its files. */
export const lastOwnerBody = (messages: readonly VynAiMessage[]): VynAiMessage | null => {
  const last = messages.findLast(message => message.role === 'owner' && message.id > 0 && counts(message))
  return last && (last.body.trim() !== '' || last.attachments?.length) ? last : null
}

/** The message was written while an earlier one was still being answered, and this is the reply to that one. */
const answersEarlier = ({ activity_snapshot: steps }: VynAiMessage, owner: VynAiMessage): boolean =>
  steps !== undefined && steps.owner_message_id < owner.id

/** Nothing answers a message that the service hasn't confirmed yet. */
const repliesAfter = (messages: readonly VynAiMessage[], owner: VynAiMessage | null): VynAiMessage[] =>
  owner && owner.id > 0
    ? messages.filter(
        message => message.id > owner.id && counts(message) && answersOwner(message) && !answersEarlier(message, owner),
      )
    : []

/** The message whose reply may be shown while it is written; null once it is answered, or not confirmed yet. */
export const streamOwnerMessage = (messages: readonly VynAiMessage[]): number | null => {
  const owner = currentOwnerMessage(messages)
  return owner && owner.id > 0 && repliesAfter(messages, owner).length === 0 ? owner.id : null
}

export interface CurrentReplies {
  owner: VynAiMessage | null
  /** All that answers the owner's message, notices included. */
  replies: readonly VynAiMessage[]
  lastVynReply: VynAiMessage | null
  /** The reply that tells why the turn failed. */
  blockedReply: VynAiMessage | null
}

type OpenChat = Pick<ConversationState, 'chatId' | 'messages' | 'chats' | 'activityByChat' | 'failureReasons'>

export const currentReplies = ({ chatId, messages, chats, activityByChat }: OpenChat): CurrentReplies => {
  const owner = currentOwnerMessage(messages)
  const replies = repliesAfter(messages, owner)
  const lastVynReply = replies.findLast(({ role }) => role === 'vyn') ?? null
  const isWorking = chatId !== null && activityByChat.has(chatId)
  const hasFailed = !isWorking && terminalFailureStatus(chats.find(({ id }) => id === chatId)?.status)
  const failed = replies.findLast(({ role, failure }) => role === 'vyn' && failure)
  return { owner, replies, lastVynReply, blockedReply: failed ?? (hasFailed ? lastVynReply : null) }
}

export const failureReasonOf = ({ chatId, chats, failureReasons }: OpenChat): string | null =>
  chatId === null
    ? null
    : (failureReasons.get(chatId) ?? chats.find(({ id }) => id === chatId)?.last_failure_reason ?? null)
