// The conversations of the assistant's page, without their looks.
//
//   const conversation = useOwnConversation()
//   useRunningConversation(conversation, { initialChatId, ...what ConversationPage asks })
//   <ConversationContext value={conversation}> … useConversation(), useConversationState(state => state.draft), useTurn()

export { mergeVynAiActivitySnapshots, sameVynAiActivityTurn } from './activity-snapshots.ts'
export {
  queuedDisplayStatus,
  summaryWorking,
  terminalFailureStatus,
  waitingStatus,
  workingStatus,
} from './chat-activity.ts'
export type { Conversation, ConversationPage, TurnAction } from './conversation.ts'
export type { ChatActivity, ConversationState, PageState, ReplyPreview } from './conversation-state.ts'
export { systemNoticeActions, systemNoticeBody } from './notices.ts'
export type { TurnSignal } from './turn-signal.ts'
export { fillTurnText, TURN_TEXTS } from './turn-texts.ts'
export { ConversationContext, useConversation, useConversationState } from './use-conversation.ts'
