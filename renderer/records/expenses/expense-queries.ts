// What the screens of expense claims read and write. A change of expenses makes all of it stale.

import { queryOptions, useQuery } from '@tanstack/react-query'
import type { ExpenseClaimPayload } from '../../../shared/requests/expenses.ts'
import { useNumberedRecords, useReadSinceOpened } from '../../record-frame/index.ts'
import { expenseFilterParams, readBusiness, type WorkspaceFilters, writeBusiness } from '../../shell/index.ts'

export const useExpenses = (filters: WorkspaceFilters, search: string) =>
  useNumberedRecords({ domain: 'expenses', ...expenseFilterParams(filters), search })

/** Of one company. An answer about another one counts as none. */
export const expenseOptionsQuery = (company: string) =>
  queryOptions({
    queryKey: ['expense-claim-options', company],
    queryFn: () => readBusiness('expense_claim_options', { company }),
    enabled: company !== '',
    select: options => (options?.company === company ? options : null),
  })

/** Past the cache. */
export const readExpenseDraft = (id: string) => readBusiness('expense_claim_form', { name: id })

/** `since`: the draft was read since the page opened. What the cache kept may be from before the last change. */
export const useExpenseDraft = (id: string | undefined) => {
  const query = useQuery({
    queryKey: ['expense-claim-form', id],
    queryFn: () => readExpenseDraft(id ?? ''),
    enabled: id !== undefined,
    refetchOnMount: 'always',
  })
  return { query, ...useReadSinceOpened(query) }
}

/** It stays a draft: claims are submitted in the workspace. */
export const createExpense = (payload: ExpenseClaimPayload, formKey: string) =>
  writeBusiness('create_expense_claim', { payload, submit: 0 }, formKey)

export const changeExpense = (name: string, payload: ExpenseClaimPayload) =>
  writeBusiness('update_expense_claim', { name, payload, submit: 0 })
