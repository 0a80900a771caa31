// The page makes one library with `useOwnLibrary` and gives it to its parts through the context, as it does with its
// conversation.

import { createContext, useContext, useEffect, useState, useSyncExternalStore } from 'react'
import { desktopBridge } from '../../desktop-bridge.ts'
import type { Conversation } from '../engine/index.ts'
import { createLibrary, type Library } from './library.ts'
import type { LibraryState } from './library-store.ts'

export const LibraryContext = createContext<Library | null>(null)

export const useVynAiLibrary = (): Library => {
  const library = useContext(LibraryContext)
  if (!library) throw new Error('There is no library around this part of the page.')
  return library
}

/** Select plain values or what the state itself holds. */
export const useLibraryState = <T>(select: (state: LibraryState) => T): T => {
  const { subscribe, get } = useVynAiLibrary()
  return useSyncExternalStore(subscribe, () => select(get()))
}

export const useOwnLibrary = (conversation: Conversation): Library => {
  const [library] = useState(() => createLibrary(desktopBridge().vynAi, conversation))
  useEffect(() => library.start(), [library])
  return library
}
