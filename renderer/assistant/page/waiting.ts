import { type ConversationState, useConversationState, useTurn, waitingStatus } from '../engine/index.ts'

const awaitsAnswer = ({ chatId, chatLoading, chats, messages, showSuperseded }: ConversationState): boolean => {
  if (chatId === null || chatLoading) return false
  const { status } = chats.find(({ id }) => id === chatId) ?? {}
  return waitingStatus(status) || openQuestion({ messages, showSuperseded }) !== null
}

/** The message with which the assistant asks, when that is the last word. */
export const openQuestion = ({
  messages,
  showSuperseded,
}: Pick<ConversationState, 'messages' | 'showSuperseded'>): number | null => {
  const last = messages.findLast(({ internal, superseded_at }) => !internal && (showSuperseded || !superseded_at))
  return last && last.role !== 'owner' && last.question ? last.id : null
}

/** The assistant has asked, and the turn is the user's. */
export const useAwaitingAnswer = (): boolean => {
  const busy = useTurn(turn => turn.busy)
  return useConversationState(awaitsAnswer) && !busy
}
