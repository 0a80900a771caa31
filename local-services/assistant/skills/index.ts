// Every skill, in the order in which they are asked whether a request is theirs.

import type { Message } from '../records.ts'
import type { Reply, Skill } from '../skill.ts'
import { listed, plain } from '../writing.ts'
import { automate } from './automate.ts'
import { cash } from './cash.ts'
import { customers } from './customers.ts'
import { draftInvoice } from './draft-invoice.ts'
import { draftInvoices } from './draft-invoices.ts'
import { expenses } from './expenses.ts'
import { overdue } from './overdue.ts'
import { products } from './products.ts'
import { profit } from './profit.ts'
import { remember } from './remember.ts'
import { sales } from './sales.ts'
import { stock } from './stock.ts'
import { useComputer } from './use-computer.ts'
import { watchPayment } from './watch-payment.ts'
import { writeEmail } from './write-email.ts'

export const skills: readonly Skill[] = [
  useComputer,
  automate,
  remember,
  watchPayment,
  draftInvoices,
  draftInvoice,
  writeEmail,
  overdue,
  stock,
  customers,
  products,
  profit,
  expenses,
  cash,
  sales,
]

/** In the order in which they are offered. What needs a computer that lets itself be used isn't among them. */
export const offered: readonly Skill[] = [
  overdue,
  sales,
  stock,
  draftInvoice,
  draftInvoices,
  profit,
  customers,
  writeEmail,
  products,
  expenses,
  cash,
  watchPayment,
  automate,
  remember,
]

const offers = (): string => offered.map(({ prompt }) => `- ${prompt}`).join('\n')

/** To what no skill is for. */
export const refuse = ({ body, attachments }: Message): Reply => {
  if (/^\s*(hi|hello|hey|good (morning|afternoon|evening)|what can you do|help)\b/i.test(body))
    return { body: `Hello! I know your sales, stock and money. You could ask me:\n\n${offers()}`, whole: true }
  if (/^\s*(thanks?|thank you|great|ok(ay)?|perfect)\b/i.test(body)) return { body: 'You’re welcome.' }
  if (attachments.length > 0) {
    const names = listed(attachments.map(one => plain(one.name)))
    return { body: `I have ${names}, but I can’t read files yet. I can tell you about your records:\n\n${offers()}` }
  }
  return { body: `I’m sorry, I can’t help with that yet. This is what I can do:\n\n${offers()}`, whole: true }
}
