import { useSyncExternalStore } from 'react'

/** Up to this width the sidebar is always a rail. */
const query = () => window.matchMedia?.('(max-width: 1250px)')

const watch = (tell: () => void) => {
  const narrow = query()
  narrow?.addEventListener('change', tell)
  return () => narrow?.removeEventListener('change', tell)
}

export const useNarrowWindow = (): boolean => useSyncExternalStore(watch, () => query()?.matches ?? false)
