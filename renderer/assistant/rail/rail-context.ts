import { createContext, type DragEvent, useContext } from 'react'

/** What can be done with the rail's rows. It stays the same for as long as the rail is there. */
export interface RowActions {
  stopRenaming: () => void
  toggleMenu: (chatId: number, button: HTMLElement) => void
  drag: (chatId: number) => { draggable: true; onDragStart: (event: DragEvent) => void; onDragEnd: () => void }
}

interface RailRows {
  /** The beginning of the day. */
  today: number
  /** The chat whose title is being written. */
  renaming: number | null
  /** The chat whose menu is open. */
  menuOf: number | null
  actions: RowActions
}

export const RailContext = createContext<RailRows | null>(null)

export const useRailRows = (): RailRows => {
  const rows = useContext(RailContext)
  if (!rows) throw new Error('There is no chat rail around these rows.')
  return rows
}
