import { amount, anything, each, granted, having, id, listOf, maybe, words } from './answers.ts'
import { name, saved, submit } from './common.ts'
import { isoDate, jsonLength, linesOrEmpty, list, type Of, optional, positive, record, where } from './shapes.ts'

/** Holds for each expense and for all of a claim together. */
export const maximumExpenseAmount = 999_999_999_999_999

export const expenseFields = {
  expenseDate: isoDate,
  expenseType: name,
  description: optional(linesOrEmpty(1000)),
  amount: positive(maximumExpenseAmount),
}

export const claimFields = {
  company: name,
  employee: name,
  postingDate: isoDate,
  project: optional(name),
  costCenter: optional(name),
  remark: optional(linesOrEmpty(2000)),
  expenses: list(record(expenseFields), 1, 100),
}

const payload = where(
  where(
    record(claimFields),
    `at most ${maximumExpenseAmount} in all`,
    ({ expenses }) => expenses.reduce((total, expense) => total + expense.amount, 0) <= maximumExpenseAmount,
  ),
  'at most 128 KiB',
  claim => jsonLength(claim) <= 131_072,
)
export type ExpenseClaimPayload = Of<typeof payload>

// --- Answers ---

/** What one company offers. */
const options = having({
  company: words,
  canCreate: granted,
  currency: words,
  /** The employee to begin with. */
  defaultEmployee: maybe(words),
  employees: each(having({ name: id, employee_name: words, department: maybe(words), company: words })),
  expenseTypes: each(words),
  projects: each(having({ name: id, project_name: words })),
  costCenters: each(words),
})
export type ExpenseClaimOptions = Of<typeof options>

const form = having({
  company: words,
  employee: words,
  postingDate: words,
  project: maybe(words),
  costCenter: maybe(words),
  remark: maybe(words),
  expenses: listOf(having({ key: maybe(words), expenseDate: words, expenseType: words, description: words, amount })),
  actions: maybe(having({ canEdit: granted, canDelete: granted })),
})
export type ExpenseClaimForm = Of<typeof form>

export const expenseRequests = {
  create_expense_claim: { asks: record({ payload, submit }), gives: saved },
  delete_expense_claim: { asks: record({ name }), gives: anything },
  expense_claim_form: { asks: record({ name }), gives: form },
  expense_claim_options: { asks: record({ company: name }), gives: options },
  update_expense_claim: { asks: record({ name, payload, submit }), gives: saved },
}
