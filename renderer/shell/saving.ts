import { useRef, useState } from 'react'
import { bookDayLabel, failureKind, messageOf, useOneRun } from '../kit/index.ts'
import { useAppStore } from './app-store.ts'
import { UnconfirmedChange } from './business-request.ts'
import { navigate, pathname } from './hash-router.tsx'
import { isSameAccount } from './same-account.ts'

/** Read by whoever has signed in again: how to go on is no question then. */
const SESSION_ENDED = 'Your Orvanta session had ended.'
/** Read by whoever has left the form, which alone could save the same draft again. */
const IN_THE_LIST = 'Before you enter it again, see in the list whether the draft is there.'

const newKey = () => crypto.randomUUID()

/**
 * Saves the record of a page, once at a time. Whoever has pressed "Save" has saved: the work goes on when the page is
 * left, and what goes wrong then is told by the frame. `record` names what is saved, as a sentence begins. Its
 * list shows a new `draft` under its company and day.
 */
export const useSaving = (record: string, fallback: string, draft?: { company: string; postingDate: string }) => {
  const { run, isShown, ...state } = useOneRun(fallback)
  /** This try or an earlier one that got no answer, and what it saved. What fails before it is sent leaves that open. */
  const unconfirmed = useRef<{ change: UnconfirmedChange; saved: string }>(undefined)
  /** A form makes one draft, however often it is saved. */
  const [formKey, setFormKey] = useState(newKey)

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
        if (failure instanceof UnconfirmedChange) {
          const place = failure.isNewDraft && draft ? ` (${draft.company}, ${bookDayLabel(draft.postingDate)})` : ''
          unconfirmed.current = { change: failure, saved: `${record}${place}` }
        }
        const kind = failureKind(failure)
        const isCutOff = hasEnded && (kind === 'refused' || kind === 'unavailable')
        const doubt = isCutOff || kind === 'unavailable' ? unconfirmed.current : undefined
        const newDraft = doubt?.change.isNewDraft ? doubt.change : undefined
        if (author && !isOpen()) {
          const outcome = doubt ? 'may not have been saved' : 'was not saved'
          const reason = newDraft ? IN_THE_LIST : isCutOff ? SESSION_ENDED : messageOf(failure, fallback)
          const message = `${doubt?.saved ?? record} ${outcome}. ${reason}`
          useAppStore.getState().tellFailedSave({ author, message })
        }
        throw newDraft ?? failure
      } finally {
        stopWatching()
      }
    })
  }
  /** The form is empty again: what it makes from now on is another one. */
  const beginAnew = (): void => {
    state.forget()
    unconfirmed.current = undefined
    setFormKey(newKey)
  }
  return { ...state, save, formKey, beginAnew }
}
