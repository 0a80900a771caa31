import { useEffect, useState } from 'react'
import { PRESSABLE_AFTER_MS } from '../../shared/reading-time.ts'

/**
 * Whether the question has been in view for long enough to be read. Whatever is pressed before begins that time anew,
 * and so does a window that comes to the front.
 */
export const useHasStood = (): boolean => {
  const [hasStood, setHasStood] = useState(false)
  useEffect(() => {
    const startAnew = () => setHasStood(false)
    window.addEventListener('focus', startAnew)
    return () => window.removeEventListener('focus', startAnew)
  }, [])
  useEffect(() => {
    if (hasStood) return
    let timer = 0
    const wait = () => {
      window.clearTimeout(timer)
      timer = window.setTimeout(() => setHasStood(true), PRESSABLE_AFTER_MS)
    }
    wait()
    const presses = ['focus', 'pointerdown', 'click', 'keydown'] as const
    for (const press of presses) window.addEventListener(press, wait, true)
    return () => {
      window.clearTimeout(timer)
      for (const press of presses) window.removeEventListener(press, wait, true)
    }
  }, [hasStood])
  return hasStood
}
