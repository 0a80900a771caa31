// How other pages hand files and folders to the assistant's page, also when that page is still to be opened.

import { useEffect, useEffectEvent } from 'react'
import type { VynAiReference } from '../../shared/assistant/references.ts'
import type { RendererSession } from '../../shared/session.ts'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { useAppStore } from './app-store.ts'
import { filesAccount } from './same-account.ts'

const MOST_WAITING = 20

type Listener = (references: VynAiReference[]) => void

const listeners = new Set<Listener>()
let waiting: { account: string; references: VynAiReference[] } | null = null

const currentAccount = () => filesAccount(useAppStore.getState().session)

export const referenceSourceFor = (session: RendererSession | null): VynAiReference['source'] =>
  session?.backend === 'vyn' ? 'vyn_pos' : 'enterprise'

export const referenceFor = (
  { name, fileName, folder, isFolder }: WorkspaceFileItem,
  source: VynAiReference['source'],
): VynAiReference =>
  isFolder
    ? { kind: 'folder', source, id: name, path: name, name: fileName }
    : { kind: 'file', source, id: name, path: folder === '' ? fileName : `${folder}/${fileName}`, name: fileName }

export const requestVynAiReferences = (references: VynAiReference[]): void => {
  const account = currentAccount()
  if (references.length === 0 || account === '') return
  if (listeners.size === 0) {
    const earlier = waiting?.account === account ? waiting.references : []
    waiting = { account, references: [...earlier, ...references].slice(-MOST_WAITING) }
  }
  for (const listener of [...listeners]) listener(references)
}

export const useVynAiReferenceRequests = (handler: Listener): void => {
  const answer = useEffectEvent(handler)
  useEffect(() => {
    const listener: Listener = references => answer(references)
    listeners.add(listener)
    const pending = waiting
    waiting = null
    if (pending?.account === currentAccount()) listener(pending.references)
    return () => void listeners.delete(listener)
  }, [])
}
