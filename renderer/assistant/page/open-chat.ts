import type { ConversationState } from '../engine/index.ts'

/** As the list of chats has it. */
export const statusOfChat = ({ chatId, chats }: ConversationState): string | undefined =>
  chats.find(({ id }) => id === chatId)?.status
