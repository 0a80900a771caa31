import { type ConversationState, useConversationState, useTurn, waitingStatus } from '../engine/index.ts'

const awaitsAnswer = ({ chatId, chatLoading, chats, messages, showSuperseded }: ConversationState): boolean => {
  if (chatId === null || chatLoading) return false
  return waitingStatus(chats.find(({ id }) => id === chatId)?.status) || endsInQuestion({ messages, showSuperseded })
}

/** The last word is a question of the assistant. */
export const endsInQuestion = ({
  messages,
  showSuperseded,
}: Pick<ConversationState, 'messages' | 'showSuperseded'>): boolean => {
  const last = messages.findLast(({ internal, superseded_at }) => !internal && (showSuperseded || !superseded_at))
  return last?.role !== 'owner' && last?.question !== undefined
}

/** The assistant has asked, and the turn is the user's. */
export const useAwaitingAnswer = (): boolean => {
  const busy = useTurn(turn => turn.busy)
  return useConversationState(awaitsAnswer) && !busy
}
