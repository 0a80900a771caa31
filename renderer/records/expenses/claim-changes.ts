// How the changes of a stored claim are saved. Its server keeps no versions, the last save stays: so whether somebody
// else has changed it meanwhile is looked up before.

import { useRef } from 'react'
import { isMadeOf, isSame, useNewerNotice } from '../../record-frame/index.ts'
import { confirmed } from '../../shell/index.ts'
import { claimOfForm, type ExpenseClaimForm, type ExpenseDraft, sentClaim } from './expense-form.ts'
import { changeExpense, readExpenseDraft } from './expense-queries.ts'

export const CLOSED = 'This claim can’t be changed.'

export const mayChange = (stored: ExpenseClaimForm | undefined): boolean => stored?.actions?.canEdit === true

/** With what the claim doesn't have. */
const valuesOf = (stored: ExpenseClaimForm) => {
  const draft = claimOfForm(stored)
  return { ...sentClaim(draft), project: draft.project, costCenter: draft.costCenter }
}

export const useClaimChanges = (id: string) => {
  /** Versions that the user was told of. */
  const told = useRef<object[]>([])
  /** What was sent, and perhaps stored though no answer came. */
  const sent = useRef<object[]>([])
  const { newer, tell, isUnread } = useNewerNotice<ExpenseClaimForm>()

  /** `shown` is what the form began with. */
  const saveChanges = async (draft: ExpenseDraft, shown: ExpenseClaimForm, mayGoOn: () => void): Promise<string> => {
    tell(undefined)
    const stored = await confirmed(readExpenseDraft(id))
    mayGoOn()
    if (!mayChange(stored)) throw new Error(CLOSED)
    const values = valuesOf(stored)
    const isKnown =
      [valuesOf(shown), ...told.current].some(one => isSame(values, one)) ||
      sent.current.some(one => isMadeOf(values, one))
    if (!isKnown) {
      told.current.push(values)
      tell(stored)
      throw new Error('Somebody else has changed this claim.')
    }
    const payload = sentClaim(draft)
    // The site has a cost center for who chooses none, but no project.
    sent.current.push({ ...payload, project: draft.project })
    return (await changeExpense(id, payload)).id
  }
  return { saveChanges, newer, isUnread, forgetNewer: () => tell(undefined) }
}
