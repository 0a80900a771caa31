/*
 * Tells how much was sold in a period, how that compares with the time before, and what is still
 * unpaid. A customer named in the question narrows the scope at the start, and every figure after
 * that follows from this scope. A table by location is added when there is more than one.
 */
import { figuresOf, previousScope, ranked, sumBy } from '../../business/figures.ts'
import { eachCompany } from '../inquiry.ts'
import { customerIn } from '../names.ts'
import type { Skill } from '../skill.ts'
import { compared, count, plain, table } from '../writing.ts'

export const sales: Skill = {
  slug: 'sales',
  name: 'Sales at a glance',
  blurb: 'How much was sold, where, and how it compares.',
  prompt: 'How are our sales this month?',
  needs: ['sell.view', 'invoice.view', 'direct_sell.view', 'sales'],
  records: 'Sales Invoice',
  fits: text => /\b(sales|sold|sell|selling|revenue|turnover|takings|buys?|bought)\b/i.test(text),
  answer: task =>
    eachCompany(task, async inquiry => {
      const { company, period, money } = inquiry
      const { book } = task
      const customer = customerIn(task, company.id)
      // Without a customer this sets customerIds to undefined; with one, it is a list of that
      // single id. Because it is part of the scope, the comparison below is limited to the same
      // customer.
      const scope = { ...inquiry.scope, customerIds: customer && [customer.id] }
      const to = customer ? ` to ${plain(customer.displayName)}` : ''
      const figures = await task.step(
        'records',
        `Read the sales invoices of ${period.from} to ${period.to}`,
        () => figuresOf(book, scope),
        found => [count(found.sales.length, 'invoice')],
      )
      // Stops before the comparison, so a period without sales isn't set against the time before.
      if (figures.sales.length === 0) return `Nothing was sold${to} ${period.name}.`
      const before = await task.step('records', 'Compare with the time before', () =>
        figuresOf(book, previousScope(scope)),
      )
      const difference = compared(figures.revenue, before.revenue, scope)
      const open = figures.salesSplit.outstanding
      const text = [
        `We sold for **${money(figures.revenue)}**${to} ${period.name}, in ${count(figures.sales.length, 'invoice')}.`,
        difference && `That is ${difference}.`,
        open > 0 ? `${money(open)} of it is not paid yet.` : 'All of it is paid.',
      ]
      // Sums the invoice totals by location and keeps the ten largest.
      const places = ranked(
        sumBy(
          figures.sales,
          one => one.locationId,
          one => one.total,
        ),
        10,
      )
      const rows = places.map(([id, total]) => [book.locationName(id), money(total)])
      // A single location would only repeat the total from the sentence above.
      const shown = places.length > 1 ? `\n\n${table(['Location', 'Sales'], rows)}` : ''
      return `${text.filter(Boolean).join(' ')}${shown}`
    }),
}
