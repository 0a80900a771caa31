/*
 * Finds the best customers of this year and prepares one equal invoice for each as a batch. The
 * answer itself saves nothing: it returns a plan whose next() saves one draft per call. The lists
 * made and left are shared by documents, next and undo, so progress, result and withdrawal all
 * work from the same state.
 */
import { figuresOf, ranked, sumBy } from '../../business/figures.ts'
import type { Sale } from '../../business/records.ts'
import { Refusal, saveSale } from '../../business/writes/index.ts'
import { askItems, documentOf, newInvoice, readItems } from '../invoice-drafts.ts'
import { thisYear } from '../period.ts'
import type { PreparedDocument } from '../records.ts'
import type { Skill } from '../skill.ts'
import { amount, count, plain, table } from '../writing.ts'

const USUAL = 5
const MOST = 20
/**
 * The group at the end catches what follows “customers”, which is later read as the items: “Draft
 * invoices for our 3 best customers: 2 chairs” leaves “: 2 chairs”.
 */
const ORDER =
  /\b(?:draft|create|make|prepare|write)\b.{0,20}\binvoices\b.*?\b(?:best|top|biggest)\b.*?\bcustomers?\b(.*)/is

/** Takes its time: one invoice after the other, in the background. */
export const draftInvoices: Skill = {
  slug: 'draft-invoices',
  name: 'Draft several invoices',
  blurb: 'The same for each of your best customers.',
  prompt: 'Draft invoices for our 3 best customers',
  needs: ['sell.create', 'direct_sell.access', 'sales'],
  records: 'Sales Invoice',
  fits: text => ORDER.test(text),
  async answer(task) {
    const { account, book, mode, text } = task
    const [company] = task.companies
    const location = company?.locations.find(one => one.sells && account.locationIds.includes(one.id))
    if (!company || !location) return { body: 'You have no location that sells, so I can’t draft invoices.' }
    // The number may stand before or after “best”, so find(Boolean) picks whichever group matched.
    // “50 best” is held to 20, and no number at all means 5.
    const wanted = Math.min(
      MOST,
      Number(
        /\b(\d+)\s+(?:best|top|biggest)\b|\b(?:best|top|biggest)\s+(\d+)\b/i.exec(text)?.slice(1).find(Boolean) ??
          USUAL,
      ),
    )
    const customers = await task.step('records', 'Find the best customers', () => {
      const scope = { companyIds: [company.id], locationIds: account.locationIds, ...thisYear(book.today) }
      const totals = sumBy(
        figuresOf(book, scope).sales,
        one => one.customerId,
        one => one.total,
      )
      // An id without a contact is dropped, so there can be fewer customers than wanted.
      return ranked(totals, wanted).flatMap(([id]) => book.contact(id) ?? [])
    })
    const said = ORDER.exec(text)?.[1] ?? ''
    let items = readItems(task, said, company.id)
    if (items.length === 0) {
      const answer = askItems(task, 'What should be on the invoices?', company, customers)
      items = readItems(task, answer, company.id)
    }
    const names = customers.map(one => plain(one.displayName)).join(', ')
    if (mode === 'read-only')
      return { body: `This chat is Read Only, so I have changed nothing. It would be for ${names}.` }

    const made: Sale[] = []
    const documents = (): PreparedDocument[] => made.map(sale => documentOf(company, sale))
    // A copy, because next() takes customers off it while the full list still serves the names and
    // the count.
    const left = [...customers]
    return {
      body: `I draft ${count(customers.length, 'invoice')}, for ${names}. I will tell you here when they are ready.`,
      documents: [],
      batch: {
        title: `Draft ${count(customers.length, 'invoice')}`,
        detail: `For ${names}`.slice(0, 500),
        documents,
        // Returns null while customers remain and a closing text when none do. With three
        // customers, the first two calls give null and the third gives the table.
        next() {
          const customer = left.shift()
          try {
            if (customer) made.push(saveSale(book, account, newInvoice(task, company, location, customer, items)))
          } catch (failure) {
            if (!(failure instanceof Refusal)) throw failure
            // Nothing more is drafted after a refusal, but the drafts already made are kept.
            left.length = 0
            return `I had to stop. ${failure.message}`
          }
          if (left.length > 0) return null
          const rows = made.map(sale => [
            plain(sale.key),
            plain(book.contactName(sale.customerId)),
            amount(sale.total, company.currency),
          ])
          return `The drafts are ready. Check them before you submit them.\n\n${table(['Invoice', 'Customer', 'Amount'], rows)}`
        },
      },
      undo() {
        // The queue is emptied first, so that a later next() has no customer to draft for. Then
        // only sales that are still drafts and still in the book are removed; a submitted one
        // stays.
        left.length = 0
        for (const sale of made) if (sale.draft && book.sales.includes(sale)) book.remove(sale)
      },
    }
  },
}
