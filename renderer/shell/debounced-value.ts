import { useEffect, useState } from 'react'

/** Follows a value once it has rested, so that typing doesn't send a request for each key. */
export const useDebouncedValue = <T>(value: T, delayMs = 350): T => {
  const [settled, setSettled] = useState(() => value)
  useEffect(() => {
    if (Object.is(value, settled)) return
    const timer = window.setTimeout(() => setSettled(() => value), delayMs)
    return () => window.clearTimeout(timer)
  }, [value, settled, delayMs])
  return settled
}

/** Whether this has lasted. What is over in a moment, as after a renewal of the session, needn't be told. */
export const useLasting = (holds: boolean, delayMs: number): boolean => useDebouncedValue(holds, delayMs) && holds
