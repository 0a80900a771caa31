/*
 * Saves and deletes expense claims as long as they are drafts. Saving validates the dates, lines
 * and amounts, adds up the total, and hands a complete new claim to the book together with the
 * stored one it replaces, if any. Deletion accepts drafts only.
 */
import type { Account } from '../../contract.ts'
import type { Book } from '../book.ts'
import { isDay } from '../days.ts'
import type { Expense, ExpenseLine } from '../records.ts'
import { invalid, newRecord, timeOfDay } from './common.ts'

export interface ExpenseInput {
  companyId: number
  staffId: number
  date: string
  projectId: number | null
  costCenter: string
  remarks: string
  /**
   * Lines come without keys, since saveExpense gives them out.
   */
  lines: Omit<ExpenseLine, 'key'>[]
}

export const saveExpense = (book: Book, account: Account, input: ExpenseInput, stored?: Expense): Expense => {
  if (stored && !stored.draft) throw invalid('status', 'An approved claim cannot be changed.')
  const company = book.company(input.companyId)
  if (!isDay(input.date) || input.lines.some(line => !isDay(line.date))) throw invalid('date', 'The date is not valid.')
  if (input.lines.length < 1 || input.lines.length > 100) throw invalid('lines', 'A claim needs 1 to 100 expenses.')
  // NaN fails this test as well as 0 and negative amounts.
  if (input.lines.some(line => !(line.amount > 0))) throw invalid('lines', 'The amount must be above 0.')
  const total = input.lines.reduce((sum, line) => sum + line.amount, 0)
  if (!Number.isSafeInteger(total)) throw invalid('lines', 'The total is too large.')
  // Picks the first company location open to the account; it is used only if the claim has none
  // yet.
  const permitted = company.locations.find(location => account.locationIds.includes(location.id))
  // Later fields override the stored ones, while time, location and creator survive an edit.
  const expense: Expense = {
    ...(stored ?? newRecord(book, 'document', book.nextKey('EXP', input.date))),
    companyId: company.id,
    locationId: stored?.locationId ?? permitted?.id ?? 0,
    staffId: input.staffId,
    projectId: input.projectId,
    costCenter: input.costCenter,
    remarks: input.remarks,
    date: input.date,
    time: stored?.time ?? timeOfDay(book),
    lines: input.lines.map(line => ({ ...line, key: `row${book.next('line')}` })),
    draft: true,
    total,
    paid: 0,
    createdBy: stored?.createdBy ?? account.id,
  }
  return book.keep(book.expenses, expense, stored)
}

export const deleteExpense = (book: Book, expense: Expense): void => {
  if (!expense.draft) throw invalid('status', 'An approved claim cannot be deleted.')
  book.remove(expense)
}
