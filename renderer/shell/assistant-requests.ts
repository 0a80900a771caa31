// What other pages ask of the assistant's page. It waits in the store until that page is there.

import { useEffect, useEffectEvent } from 'react'
import type { VynAiReference } from '../../shared/assistant/references.ts'
import { type AppStoreState, useAppStore } from './app-store.ts'
import { filesAccount } from './same-account.ts'

const MOST_WAITING = 20

/** Looks at the store at once and after each change, for as long as the page is there. */
const useWaiting = (look: (state: AppStoreState) => void): void => {
  const lookNow = useEffectEvent(look)
  useEffect(() => {
    const take = () => lookNow(useAppStore.getState())
    take()
    return useAppStore.subscribe(take)
  }, [])
}

export const requestNewVynAiChat = (): void => useAppStore.setState({ pendingNewVynAiChat: true })

export const useNewVynAiChatRequests = (handler: () => void): void =>
  useWaiting(({ pendingNewVynAiChat }) => {
    if (!pendingNewVynAiChat) return
    useAppStore.setState({ pendingNewVynAiChat: false })
    handler()
  })

/** Hands over files and folders. Nobody but the account that chose them gets them. */
export const requestVynAiReferences = (references: readonly VynAiReference[]): void => {
  const { session, pendingReferences: held } = useAppStore.getState()
  const account = filesAccount(session)
  if (references.length === 0 || account === '') return
  const all = [...(held?.account === account ? held.references : []), ...references]
  useAppStore.setState({ pendingReferences: { account, references: all.slice(-MOST_WAITING) } })
}

export const useVynAiReferenceRequests = (handler: (references: readonly VynAiReference[]) => void): void =>
  useWaiting(({ session, pendingReferences }) => {
    if (!pendingReferences) return
    useAppStore.setState({ pendingReferences: null })
    if (pendingReferences.account === filesAccount(session)) handler(pendingReferences.references)
  })
