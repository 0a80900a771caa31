/*
 * Gives the net profit or loss of a period and shows in a table how it comes about. The amounts
 * are taken as figuresOf delivers them; here they are only put into words and signs.
 */
import { figuresOf } from '../../business/figures.ts'
import { eachCompany } from '../inquiry.ts'
import type { Skill } from '../skill.ts'
import { count, table } from '../writing.ts'

export const profit: Skill = {
  slug: 'profit',
  name: 'Profit',
  blurb: 'What is left of the sales after goods and expenses.',
  prompt: 'What profit did we make last month?',
  needs: ['expense.view', 'all_expense.access', 'expenses'],
  records: 'Expense Claim',
  fits: text => /\bhow(’s|'s| is) (the )?business\b|\b(profits?|margins?|earn(ed|ings)?|loss)\b/i.test(text),
  answer: task =>
    eachCompany(task, async ({ period, scope, money }) => {
      const figures = await task.step(
        'records',
        'Add up sales, goods and expenses',
        () => figuresOf(task.book, scope),
        found => [count(found.sales.length, 'invoice'), count(found.expenses.length, 'expense claim')],
      )
      const { revenue, cost, grossProfit, netProfit, expenseSplit } = figures
      // Expenses without sales still make a loss worth reporting, so both must be zero to stop
      // here.
      if (revenue === 0 && expenseSplit.total === 0) return `There are no sales and no expenses ${period.name}.`
      // Without revenue there is nothing to divide by, and the percentage is left out. A net
      // profit of 150 on sales of 1,200 gives 12.5%.
      const margin = revenue > 0 ? `, ${((netProfit / revenue) * 100).toFixed(1)}% of the sales` : ''
      // The word carries the sign in the sentence, so -50 reads as a net loss of 50; the table
      // keeps the minus.
      const result = netProfit < 0 ? 'net loss' : 'net profit'
      const rows = [
        ['Sales', money(revenue)],
        ['Cost of the goods', money(-cost)],
        ['Gross profit', money(grossProfit)],
        ['Expenses', money(-expenseSplit.total)],
        ['**Net profit**', `**${money(netProfit)}**`],
      ]
      return `The ${result} ${period.name} is **${money(Math.abs(netProfit))}**${margin}.\n\n${table(['', 'Amount'], rows)}`
    }),
}
