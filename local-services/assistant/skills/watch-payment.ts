/*
 * Sets up a watch for everything that one customer still has to pay. The customer is read from the
 * sentence or asked for, the open sales are collected and summed, and a check on them is handed to
 * the task. That check keeps looking at the sales found in this turn, so a later invoice doesn't
 * prolong the wait.
 */
import { askWho, chooseCustomer, leadingCustomer } from '../names.ts'
import { openSales } from '../receivables.ts'
import type { Skill } from '../skill.ts'
import { amount, plain } from '../writing.ts'

export const watchPayment: Skill = {
  slug: 'watch-payment',
  name: 'Watch for a payment',
  blurb: 'Tells you as soon as a customer has paid.',
  prompt: 'Tell me when a customer has paid',
  needs: ['sell.view', 'invoice.view', 'direct_sell.view', 'sales'],
  records: 'Sales Invoice',
  fits: text => /\b(tell|let|notify|inform|watch|wait|look out)\b.*\b(pays?|paid|payments?)\b/i.test(text),
  async answer(task) {
    const { book, companies, account } = task
    // "Tell me when Acme has paid" leaves "Acme has paid" in the group.
    const named = /\b(?:payments? (?:from|of|by)|when|once|until|as soon as)\s+(?:(?:a|the) customer)?\s*(.*)/is.exec(
      task.text,
    )
    // "When a customer has paid" names nobody.
    const order = (named?.[1] ?? '').replace(/^(?:has|pays?|paid)\b.*/is, '')
    const { found, rest } = leadingCustomer(task, order)
    // With a customer found, the phrase is what stands before `rest`, which must therefore be the
    // tail of `order`. Otherwise it ends at "has" or "pays".
    const phrase =
      (found.length > 0 ? order.slice(0, order.length - rest.length) : order.split(/\b(?:has|pays?)\b/)[0]) ?? ''
    const owed = () => openSales(book, { companyIds: companies.map(one => one.id), locationIds: account.locationIds })
    const who =
      phrase.trim().slice(0, 80) ||
      askWho(
        task,
        'Whose payment do you wait for?',
        owed().map(one => one.customerId),
      )
    const customer = chooseCustomer(task, found, who)
    const open = await task.step('records', 'Read what is open', () =>
      owed().filter(one => one.customerId === customer.id),
    )
    const [first] = open
    if (!first) return { body: `${plain(customer.displayName)} has paid everything already.` }
    const { currency } = book.company(first.companyId)
    const due = amount(
      open.reduce((sum, one) => sum + one.total - one.paid, 0),
      currency,
    )
    task.watch({
      title: `Watch for payment from ${customer.displayName}`.slice(0, 160),
      detail: `Until ${due} has arrived.`,
      // Null means not yet. One sale of 100 with 40 paid is enough to keep the watch waiting.
      check: () =>
        open.every(one => one.paid >= one.total)
          ? `${plain(customer.displayName)} has paid: ${due} has arrived.`
          : null,
    })
    return { body: `${plain(customer.displayName)} still has to pay ${due}. I will tell you here when it has arrived.` }
  },
}
