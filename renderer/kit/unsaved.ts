import { useEffect, useEffectEvent } from 'react'

const askers = new Set<() => boolean>()

/** Tells of something on screen that the user has written and that is lost with the page. Asked only when it matters. */
export const useUnsaved = (isThere: () => boolean): void => {
  const ask = useEffectEvent(isThere)
  useEffect(() => {
    const asker = () => ask()
    askers.add(asker)
    return () => void askers.delete(asker)
  }, [])
}

export const isAnythingUnsaved = (): boolean => [...askers].some(isThere => isThere())
