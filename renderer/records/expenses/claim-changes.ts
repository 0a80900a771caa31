// How the changes of a stored claim are saved. Its server keeps no versions, the last save stays: so whether somebody
// else has changed it meanwhile is looked up before.

import { useRef } from 'react'
import { holds, NO_ROUNDING } from '../../../shared/same-values.ts'
import { useNewerNotice } from '../../record-frame/index.ts'
import { confirmed } from '../../shell/index.ts'
import { claimOfForm, type ExpenseClaimForm, type ExpenseDraft, sentClaim } from './expense-form.ts'
import { changeExpense, readExpenseDraft } from './expense-queries.ts'

export const CLOSED = 'This claim can’t be changed.'

export const mayChange = (stored: ExpenseClaimForm | undefined): boolean => stored?.actions?.canEdit === true

/** With what the claim doesn't have: of what it is sent without, the server may fill in a part. */
const valuesOf = (stored: ExpenseClaimForm) => {
  const draft = claimOfForm(stored)
  return { ...sentClaim(draft), project: draft.project, costCenter: draft.costCenter }
}

const isOpen = (known: unknown): boolean => known === undefined

export const useClaimChanges = (id: string) => {
  /** Versions that are no news: the user was told of them, or has sent them and perhaps got no answer. */
  const known = useRef<object[]>([])
  const { newer, tell, isUnread } = useNewerNotice<ExpenseClaimForm>()

  /** `shown` is what the form began with. */
  const saveChanges = async (draft: ExpenseDraft, shown: ExpenseClaimForm, mayGoOn: () => void): Promise<string> => {
    tell(undefined)
    const stored = await confirmed(readExpenseDraft(id))
    mayGoOn()
    if (!mayChange(stored)) throw new Error(CLOSED)
    const values = valuesOf(stored)
    if (![valuesOf(shown), ...known.current].some(one => holds(values, one, isOpen, NO_ROUNDING))) {
      known.current.push(values)
      tell(stored)
      throw new Error('Somebody else has changed this claim.')
    }
    const payload = sentClaim(draft)
    known.current.push(payload)
    return (await changeExpense(id, payload)).id
  }
  return { saveChanges, newer, isUnread, forgetNewer: () => tell(undefined) }
}
