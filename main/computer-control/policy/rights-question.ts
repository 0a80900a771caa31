import type { Dialogs } from '../../../platform/index.ts'
import type { LiveWindow } from '../../core/index.ts'

/** Asks the person for one right at a time, and rejects unless it is given. */
export const createRightsQuestion = (dialogs: Pick<Dialogs, 'confirm'>, getWindow: LiveWindow) => {
  let isOpen = false
  return async (text: string): Promise<void> => {
    if (isOpen) throw new Error('Answer the question about computer control first.')
    isOpen = true
    try {
      const question = { title: 'Vyn AI on this computer', text, yes: 'Allow', no: "Don't allow" }
      if (!(await dialogs.confirm(question, getWindow() ?? undefined))) throw new Error('You did not allow this.')
    } finally {
      isOpen = false
    }
  }
}
