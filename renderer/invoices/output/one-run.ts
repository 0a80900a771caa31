import { useRef, useState } from 'react'
import { messageOf } from '../../kit/index.ts'

/**
 * One run of a panel's work at a time, known from the click on. `onBusyChange` hears of its end even when the panel is
 * gone by then. What went wrong stays until the next run, or until it is forgotten.
 */
export const useOneRun = (onBusyChange: (busy: boolean) => void, fallback: string) => {
  const started = useRef(false)
  const [running, setRunning] = useState(false)
  const [failure, setFailure] = useState('')

  const run = async (work: () => Promise<void>): Promise<void> => {
    if (started.current) return
    started.current = true
    onBusyChange(true)
    setRunning(true)
    setFailure('')
    try {
      await work()
    } catch (reason) {
      setFailure(messageOf(reason, fallback))
    } finally {
      started.current = false
      onBusyChange(false)
      setRunning(false)
    }
  }
  return { running, failure, forget: () => setFailure(''), run }
}
