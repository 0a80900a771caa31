import { createContext, useContext } from 'react'
import type { RowsMenuHandle } from '../../kit/index.ts'
import type { ChatDrags } from './chat-drags.ts'

/** What the rail's rows share. */
export interface RailParts {
  menu: RowsMenuHandle<number>
  drags: ChatDrags
  /** The chat whose title is being written. */
  renaming: number | null
  setRenaming: (chatId: number | null) => void
  /** The beginning of the day. */
  today: number
}

export const RailContext = createContext<RailParts | null>(null)

export const useRail = (): RailParts => {
  const rail = useContext(RailContext)
  if (!rail) throw new Error('There is no chat rail around this row.')
  return rail
}
