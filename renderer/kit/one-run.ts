import { useCallback, useRef, useState } from 'react'
import { messageOf } from './failure-message.ts'
import { useIsShown } from './is-shown.ts'

/**
 * One run of a screen's work at a time, known within the click itself, before anything is drawn anew. What went wrong
 * stays until the next run, or until it is forgotten. `onBusyChange` hears of the end even when the screen is gone.
 */
export const useOneRun = (fallback: string, onBusyChange?: (busy: boolean) => void) => {
  const started = useRef(false)
  const isShown = useIsShown()
  const [running, setRunning] = useState(false)
  const [failure, setFailure] = useState('')

  const run = useCallback(
    async (work: () => Promise<void>): Promise<void> => {
      if (started.current) return
      started.current = true
      onBusyChange?.(true)
      setRunning(true)
      setFailure('')
      try {
        await work()
      } catch (reason) {
        setFailure(messageOf(reason, fallback))
      } finally {
        started.current = false
        onBusyChange?.(false)
        setRunning(false)
      }
    },
    [fallback, onBusyChange],
  )
  return { running, failure, forget: () => setFailure(''), run, isShown }
}
