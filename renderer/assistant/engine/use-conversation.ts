// How the page and its parts reach the conversation. The page makes one with `useOwnConversation` and gives it to its
// parts through the context. Each part selects what it draws, so that a streaming reply or a pressed key redraws nothing
// else.

import {
  createContext,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react'
import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import {
  currentVynAiAccount,
  navigate,
  queryClient,
  useAppStore,
  useFilesAccess,
  useNewVynAiChatRequests,
  usePassingTime,
  useVynAiChatRequests,
  useVynAiReferenceRequests,
} from '../../shell/index.ts'
import { onAnswerDropped } from '../outside-answers.ts'
import { unsavedTexts } from '../unsaved-texts.ts'
import { type Conversation, createConversation } from './conversation.ts'
import type { ConversationState } from './conversation-state.ts'
import type { ConversationPage, ReadTranscripts } from './outside.ts'
import type { Turn } from './turn.ts'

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

/**
 * Selects from the turn as `useConversationState` does from the state. The signal changes every second while the chat
 * works, most of the rest doesn't.
 */
export const useTurn = <T>(select: (turn: Turn) => T): T => {
  const { subscribe, turn } = useConversation()
  return useSyncExternalStore(subscribe, () => select(turn()))
}

/** They outlive the page for a while, but never the session. */
const cachedTranscripts = (): ReadTranscripts => {
  const account = currentVynAiAccount()
  const key = (chatId: number) => ['vyn-ai-transcript', account, chatId]
  return {
    of: chatId => queryClient.getQueryData<readonly VynAiMessage[]>(key(chatId)) ?? [],
    keep: (chatId, messages) => {
      if (account !== null && currentVynAiAccount() === account) queryClient.setQueryData(key(chatId), messages)
    },
    forget: chatId => queryClient.removeQueries({ queryKey: key(chatId) }),
  }
}

/** The page's own conversation. It rests until `useRunningConversation` runs it. */
export const useOwnConversation = (): Conversation => {
  const [conversation] = useState(() => {
    const { vynAi, realtime } = desktopBridge()
    return createConversation({
      service: vynAi,
      realtime,
      transcripts: cachedTranscripts(),
      heldDrafts: unsavedTexts('message'),
      writeClipboard: text => navigator.clipboard.writeText(text),
      openPath: navigate,
    })
  })
  return conversation
}

/** Runs the conversation for as long as the page is there. `chatId` is the chat that the page's address names. */
export const useRunningConversation = (
  conversation: Conversation,
  { chatId, ...page }: ConversationPage & { chatId: number | undefined },
): void => {
  useLayoutEffect(() => conversation.setPage(page))
  const start = useEffectEvent(() => conversation.start(chatId))
  useEffect(() => {
    const stop = start()
    return () => {
      // The session may end at any moment, also while a message is being written.
      if (useAppStore.getState().session === null) conversation.holdDraft()
      else conversation.holdReturned()
      stop()
    }
  }, [conversation])

  useEffect(() => onAnswerDropped(conversation.takeBack), [conversation])

  const connection = useAppStore(state => state.connection)
  useEffect(() => conversation.setConnection(connection), [conversation, connection])

  // What was said today is yesterday's on the next morning.
  usePassingTime(conversation.lookAtClock)

  const { resolved, enabled } = useFilesAccess()
  useEffect(() => conversation.setFilesAccess({ resolved, enabled }), [conversation, resolved, enabled])

  // A new chat that was asked for before the page was there comes before the chat of its address.
  useNewVynAiChatRequests(() => conversation.startNewChat())
  useEffect(() => conversation.followRoute(chatId), [conversation, chatId])
  useVynAiChatRequests(id => void conversation.openChat(id))

  // Opening a chat empties the composer. What other pages hand over comes after that, also in development, which mounts
  // everything twice.
  useVynAiReferenceRequests(references => queueMicrotask(() => conversation.handReferences(references)))
}
