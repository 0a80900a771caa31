/*
 * Two effects work together through the store. The first fills `shifts` each time the session
 * object changes, and the second clears `filters.shift` when the list is known not to have it.
 * `loaded` links them, so that a choice is not dropped for a list that is merely late.
 */
import { useEffect, useState } from 'react'
import type { RendererSession } from '../../shared/session.ts'
import type { VynShift } from '../../shared/shifts.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { useAppStore } from './app-store.ts'
import { seesNoLess } from './same-account.ts'
import { sessionHasVynShifts } from './vyn-shift-labels.ts'

/**
 * Loads the shifts of the current session, and drops a chosen shift that is not among them. A renewed session keeps those
 * of the one before until it has its own.
 */
export const useVynShifts = (): { shifts: VynShift[]; loaded: boolean } => {
  const session = useAppStore(state => state.session)
  const shifts = useAppStore(state => state.shifts)
  const chosen = useAppStore(state => state.filters.shift)
  // The object around the session tells "finished for nobody", where it is null, from "nothing
  // finished yet", where this is undefined.
  const [loadedFor, setLoadedFor] = useState<{ session: RendererSession | null }>()
  const loaded = loadedFor !== undefined && seesNoLess(loadedFor.session, session)

  useEffect(() => {
    const { setShifts } = useAppStore.getState()
    const read = sessionHasVynShifts(session) ? desktopBridge().vyn.shifts : undefined
    if (!read) {
      // An empty list is left alone: a new empty array would draw every reader of `shifts` again.
      if (useAppStore.getState().shifts.length > 0) setShifts([])
      setLoadedFor({ session })
      return
    }
    let current = true
    const finish = (answer: unknown) => {
      // An answer for an earlier session must not overwrite the list of the current one.
      if (!current) return
      setShifts(Array.isArray(answer) ? answer : [])
      setLoadedFor({ session })
    }
    // A failed read ends the wait too and keeps the shifts already in the store. If there are
    // none, the chosen shift is dropped.
    read().then(finish, () => finish(useAppStore.getState().shifts))
    return () => {
      current = false
    }
  }, [session])

  useEffect(() => {
    if (chosen === undefined) return
    // Without shifts in this backend the choice goes at once; otherwise only after loading.
    const gone = !sessionHasVynShifts(session) || (loaded && !shifts.some(({ id }) => id === chosen))
    if (gone) useAppStore.getState().setFilters({ shift: undefined })
  }, [chosen, session, shifts, loaded])

  return { shifts, loaded }
}
