/*
 * Checks that a proposed link or unlink of a payment balances to the last digit. It first demands
 * that party, account, currency and invoice are present and unchanged, then applies the sums for
 * the direction that the action names. A broken demand throws; returning normally is the only sign
 * of success.
 */
import type { ApprovalDocumentAction, DocumentChange } from '../../../shared/approvals.ts'
import { NOT_VERIFIED } from './texts.ts'

const FRACTION_DIGITS = 40
const MAX_AMOUNT_CHARACTERS = 40

const unchanged = ['party_type', 'party', 'receivable_payable_account', 'currency', 'invoice'] as const

const demand = (holds: boolean): void => {
  if (!holds) throw new Error(NOT_VERIFIED)
}

/** The amount as a whole number of its smallest parts: sums must be exact, however many digits they have. */
const amountOf = (text: string | null): bigint => {
  // A sign, an exponent or an empty text doesn't match and is refused. "250.5" becomes 2505
  // followed by 39 zeros, the same as "250.50". The limit of 40 characters keeps a fraction
  // shorter than the padding, so the scale is equal for all amounts.
  const [, whole, fraction = ''] = /^(\d+)(?:\.(\d+))?$/.exec(text ?? '') ?? []
  if (text === null || text.length > MAX_AMOUNT_CHARACTERS || whole === undefined) throw new Error(NOT_VERIFIED)
  return BigInt(whole + fraction.padEnd(FRACTION_DIGITS, '0'))
}

/**
 * Refuses a change of a payment's allocation unless it moves exactly the shown amount between one invoice and the
 * payment's free part, and nothing else.
 */
export const paymentPreview = (
  { action, changes }: ApprovalDocumentAction,
  doctype: string,
  currency: string | undefined,
): void => {
  const document = new Map(changes.flatMap(change => (change.section === 'document' ? [[change.field, change]] : [])))
  const rows = changes.filter(change => change.section === 'item')
  const fieldOf = (name: string): DocumentChange => {
    const change = document.get(name)
    if (!change) throw new Error(NOT_VERIFIED)
    return change
  }

  for (const name of unchanged) {
    const { before, after } = fieldOf(name)
    demand(before === after && before !== null && before.trim() !== '')
  }
  const row = fieldOf('payment_row')
  demand(row.before === row.after)
  demand(['Customer', 'Supplier'].includes(fieldOf('party_type').before ?? ''))
  // Without a currency in the summary there is nothing to compare with.
  if (currency) demand(fieldOf('currency').before === currency)
  demand(rows.every(({ field }) => field === 'allocated_amount'))
  const isPaymentEntry = doctype === 'Payment Entry'
  if (isPaymentEntry) demand(row.before === null)

  const sums = (change: Pick<DocumentChange, 'before' | 'after'>) => ({
    before: amountOf(change.before),
    after: amountOf(change.after),
  })
  const allocated = sums(fieldOf('allocated_amount'))
  const available = sums(fieldOf('available_amount'))

  // Unlinking: rows of 60 and 40 must empty an allocated 100, while the available amount rises
  // from 0 to 100.
  if (action === 'unreconcile_payment') {
    const parts = rows.map(sums)
    demand(allocated.before > 0n && allocated.after === 0n)
    demand(available.after === available.before + allocated.before)
    demand(parts.length > 0 && parts.every(({ before, after }) => before > 0n && after === 0n))
    demand(parts.reduce((sum, { before }) => sum + before, 0n) === allocated.before)
    return
  }
  // Linking is the reverse: allocating 100 takes the available amount from 250.5 to 150.50.
  demand(allocated.before === 0n && allocated.after > 0n)
  demand(available.after === available.before - allocated.after)
  if (isPaymentEntry) {
    demand(rows.length === 0)
    return
  }
  const [only, ...more] = rows
  // Outside a Payment Entry exactly one row changes, the one that `payment_row` names.
  if (!row.before || !only || more.length > 0 || only.row_name !== row.before) throw new Error(NOT_VERIFIED)
  const part = sums(only)
  demand(part.before === 0n && part.after === allocated.after)
}
