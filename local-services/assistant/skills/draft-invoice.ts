import { addDays } from '../../business/days.ts'
import { priceText } from '../../business/money.ts'
import type { Contact, Variant } from '../../business/records.ts'
import { Refusal, saveSale } from '../../business/writes.ts'
import { chooseCustomer, customersOf, leading, matching } from '../names.ts'
import { dayName } from '../period.ts'
import type { Reply, Skill, Task } from '../skill.ts'
import { amount, plain, table } from '../writing.ts'

const DAYS_TO_PAY = 14
const OPTIONS = 8

interface Item {
  variant: Variant
  quantity: number
}

const nameOf =
  ({ book }: Task) =>
  (variant: Variant) =>
    book.itemName(variant.id)

const onSale = ({ book }: Task, companyId: number): Variant[] =>
  book.products
    .filter(one => one.companyId === companyId && one.forSale && !one.archived)
    .flatMap(one => one.variants.filter(variant => !variant.disabled && variant.price !== null))

/** "3 milk pans and a chef knife" */
const readItems = (task: Task, text: string, companyId: number): Item[] => {
  const parts = text.replace(/^[\s:,–-]*(?:(?:with|for|of|over|containing)\b)?/i, '').split(/[,;+\n]|\band\b/i)
  const all = onSale(task, companyId)
  return parts.flatMap(part => {
    const [, number, phrase = ''] = /^\s*(\d+(?:\.\d+)?|an?\b)?\s*(?:[x×]\s)?\s*(.*?)[\s.!]*$/i.exec(part) ?? []
    if (phrase === '' || /^please$/i.test(phrase)) return []
    let wanted = phrase
    let found = matching(all, wanted, nameOf(task))
    while (found.length !== 1) {
      const options = (found.length > 0 ? found : all).slice(0, OPTIONS)
      wanted = task.ask({
        prompt: (found.length > 0 ? `Which “${wanted}” do you mean?` : `We sell no “${wanted}”. What is it?`).slice(
          0,
          600,
        ),
        options: options.map(one => ({
          label: nameOf(task)(one),
          description: `${one.key} · ${task.book.quantityAt(one.id, task.account.locationIds[0] ?? 0)} in stock`,
        })),
        custom: 'Another product’s name',
      })
      found = matching(all, wanted, nameOf(task))
    }
    const [variant] = found
    return variant ? [{ variant, quantity: Number(number) || 1 }] : []
  })
}

/** What the customer has bought most often. */
const usual = (task: Task, customer: Contact, companyId: number): Variant[] => {
  const bought = new Map<number, number>()
  for (const sale of task.book.sales)
    if (sale.customerId === customer.id)
      for (const line of sale.lines) bought.set(line.variantId, (bought.get(line.variantId) ?? 0) + 1)
  const times = (one: Variant) => bought.get(one.id) ?? 0
  return onSale(task, companyId)
    .sort((left, right) => times(right) - times(left))
    .slice(0, 6)
}

export const draftInvoice: Skill = {
  slug: 'draft-invoice',
  name: 'Draft an invoice',
  blurb: 'Say for whom and for what; nothing is sent before you check it.',
  prompt: 'Draft an invoice for a customer',
  needs: ['sell.create', 'direct_sell.access', 'sales'],
  records: 'Sales Invoice',
  fits: text =>
    /\b(draft|create|make|prepare|write|raise|new|add)\b.{0,30}\binvoice\b|^\s*(please )?invoice\b/i.test(text),
  async answer(task): Promise<Reply> {
    const { book, account, text } = task
    const order =
      /\binvoice\b\s*(?:draft\s*)?(?:for|to)?\s*(?:(?:a|my|our|the) customer)?\s*(.*)/is.exec(text)?.[1] ?? ''
    const { found, rest } = await task.step('records', 'Look up the customer', () =>
      leading(customersOf(task), order.replace(/^[\s:]+/, ''), one => one.displayName),
    )
    const phrase = found.length > 0 ? order.slice(0, order.length - rest.length).trim() : order.split(/[:,]/)[0]?.trim()
    const customer =
      order.trim() === ''
        ? chooseCustomer(task, [], task.ask(whoFor(task)))
        : chooseCustomer(task, found, phrase?.slice(0, 80) ?? '')
    const company = task.companies.find(one => one.id === customer.companyId) ?? task.companies[0]
    const location = company?.locations.find(one => one.sells && account.locationIds.includes(one.id))
    if (!company || !location) return { body: 'You have no location that sells, so I can’t draft an invoice.' }

    let items = readItems(task, found.length > 0 ? rest : '', company.id)
    if (items.length === 0) {
      const answer = task.ask({
        prompt: `What should be on the invoice for ${customer.displayName}?`.slice(0, 600),
        options: usual(task, customer, company.id).map(one => ({
          label: book.itemName(one.id),
          description: `${company.currency} ${priceText(one.price ?? 0, company.currency)} each`,
        })),
        multi: true,
        custom: 'For example: 3 milk pans',
      })
      items = readItems(task, answer, company.id)
    }

    const rows = items.map(({ variant, quantity }) => [plain(book.itemName(variant.id)), String(quantity)])
    const content = table(['Product', 'Quantity'], rows)
    if (task.mode === 'read-only')
      return {
        body: `This chat is Read Only, so I have changed nothing. Choose Auto, and I will draft this invoice for ${plain(customer.displayName)}:\n\n${content}`,
      }
    try {
      const sale = await task.step(
        'document',
        'Create the draft invoice',
        () =>
          saveSale(book, account, {
            companyId: company.id,
            locationId: location.id,
            customerId: customer.id,
            date: book.today,
            dueDate: addDays(book.today, DAYS_TO_PAY),
            reference: '',
            taxTemplate: company.taxTemplates.find(one => one.included)?.name ?? '',
            discountPercentage: 0,
            remarks: 'Drafted by Vyn AI',
            lines: items.map(({ variant, quantity }) => ({
              variantId: variant.id,
              quantity,
              rate: variant.price ?? 0,
              discountPercentage: 0,
              description: '',
            })),
          }),
        made => [made.key],
      )
      const priced = sale.lines.map(line => [
        plain(book.itemName(line.variantId)),
        String(line.quantity),
        amount(line.total, company.currency),
      ])
      return {
        body: [
          `I drafted **${sale.key}** for ${plain(customer.displayName)}: **${amount(sale.total, company.currency)}**, due on ${dayName(sale.dueDate)}.`,
          table(['Product', 'Quantity', 'Amount'], priced),
          'It is only a draft. Check it under Sales invoices before you submit it.',
        ].join('\n\n'),
        documents: [{ doctype: 'Sales Invoice', name: sale.key, company: company.name, modified: sale.modified }],
        undo: () => {
          if (sale.draft && book.sales.includes(sale)) book.remove(sale)
        },
      }
    } catch (failure) {
      if (failure instanceof Refusal) return { body: `I couldn’t draft the invoice. ${failure.message}` }
      throw failure
    }
  },
}

const whoFor = (task: Task) => ({
  prompt: 'Who is the invoice for?',
  options: [...new Set(task.book.sales.slice(0, 60).map(sale => sale.customerId))]
    .flatMap(id => customersOf(task).find(one => one.id === id) ?? [])
    .slice(0, 6)
    .map(one => ({ label: one.displayName })),
  custom: 'Another customer’s name',
})
