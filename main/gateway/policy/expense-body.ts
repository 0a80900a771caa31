/*
 * Describes an expense claim as the writing endpoints accept it, from the single expense up to the
 * limits on the total and on the JSON text.
 */
import { isoDate, line, linesOrEmpty, z } from '../../../shared/checks.ts'
import { jsonLength } from './json-size.ts'

/**
 * Small enough for a JavaScript number to hold whole amounts up to it exactly.
 */
const LARGEST_AMOUNT = 999_999_999_999_999

const expense = z.strictObject({
  expenseDate: isoDate,
  expenseType: line(140),
  description: linesOrEmpty(1000).optional(),
  amount: z.number().positive(),
})

export const expenseClaim = z
  .strictObject({
    company: line(140),
    employee: line(140),
    postingDate: isoDate,
    project: line(140).optional(),
    costCenter: line(140).optional(),
    remark: linesOrEmpty(2000).optional(),
    expenses: z.array(expense).min(1).max(100),
  })
  // No amount is negative, so the total also bounds each of them.
  .refine(({ expenses }) => expenses.reduce((total, { amount }) => total + amount, 0) <= LARGEST_AMOUNT)
  .refine(claim => jsonLength(claim) <= 131_072)
