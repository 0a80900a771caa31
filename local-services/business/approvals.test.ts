/*
 * Checks that approving or rejecting a waiting request changes the generated records as promised,
 * and that an account without an approver's role is offered nothing. Both tests share a single
 * book, a single Approvals and a single account. The decisions of the first test therefore build
 * on one another: decide() takes the first request of a doctype, applies a choice and expects that
 * request to be gone before the next is taken.
 */
import { expect, it } from 'vitest'
import type { Account } from '../contract.ts'
import { Approvals } from './approvals.ts'
import { generateBook } from './generate.ts'

const book = generateBook(7, '2026-03-12', () => new Date('2026-03-12T09:30:00Z'))
const approvals = new Approvals(book)
const company = book.company(1)
const account = { id: 11, fullName: 'Mara', roles: ['System Manager'], companies: [company] } as unknown as Account

const waiting = (doctype: string) => approvals.waiting(account).filter(one => one.doctype === doctype)
const decide = (doctype: string, label: string, reason = '') => {
  const [request] = waiting(doctype)
  request?.choices.find(choice => choice.label === label)?.apply(reason, account)
  expect(waiting(doctype).map(({ name }) => name)).not.toContain(request?.name)
  return request
}
const paid = () => book.purchases.reduce((sum, one) => sum + one.paid, 0)

it('does to the records what was decided', () => {
  const before = paid()
  const transfer = decide('Payment Entry', 'Approve')
  const payment = book.payments.find(({ key }) => key === transfer?.name)
  expect(paid() - before).toBe(payment?.amount)

  const order = decide('Purchase Order', 'Approve')
  expect(book.purchases.find(({ reference }) => reference === order?.name)).toMatchObject({ paid: 0, draft: false })

  const approved = decide('Expense Claim', 'Approve')
  const declined = decide('Expense Claim', 'Reject', 'No receipt')
  const claim = (name = '') => book.expenses.find(({ key }) => key === name)
  expect(claim(approved?.name)?.draft).toBe(false)
  expect(claim(declined?.name)).toMatchObject({ draft: true, remarks: expect.stringContaining('No receipt') })

  const change = decide('Sales Invoice', 'Approve')
  const sale = book.sales.find(({ key }) => key === change?.name)
  expect(sale?.dueDate).toBe(change?.proposal?.changes.find(({ field }) => field === 'due_date')?.after)

  // Papers come before proposals in the list. The bill's payment went first and is gone, so the
  // same doctype now yields the proposal to unlink a payment from its invoice.
  const unlink = decide('Payment Entry', 'Approve')
  expect(book.payments.find(({ key }) => key === unlink?.name)?.document.key).toBe('')
})

it('asks only those who may decide', () => {
  expect(approvals.waiting({ ...account, roles: ['Sales User'] })).toEqual([])
})
