import type { Dialogs } from '../../../platform/index.ts'
import type { Clock, LiveWindow } from '../../core/index.ts'

/** A page that was taken over could ask until the person gives in. */
const REFUSED_FOR_MS = 60_000

/** Asks the person for one right at a time, and rejects unless it is given. A no holds for a minute. */
export const createRightsQuestion = (
  dialogs: Pick<Dialogs, 'confirm'>,
  getWindow: LiveWindow,
  clock: Pick<Clock, 'now'>,
) => {
  let isOpen = false
  let refusedAt = Number.NEGATIVE_INFINITY
  return async (text: string): Promise<void> => {
    if (isOpen) throw new Error('Answer the question about computer control first.')
    if (Math.abs(clock.now() - refusedAt) < REFUSED_FOR_MS)
      throw new Error('You did not allow this. Try again in a minute.')
    isOpen = true
    try {
      const question = { title: 'Vyn AI on this computer', text, yes: 'Allow', no: "Don't allow" }
      if (await dialogs.confirm(question, getWindow() ?? undefined)) return
      refusedAt = clock.now()
      throw new Error('You did not allow this.')
    } finally {
      isOpen = false
    }
  }
}
