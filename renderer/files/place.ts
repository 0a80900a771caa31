import { useState } from 'react'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'

type Question = { ask: 'new folder' } | { ask: 'rename' | 'delete'; item: WorkspaceFileItem }

interface Held {
  account: string
  folder: string
  /** Vyn POS folders without a document, which only this page knows. */
  placeholderFolders: readonly WorkspaceFileItem[]
  /** The dialog that is open. */
  question: Question | null
}

export interface Place extends Held {
  go: (folder: string) => void
  ask: (question: Question | null) => void
  changePlaceholders: (change: (folders: readonly WorkspaceFileItem[]) => readonly WorkspaceFileItem[]) => void
}

/** Where the user is in the files. Another account begins at its own root; a renewal changes nothing. */
export const usePlace = (account: string, root: string): Place => {
  const start: Held = { account, folder: root, placeholderFolders: [], question: null }
  const [held, setHeld] = useState(start)
  const change = (patch: (place: Held) => Partial<Held>) =>
    setHeld(current => {
      const place = current.account === account ? current : start
      return { ...place, ...patch(place) }
    })
  return {
    ...(held.account === account ? held : start),
    go: folder => change(() => ({ folder })),
    ask: question => change(() => ({ question })),
    changePlaceholders: alter => change(place => ({ placeholderFolders: alter(place.placeholderFolders) })),
  }
}

export const without = (folders: readonly WorkspaceFileItem[], name: string): readonly WorkspaceFileItem[] =>
  folders.filter(folder => folder.name !== name)
