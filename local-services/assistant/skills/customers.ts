/*
 * Sums the invoice totals of each customer in the period, ranks the sums and names the leader
 * above a table of the top five. The callback runs inside eachCompany, which gives it the period,
 * the scope and the money formatter, and this year's span is handed over with it.
 */
import { figuresOf, ranked, sumBy } from '../../business/figures.ts'
import { eachCompany } from '../inquiry.ts'
import { thisYear } from '../period.ts'
import type { Skill } from '../skill.ts'
import { count, plain, table } from '../writing.ts'

export const customers: Skill = {
  slug: 'customers',
  name: 'Best customers',
  blurb: 'Who bought the most, and how often.',
  prompt: 'Who were our best customers this year?',
  needs: ['customer.view', 'customers'],
  records: 'Customer',
  fits: text => /\b(best|top|biggest|largest|most important|loyal)\b.*\b(customers?|clients?|buyers?)\b/i.test(text),
  answer: task =>
    eachCompany(
      task,
      async ({ period, scope, money }) => {
        const { sales, revenue } = await task.step(
          'records',
          'Add up the sales by customer',
          () => figuresOf(task.book, scope),
          found => [count(found.sales.length, 'invoice')],
        )
        const totals = sumBy(
          sales,
          one => one.customerId,
          one => one.total,
        )
        const best = ranked(totals, 5)
        const [first] = best
        if (!first) return `Nobody bought anything ${period.name}.`
        // Sums are by customer id, so the invoice count filters the same sales by that id; both
        // columns therefore cover the same invoices.
        const rows = best.map(([id, total]) => [
          plain(task.book.contactName(id)),
          money(total),
          String(sales.filter(one => one.customerId === id).length),
        ])
        // The leader is measured against the revenue of the whole scope, not against the five
        // customers shown: 300 of 1,200 gives 25.
        const share = Math.round((first[1] / revenue) * 100)
        const name = plain(task.book.contactName(first[0]))
        return `**${name}** bought the most ${period.name}: ${money(first[1])}, ${share}% of the sales.\n\n${table(['Customer', 'Sales', 'Invoices'], rows)}`
      },
      thisYear(task.book.today),
    ),
}
