/*
 * Answers who owes money, in one of two ways. If the question names a customer, ofOne lists that
 * customer's open invoices; otherwise the overdue customers are listed together with advice on
 * whom to chase first. Both show at most ten rows, while their totals cover everything found.
 */
import { daysBetween } from '../../business/days.ts'
import type { Contact, Sale } from '../../business/records.ts'
import { eachCompany, type Inquiry } from '../inquiry.ts'
import { customerIn } from '../names.ts'
import { dayName } from '../period.ts'
import { openSales, overdueOf } from '../receivables.ts'
import type { Skill, Task } from '../skill.ts'
import { count, plain, table } from '../writing.ts'

const SHOWN = 10

/**
 * Reads the open invoices in the scope and keeps those of one customer. What counts is the unpaid
 * part, so an invoice of 500 with 200 paid adds 300.
 */
const ofOne = async (task: Task, customer: Contact, { scope, money }: Inquiry): Promise<string> => {
  const { book } = task
  const open = await task.step(
    'records',
    'Read what is open',
    () => openSales(book, scope).filter(one => one.customerId === customer.id),
    found => [count(found.length, 'open invoice')],
  )
  const name = plain(customer.displayName)
  if (open.length === 0) return `${name} owes us nothing.`
  const sum = (list: readonly Sale[]) => list.reduce((total, one) => total + one.total - one.paid, 0)
  // The comparison is strict: an invoice due today isn't late yet.
  const late = sum(open.filter(one => one.dueDate < book.today))
  const rows = open.slice(0, SHOWN).map(one => [one.key, money(one.total - one.paid), dayName(one.dueDate)])
  // If 500 is open and 500 is late, the text says “All of it is past due”; if only 200 is late, it
  // gives that amount. With nothing late, the share isn't used.
  const share = late === sum(open) ? 'All' : money(late)
  const due = late > 0 ? `${share} of it is past due.` : 'None of it is due yet.'
  return `${name} owes us **${money(sum(open))}**. ${due}\n\n${table(['Invoice', 'Open', 'Due on'], rows)}`
}

export const overdue: Skill = {
  slug: 'overdue',
  name: 'Who owes us money',
  blurb: 'Overdue invoices by customer, the largest first.',
  prompt: 'Who owes us money, how much is overdue and what should we chase first?',
  needs: ['sell.view', 'invoice.view', 'direct_sell.view', 'sales'],
  records: 'Sales Invoice',
  fits: text =>
    /\b(overdue|owes?|owed|owing|unpaid|outstanding|debtors?|receivables?|past due|late pay\w*)\b/i.test(text),
  answer: task =>
    eachCompany(task, async inquiry => {
      const { company, scope, money } = inquiry
      const { book } = task
      const customer = customerIn(task, company.id)
      if (customer) return ofOne(task, customer, inquiry)
      const open = await task.step(
        'records',
        'Read the open sales invoices',
        () => overdueOf(book, scope),
        found => [`${count(found.invoices, 'open invoice')}`, `${count(found.late.length, 'customer')} past due`],
      )
      const [first] = open.late
      // Without late customers there are two cases: nothing is open at all, or something is open
      // but not yet due.
      if (!first)
        return open.total === 0
          ? 'Nobody owes us anything: every invoice is paid.'
          : `Nothing is overdue. ${money(open.total)} is open and not yet due.`
      const total = open.late.reduce((sum, one) => sum + one.amount, 0)
      const days = (one: typeof first) => daysBetween(one.since, book.today)
      // On equal dates the entry earlier in the list stays, so the first customer counts as the
      // oldest too when nobody has waited longer.
      const oldest = open.late.reduce((left, right) => (right.since < left.since ? right : left))
      // Compares the entries themselves, which works because both come from the same list.
      const advice =
        oldest === first
          ? `${plain(first.name)} is both the largest and the oldest, so I would start there.`
          : `I would start with ${plain(first.name)}, the largest; ${plain(oldest.name)} has waited longest.`
      const rows = open.late
        .slice(0, SHOWN)
        .map(one => [plain(one.name), money(one.amount), String(one.invoices), String(days(one))])
      // With 14 late customers, ten are shown and this is 4; with ten or fewer it is 0 and the
      // sentence is left out.
      const more = open.late.length - rows.length
      return [
        `${count(open.late.length, 'customer is', 'customers are')} past due, together **${money(total)}**. ${advice}`,
        table(['Customer', 'Overdue', 'Invoices', 'Days late'], rows),
        more > 0
          ? `${count(more, 'further customer')} with smaller amounts ${more === 1 ? 'is' : 'are'} not shown.`
          : '',
      ]
        .filter(Boolean)
        .join('\n\n')
    }),
}
