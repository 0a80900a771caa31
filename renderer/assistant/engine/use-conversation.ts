// How the page and its parts reach the conversation. The page makes one with `useOwnConversation`, gives it to its parts
// through the context, and lets it run with `useRunningConversation`. Each part selects what it draws, so that a
// streaming reply or a pressed key redraws nothing else.

import { createContext, useContext, useSyncExternalStore } from 'react'
import type { Conversation } from './conversation.ts'
import type { ConversationState } from './conversation-state.ts'

export const ConversationContext = createContext<Conversation | null>(null)

export const useConversation = (): Conversation => {
  const conversation = useContext(ConversationContext)
  if (!conversation) throw new Error('There is no conversation around this part of the page.')
  return conversation
}

/** Select plain values or what the state itself holds: a list made anew each time would redraw without end. */
export const useConversationState = <T>(select: (state: ConversationState) => T): T => {
  const { subscribe, get } = useConversation()
  return useSyncExternalStore(subscribe, () => select(get()))
}
