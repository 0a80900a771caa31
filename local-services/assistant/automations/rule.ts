// A rule that texts somebody about invoices, and whether it applies to one.

import type { Book } from '../../business/book.ts'
import { daysBetween } from '../../business/days.ts'
import { moneyNumber } from '../../business/money.ts'
import type { Sale } from '../../business/records.ts'

export interface Condition {
  /** "doc." and a field of the invoice, or "event." and what is known of the moment. */
  path: string
  operator: 'eq' | 'gte' | 'exists'
  value: string | number | boolean
}

export type Recipient = { kind: 'literal'; value: string } | { kind: 'field'; path: 'doc.contact_mobile' }

export interface Rule {
  title: string
  /** The owner's words. */
  request: string
  conditions: Condition[]
  recipient: Recipient
  message: string
  /** The text is written anew each time. Such a rule is shown, but can't be deployed. */
  requiresAi: boolean
}

const fieldsOf = (book: Book, sale: Sale): Record<string, unknown> => {
  const { currency } = book.company(sale.companyId)
  return {
    'doc.name': sale.key,
    'doc.grand_total': moneyNumber(sale.total, currency),
    'doc.currency': currency,
    'doc.contact_mobile': book.contact(sale.customerId)?.mobile ?? '',
    'event.days_overdue': sale.paid < sale.total ? Math.max(0, daysBetween(sale.dueDate, book.today)) : 0,
  }
}

export const applies = ({ conditions }: Rule, book: Book, sale: Sale): boolean => {
  const fields = fieldsOf(book, sale)
  return conditions.every(({ path, operator, value }) => {
    const found = fields[path]
    if (operator === 'exists') return Boolean(found) === value
    return operator === 'eq' ? found === value : Number(found) >= Number(value)
  })
}

/** Whom the text goes to; empty when the invoice names no number. */
export const numberFor = ({ recipient }: Rule, book: Book, sale: Sale): string =>
  recipient.kind === 'literal' ? recipient.value : String(fieldsOf(book, sale)['doc.contact_mobile'])

const SIGNS = { eq: '==', gte: '>=', exists: 'exists' }

/** As a reviewer reads it, a condition on each line. */
const linesOf = ({ conditions, recipient, message }: Rule): string[] => [
  'conditions:',
  ...conditions.map(({ path, operator, value }) => `  ${path} ${SIGNS[operator]} ${JSON.stringify(value)}`),
  `recipient: ${recipient.kind === 'literal' ? recipient.value : recipient.path}`,
  `message: ${message}`,
]

export const difference = (before: Rule, after: Rule): string => {
  const [old, current] = [linesOf(before), linesOf(after)]
  const gone = old.filter(line => !current.includes(line))
  return current
    .flatMap(line => {
      if (old.includes(line)) return [`  ${line}`]
      const replaced = gone.shift()
      return replaced === undefined ? [`+ ${line}`] : [`- ${replaced}`, `+ ${line}`]
    })
    .concat(gone.map(line => `- ${line}`))
    .join('\n')
}
