/*
 * Tells for each company what it holds in cash and at the bank, and where that is heading. The
 * balances of today are added up first; the payments of the last 90 days then give a monthly pace,
 * and both go into one sentence and a table.
 */
import { addDays } from '../../business/days.ts'
import { balancesAt, figuresOf } from '../../business/figures.ts'
import { eachCompany } from '../inquiry.ts'
import type { Skill } from '../skill.ts'
import { table } from '../writing.ts'

const DAYS = 90

export const cash: Skill = {
  slug: 'cash',
  name: 'Cash position',
  blurb: 'What is in the till and at the bank, and how long it lasts.',
  prompt: 'What is our cash position, and what is our runway?',
  needs: ['wallet.view', 'wallet'],
  records: 'Payment Entry',
  fits: text => /\b(cash|bank|runway|liquidity|till|money do we have)\b/i.test(text),
  answer: task =>
    eachCompany(task, async ({ company, scope, money }) => {
      const { book } = task
      const balances = await task.step('records', 'Add up the payments', () =>
        balancesAt(book, [company.id], book.today),
      )
      // Both ends count: from 89 days ago to today makes 90 days.
      const { moneyIn, moneyOut } = await task.step('records', `Compare with the last ${DAYS} days`, () =>
        figuresOf(book, { ...scope, from: addDays(book.today, 1 - DAYS), to: book.today }),
      )
      const total = balances.cash + balances.bank
      // Takes the 90 days as three months, so the 3 must change along with `DAYS`.
      const monthly = (moneyIn - moneyOut) / 3
      // A pace of zero falls into the first case, so the division below never meets zero. With
      // 12,000 in hand, 6,000 received and 15,000 paid, the pace is -3,000 and the money lasts 4
      // months.
      const outlook =
        monthly >= 0
          ? `More comes in than goes out, by ${money(Math.round(monthly))} a month, so it grows.`
          : `${money(Math.round(-monthly))} more goes out than comes in each month; at that pace it lasts ${Math.floor(total / -monthly)} months.`
      const rows = [
        ['Till', money(balances.cash)],
        ['Bank', money(balances.bank)],
        [`Received in ${DAYS} days`, money(moneyIn)],
        [`Paid in ${DAYS} days`, money(moneyOut)],
      ]
      return `We have **${money(total)}** today. ${outlook}\n\n${table(['', 'Amount'], rows)}`
    }),
}
