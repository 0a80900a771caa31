/*
 * Reports the spending of a period: the total with a comparison to the time before, the kinds of
 * expense by size, and the largest single item. The total is added up from the claims, while kinds
 * and largest item come from their lines, so both levels are needed.
 */
import { expenseLinesOf, figuresOf, previousScope, ranked, sumBy } from '../../business/figures.ts'
import { eachCompany } from '../inquiry.ts'
import { dayName } from '../period.ts'
import type { Skill } from '../skill.ts'
import { compared, count, plain, table } from '../writing.ts'

export const expenses: Skill = {
  slug: 'expenses',
  name: 'Expenses',
  blurb: 'What we spent, on what, and the largest single item.',
  prompt: 'What did we spend last month, and on what?',
  needs: ['expense.view', 'all_expense.access', 'expenses'],
  records: 'Expense Claim',
  fits: text => /\b(expenses?|spen[dt]|spending|costs?|claims?)\b/i.test(text),
  answer: task =>
    eachCompany(task, async ({ period, scope, money }) => {
      const claims = await task.step(
        'records',
        'Read the expense claims',
        () => figuresOf(task.book, scope).expenses,
        found => [count(found.length, 'claim')],
      )
      const lines = expenseLinesOf(claims)
      // Leaving here on an empty list also protects the reduce for the largest line, which has no
      // starting value and would throw.
      if (lines.length === 0) return `Nothing was spent ${period.name}.`
      const total = claims.reduce((sum, one) => sum + one.total, 0)
      // The same scope moved to the time before, so that like is compared with like.
      const before = figuresOf(task.book, previousScope(scope)).expenseSplit.total
      const difference = compared(total, before, scope)
      const types = ranked(
        sumBy(
          lines,
          one => one.type,
          one => one.amount,
        ),
        8,
      )
      // On equal amounts the earlier line stays.
      const largest = lines.reduce((left, right) => (right.amount > left.amount ? right : left))
      // At most eight kinds are listed, so the shares can add up to less than 100%.
      const rows = types.map(([type, sum]) => [plain(type), money(sum), `${Math.round((sum / total) * 100)}%`])
      return [
        `We spent **${money(total)}** ${period.name}${difference && `, ${difference}`}.`,
        table(['Kind', 'Amount', 'Share'], rows),
        `The largest single expense was ${money(largest.amount)} on ${dayName(largest.date)}: ${plain(largest.description)}.`,
      ].join('\n\n')
    }),
}
