// The conversations of the assistant's page, without their looks. The page runs one:
//
//   const conversation = useOwnConversation()
//   useRunningConversation(conversation, { chatId: initialChatId, ...what ConversationPage asks })
//   <ConversationContext value={conversation}>…</ConversationContext>
//
// Its parts read what they draw and call what the user asks for:
//
//   const { send, change } = useConversation()
//   const draft = useConversationState(state => state.draft)
//   const busy = useTurn(turn => turn.busy)

export { mergeVynAiActivitySnapshots, sameVynAiActivityTurn } from './activity-snapshots.ts'
export {
  queuedDisplayStatus,
  terminalFailureStatus,
  waitingStatus,
  workingStatus,
} from './chat-activity.ts'
export type { ChangeChats } from './chat-records.ts'
export type { Conversation } from './conversation.ts'
export type { ChatActivity, ConversationState } from './conversation-state.ts'
export { currentOwnerMessage } from './current-turn.ts'
export { sendKeyOf } from './drafts.ts'
export { systemNoticeActions, systemNoticeBody } from './notices.ts'
export type { ConversationPage } from './outside.ts'
export { appendMentionText, mentionText, referenceKey, removeMentionText, withReference } from './references.ts'
export type { TurnSignal } from './turn-signal.ts'
export { fillTurnText, TURN_TEXTS, type TurnAction } from './turn-texts.ts'
export {
  ConversationContext,
  useConversation,
  useConversationState,
  useOwnConversation,
  useRunningConversation,
  useTurn,
} from './use-conversation.ts'
