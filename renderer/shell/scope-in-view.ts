import { useState } from 'react'
import { useAppStore } from './app-store.ts'
import type { WorkspaceFilters } from './filters.ts'

/** Calls `follow`, in the midst of drawing, once another company or location has been chosen for every page. */
export const useScopeInView = (follow: (filters: WorkspaceFilters) => void): void => {
  const filters = useAppStore(state => state.filters)
  const [held, setHeld] = useState(filters)
  if (filters === held) return
  setHeld(filters)
  if (filters.company !== held.company || filters.warehouse !== held.warehouse) follow(filters)
}
