// What the dialog of memories knows and does for one account. Once another one has come, nothing that was asked for the
// earlier one changes anything.

import { createStore } from 'zustand/vanilla'
import type { OrvantaBridge } from '../../../bridge/index.ts'
import type { VynAiMemoryPage, VynAiMemorySwitches } from '../../../shared/assistant/index.ts'

export type MemoryService = OrvantaBridge['vynAi']['memory']

const PAGE_SIZE = 20
/** Each key begins the wait anew. */
const TYPING_PAUSE = 250

export interface MemoriesState {
  search: string
  /** Null for the first page. */
  cursor: string | null
  /** The last one that was read; it stays until the next is there. */
  page: VynAiMemoryPage | null
  loading: boolean
  preferences: VynAiMemorySwitches | null
  /** A change is on its way. */
  busy: boolean
  /** What the user is to confirm: the id of one memory, or all of them. */
  deletion: string | null
  error: string
  announcement: string
}

export const ALL = 'all'

const LIST_UNREAD = 'Memories could not be loaded. Try searching again.'
const PREFERENCES_UNREAD = 'Memory preferences could not be loaded. Try opening memories again.'

/** Whether `readAgain` may help. */
export const isUnread = (error: string): boolean => error === LIST_UNREAD || error === PREFERENCES_UNREAD

const begin: MemoriesState = {
  search: '',
  cursor: null,
  page: null,
  loading: true,
  preferences: null,
  busy: false,
  deletion: null,
  error: '',
  announcement: '',
}

export const createMemories = (service: MemoryService) => {
  const { getState: get, setState, subscribe } = createStore<MemoriesState>(() => begin)
  let isShown = false
  /** Only the newest reading is shown. */
  let reading = 0
  let pause: ReturnType<typeof setTimeout> | undefined

  const set = (patch: Partial<MemoriesState>): void => {
    if (isShown) setState(patch)
  }
  const voidReading = (): number => {
    clearTimeout(pause)
    return ++reading
  }

  const load = (): void => {
    const mine = voidReading()
    const { search, cursor } = get()
    set({ loading: true })
    const read = async () => {
      const found = await service.list({ query: search, ...(cursor && { cursor }), limit: PAGE_SIZE }).then(
        page => ({ page }),
        () => ({ error: LIST_UNREAD }),
      )
      if (mine === reading) set({ ...found, loading: false })
    }
    if (search === '') void read()
    else pause = setTimeout(() => void read(), TYPING_PAUSE)
  }

  const loadPreferences = async (): Promise<void> => {
    try {
      set({ preferences: (await service.preferences()).preferences })
    } catch {
      set({ error: PREFERENCES_UNREAD })
    }
  }

  return {
    get,
    subscribe,
    start: () => {
      isShown = true
      void loadPreferences()
      load()
      return () => {
        isShown = false
        voidReading()
      }
    },

    readAgain: (): void => {
      set({ error: '' })
      if (!get().preferences) void loadPreferences()
      load()
    },
    search: (search: string): void => {
      set({ search, cursor: null, error: '', deletion: null })
      load()
    },
    /** Null for the first page. */
    showPage: (cursor: string | null): void => {
      set({ cursor, error: '' })
      load()
    },

    savePreference: async (change: Partial<VynAiMemorySwitches>): Promise<void> => {
      if (get().busy) return
      set({ busy: true, error: '', announcement: '' })
      const saved = await service.savePreferences(change).then(
        ({ preferences }) => ({ preferences, announcement: 'Memory preferences updated.' }),
        () => ({ error: 'The preference could not be saved. Please try again.' }),
      )
      set({ ...saved, busy: false })
    },

    /** Null when the user has thought better of it. */
    askToDelete: (deletion: string | null) => set({ deletion }),
    remove: async (): Promise<void> => {
      const { deletion, busy } = get()
      if (deletion === null || busy) return
      // A page from before would bring back what is being deleted.
      voidReading()
      set({ busy: true, loading: false, error: '', announcement: '' })
      try {
        await (deletion === ALL ? service.deleteAll({ confirm: true }) : service.delete({ id: deletion }))
      } catch {
        set({ busy: false, error: 'Deletion could not be confirmed. Please try again.' })
        return
      }
      const { page } = get()
      set({
        busy: false,
        deletion: null,
        page:
          deletion === ALL
            ? { memories: [], next_cursor: null }
            : page && { ...page, memories: page.memories.filter(({ id }) => id !== deletion) },
        announcement: deletion === ALL ? 'All stored memories deleted.' : 'Memory deleted.',
      })
    },
  }
}

export type Memories = ReturnType<typeof createMemories>
