// How what lies outside the assistant's page has it show a chat. The path alone isn't enough: a project may stand in
// the chat's place while the path already names the chat.

import { useEffect, useEffectEvent } from 'react'
import { chatPath } from './assistant-account.ts'
import { navigate } from './hash-router.tsx'

const listeners = new Set<(chatId: number) => void>()

export const showVynAiChat = (chatId: number): void => {
  navigate(chatPath(chatId))
  for (const listener of [...listeners]) listener(chatId)
}

/** For the page while it is there; one that is still to be opened follows its path. */
export const useVynAiChatRequests = (handler: (chatId: number) => void): void => {
  const answer = useEffectEvent(handler)
  useEffect(() => {
    const listener = (chatId: number) => answer(chatId)
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }, [])
}
