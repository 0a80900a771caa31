// How the command palette asks the assistant's page for a new chat, also when that page is still to be opened.

import { useEffect, useEffectEvent } from 'react'

const listeners = new Set<() => void>()
let pendingNewVynAiChat = false

export const requestNewVynAiChat = (): void => {
  pendingNewVynAiChat = listeners.size === 0
  for (const listener of [...listeners]) listener()
}

export const useNewVynAiChatRequests = (handler: () => void): void => {
  const answer = useEffectEvent(handler)
  useEffect(() => {
    const listener = () => answer()
    listeners.add(listener)
    if (pendingNewVynAiChat) {
      pendingNewVynAiChat = false
      listener()
    }
    return () => void listeners.delete(listener)
  }, [])
}
