/*
 * Turns a sentence such as “Draft an invoice for Miller: 3 chairs” into a saved draft. The text is
 * cut down step by step: first the terms are taken out, then the customer at its start, and what
 * is left is read as the items. Whatever is missing is asked for, and saving comes last, after the
 * read-only check.
 */
import { Refusal, saveSale } from '../../business/writes/index.ts'
import { askItems, corrected, draftReply, newInvoice, readItems, termsIn, withTerms } from '../invoice-drafts.ts'
import { askWho, chooseCustomer, lastCustomers, leadingCustomer } from '../names.ts'
import type { Reply, Skill } from '../skill.ts'
import { plain, table } from '../writing.ts'

export const draftInvoice: Skill = {
  slug: 'draft-invoice',
  name: 'Draft an invoice',
  blurb: 'Say for whom and for what; nothing is sent before you check it.',
  prompt: 'Draft an invoice for a customer',
  needs: ['sell.create', 'direct_sell.access', 'sales'],
  records: 'Sales Invoice',
  fits: text => /\b(draft|create|make|prepare|write|raise|new)\b.{0,30}\binvoice\b|^\s*(please )?invoice\b/i.test(text),
  async answer(task): Promise<Reply> {
    const { book, account, text } = task
    // Keeps what follows “invoice”, without “for”, “to” or “the customer”. “Draft an invoice for a
    // customer” leaves an empty string, which leads to the question who it is for.
    const said = /\binvoice\b\s*(?:draft\s*)?(?:for|to)?\s*(?:(?:a|my|our|the) customer)?\s*(.*)/is.exec(text)?.[1]
    const { terms, rest: words } = termsIn(said ?? '')
    const order = words.replace(/^[\s:.!]+/, '')
    const { found, rest } = await task.step('records', 'Look up the customer', () => leadingCustomer(task, order))
    // With a match, the phrase is the part of the order ahead of the rest; without one, it runs to
    // the first colon, comma or line break.
    const phrase = found.length > 0 ? order.slice(0, order.length - rest.length) : (order.split(/[:,\n]/)[0] ?? '')
    const customer = chooseCustomer(
      task,
      found,
      order === '' ? askWho(task, 'Who is the invoice for?', lastCustomers(task)) : phrase.slice(0, 80),
    )
    const company = task.companies.find(one => one.id === customer.companyId) ?? task.companies[0]
    const location = company?.locations.find(one => one.sells && account.locationIds.includes(one.id))
    if (!company || !location) return { body: 'You have no location that sells, so I can’t draft an invoice.' }

    // If no customer was found, the rest isn't read as items, and the question below asks for
    // them.
    let items = readItems(task, found.length > 0 ? rest : '', company.id)
    if (items.length === 0) {
      const answer = askItems(task, `What should be on the invoice for ${customer.displayName}?`, company, [customer])
      items = readItems(task, answer, company.id)
    }

    if (task.mode === 'read-only') {
      const rows = items.map(({ variant, quantity }) => [plain(book.itemName(variant.id)), String(quantity)])
      const would = `Choose Auto, and I will draft this invoice for ${plain(customer.displayName)}:`
      return {
        body: `This chat is Read Only, so I have changed nothing. ${would}\n\n${table(['Product', 'Quantity'], rows)}`,
      }
    }
    const first = withTerms(newInvoice(task, company, location, customer, items), terms)
    const wanted = corrected(task, first, task.guidance) ?? first
    try {
      const sale = await task.step(
        'document',
        'Create the draft invoice',
        () => saveSale(book, account, wanted),
        made => [made.key],
      )
      return draftReply(task, company, sale)
    } catch (failure) {
      // A refusal by the business rules becomes an answer in the chat; any other failure is passed
      // on.
      if (failure instanceof Refusal) return { body: `I couldn’t draft the invoice. ${failure.message}` }
      throw failure
    }
  },
}
