// The conversations of the assistant's page, without their looks.
//
//   const conversation = useOwnConversation()
//   useRunningConversation(conversation, { initialChatId, ...what ConversationPage asks })
//   <ConversationContext value={conversation}> … useConversation(), useConversationState(state => state.draft), useTurn()

export type { Conversation, ConversationPage, TurnAction } from './conversation.ts'
export type { ChatActivity, ConversationState, PageState, ReplyPreview } from './conversation-state.ts'
export type { Turn, TurnSignal } from './turn.ts'
export { ConversationContext, useConversation, useConversationState } from './use-conversation.ts'
