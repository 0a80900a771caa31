import { useRef } from 'react'
import { failureKind, messageOf, useOneRun } from '../kit/index.ts'
import { useAppStore } from './app-store.ts'
import { UnconfirmedChange } from './business-request.ts'
import { navigate, pathname } from './hash-router.tsx'
import { isSameAccount } from './same-account.ts'

/** Read by whoever has signed in again: how to go on is no question then. */
const SESSION_ENDED = 'Your Orvanta session had ended.'

/**
 * Saves the record of a page, once at a time. Whoever has pressed "Save" has saved: the work goes on when the page is
 * left, and what goes wrong then is told by the frame. `record` names what is saved, as a sentence begins.
 */
export const useSaving = (record: string, fallback: string) => {
  const { run, isShown, ...state } = useOneRun(fallback)
  /** This try or an earlier one got no answer. What fails before it is sent leaves that open. */
  const isUnconfirmed = useRef(false)

  /**
   * `write` gives the path of what it has saved. After every wait it asks `mayGoOn`, which fails once somebody else is
   * signed in: nothing is written in another's name.
   */
  const save = (write: (mayGoOn: () => void) => Promise<string>): void => {
    const { session: author } = useAppStore.getState()
    const page = pathname()
    // A page that was left stays until the next one can be drawn.
    const isOpen = () => isShown() && pathname() === page
    const mayGoOn = () => {
      const { session } = useAppStore.getState()
      if (author && !(session && isSameAccount(author, session))) throw new Error(SESSION_ENDED)
    }
    void run(async () => {
      let hasEnded = false
      const stopWatching = useAppStore.subscribe(({ session }) => {
        hasEnded ||= session === null
      })
      try {
        const path = await write(mayGoOn)
        if (isOpen()) navigate(path)
      } catch (failure) {
        if (failure instanceof UnconfirmedChange) isUnconfirmed.current = true
        if (author && !isOpen()) {
          const kind = failureKind(failure)
          const isDoubtful = isUnconfirmed.current && kind === 'unavailable'
          const outcome = isDoubtful ? 'may not have been saved' : 'was not saved'
          const isCutOff = hasEnded && (kind === 'refused' || kind === 'unavailable')
          const reason = isCutOff ? SESSION_ENDED : messageOf(failure, fallback)
          const message = `${record} ${outcome}. ${reason}`
          useAppStore.getState().tellFailedSave({ author, message })
        }
        throw failure
      } finally {
        stopWatching()
      }
    })
  }
  return { ...state, save }
}
