import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { messageOf, useIsShown } from '../kit/index.ts'

/** Deletions name what they delete. */
export type ActionName = 'expense' | 'contact' | 'product' | 'invoice' | 'print' | 'pdf'

/** Runs one action of a panel at a time, and keeps what went wrong until that action runs again. */
export const useOneAtATime = () => {
  const [running, setRunning] = useState<ActionName | null>(null)
  const [failures, setFailures] = useState<Partial<Record<ActionName, string>>>({})
  /** A PDF is prepared, or an e-mail saved: that counts as an action too. */
  const [documentBusy, setDocumentBusy] = useState(false)
  // Known within the click itself, before anything is drawn anew.
  const lock = useRef({ action: false, document: false })
  const isShown = useIsShown()

  const isLocked = () => lock.current.action || lock.current.document
  return {
    running,
    failures,
    /** Nothing else may begin, and the panel may not be left. */
    locked: running !== null || documentBusy,
    isLocked,
    isShown,
    reportDocument: (busy: boolean) => {
      lock.current.document = busy
      setDocumentBusy(busy)
    },
    run: async (name: ActionName, work: () => Promise<void>): Promise<void> => {
      if (isLocked()) return
      lock.current.action = true
      // Drawn before anything is sent: the panel then reads no record that is being deleted.
      flushSync(() => {
        setRunning(name)
        setFailures(({ [name]: _, ...others }) => others)
      })
      try {
        await work()
      } catch (error) {
        setFailures(others => ({ ...others, [name]: messageOf(error, 'Orvanta could not complete this action.') }))
      } finally {
        lock.current.action = false
        setRunning(null)
      }
    },
  }
}
