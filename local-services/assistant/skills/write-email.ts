/*
 * Drafts letters to customers and shows them in the chat; nothing is sent from here. `answer` goes
 * from the narrowest request to the widest: an invoice number, then a group such as "everyone",
 * then a single customer whose topic is read from the text or asked for. `reminder` and
 * `accompanying` return null when there is nothing to write about, and the caller then moves on or
 * says so. The letters get their greeting and closing from `signed` and their display form from
 * `shown`.
 */
import { seesPlace } from '../../business/access.ts'
import type { Contact } from '../../business/records.ts'
import { askWho, chooseCustomer, lastCustomers, leadingCustomer } from '../names.ts'
import { dayName } from '../period.ts'
import { openSales, overdueOf } from '../receivables.ts'
import type { Reply, Skill, Task } from '../skill.ts'
import { amount, plain } from '../writing.ts'

const REMINDERS = 3
const THANKS = 'Thank them for their last order'
const PAYMENT = 'Remind them of what is open'

interface Letter {
  subject: string
  text: string
}

/**
 * The closing names the customer's own company if the task covers it, otherwise the first company
 * of the task.
 */
const signed = ({ account, companies }: Task, customer: Contact, ...paragraphs: string[]): string => {
  const company = companies.find(({ id }) => id === customer.companyId) ?? companies[0]
  return [
    `Dear ${plain(customer.displayName)},`,
    ...paragraphs,
    `Kind regards\n${plain(account.fullName)}\n${plain(company?.name ?? '')}`,
  ].join('\n\n')
}

/**
 * Overdue invoices push out the rest: the letter lists what is merely open only when nothing is
 * late. Null means that the customer owes nothing within the task's companies and the account's
 * locations.
 */
const reminder = (task: Task, customer: Contact): Letter | null => {
  const { book, account, companies } = task
  const scope = { companyIds: companies.map(one => one.id), locationIds: account.locationIds }
  const open = openSales(book, scope).filter(one => one.customerId === customer.id)
  // An invoice due today isn't late yet.
  const late = open.filter(one => one.dueDate < book.today)
  const meant = late.length > 0 ? late : open
  if (meant.length === 0) return null
  const lines = meant
    .slice(0, 12)
    .map(
      one =>
        `- ${one.key}: ${amount(one.total - one.paid, book.company(one.companyId).currency)}, due on ${dayName(one.dueDate)}`,
    )
  const what = meant.length === 1 ? 'this invoice' : 'these invoices'
  const opening =
    late.length > 0
      ? `a quick reminder that ${what} ${meant.length === 1 ? 'is' : 'are'} past due:`
      : `this is what is still open with us:`
  return {
    subject: late.length > 0 ? `Reminder: ${meant[0]?.key} and what is past due` : 'Your open invoices',
    text: signed(
      task,
      customer,
      opening,
      lines.join('\n'),
      'If you have paid in the meantime, please ignore this message. Otherwise, could you tell us when we may expect the payment?',
    ),
  }
}

/** To go with the invoice of that number. */
const accompanying = (task: Task, key: string): Letter | null => {
  const { book, account } = task
  // A draft, or a sale at a place that the account may not see, is treated like an unknown number,
  // so the answer doesn't reveal that it exists.
  const sale = book.sales.find(one => one.key === key && !one.draft && seesPlace(account, one))
  const customer = sale && book.contact(sale.customerId)
  if (!sale || !customer) return null
  const money = (value: number) => amount(value, book.company(sale.companyId).currency)
  // Of a total of 500 with 200 paid, 300 is reported as open. Zero or less gives the thanks
  // instead.
  const open = sale.total - sale.paid
  const state = open > 0 ? `${money(open)} of it is open until ${dayName(sale.dueDate)}.` : 'It is paid; thank you.'
  return {
    subject: `Invoice ${sale.key}`,
    text: signed(
      task,
      customer,
      `here is invoice ${sale.key} of ${dayName(sale.date)} for ${money(sale.total)}. ${state}`,
    ),
  }
}

const about = (task: Task, customer: Contact, topic: string): Letter => {
  if (topic === THANKS || /\bthank/i.test(topic)) {
    // `find` takes the first sale that fits, so calling it the last order relies on `book.sales`
    // having the newest first.
    const last = task.book.sales.find(one => one.customerId === customer.id && !one.draft)
    const order = last ? `your order of ${dayName(last.date)}` : 'your trust in us'
    return {
      subject: 'Thank you',
      text: signed(task, customer, `thank you for ${order}. We hope that everything is to your liking.`),
    }
  }
  // Closing marks go because the sentence below adds its own full stop: "the delivery on
  // Thursday." becomes the subject "The delivery on Thursday".
  const subject = topic.trim().replace(/[.!?]+$/, '')
  return {
    subject: `${subject[0]?.toUpperCase() ?? ''}${subject.slice(1)}`,
    text: signed(
      task,
      customer,
      `I am writing to you about ${plain(subject)}.`,
      'Could you let me know what suits you?',
    ),
  }
}

const shown = ({ subject, text }: Letter): string => `**Subject:** ${plain(subject)}\n\n${text}`

export const writeEmail: Skill = {
  slug: 'write-email',
  name: 'Write an e-mail',
  blurb: 'A reminder, a thank you, or what you have to say.',
  prompt: 'Write an e-mail to a customer',
  needs: ['customer.view', 'customers'],
  records: 'Customer',
  fits: text =>
    /\b(write|draft|compose|prepare|send)\b.*\b(e-?mails?|letters?|reminders?|notes?)\b|\bremind\b|^\s*(please )?e-?mail\s/i.test(
      text,
    ),
  async answer(task): Promise<Reply> {
    const { text } = task
    // "Write an e-mail to Acme about the delivery" leaves "Acme about the delivery"; the customer
    // and the topic are separated further down.
    const order =
      /(?:\b(?:to|for|remind)|^\s*(?:please )?e-?mail)\s+(?:to\s+)?(?:(?:a|my|our|the) customer)?\s*(.*)/is.exec(
        text,
      )?.[1] ?? ''
    const end = 'Nothing has been sent.'
    // A reminder that mentions an invoice number is still a reminder, so the number is ignored
    // then. It is put in capitals because `accompanying` compares keys exactly.
    const key = /\bremind/i.test(text) ? undefined : /\b[A-Z]+-\d{4}-\d+\b/i.exec(text)?.[0].toUpperCase()
    const covering = key && (await task.step('records', 'Look up the invoice', () => accompanying(task, key)))
    if (covering) return { body: `${shown(covering)}\n\n---\n\n${end}`, whole: true }
    if (/^(each|all|every\w*|them|those)\b/i.test(order)) {
      const { companies, account, book } = task
      // The limit holds for each company by itself: with two companies, up to six customers are
      // taken.
      const late = await task.step('records', 'Read the open sales invoices', () =>
        companies.flatMap(({ id }) =>
          overdueOf(book, { companyIds: [id], locationIds: account.locationIds }).late.slice(0, REMINDERS),
        ),
      )
      // A customer without a contact or without anything to be reminded of drops out through the
      // empty array.
      const letters = late.flatMap(({ id }) => {
        const customer = book.contact(id)
        return (customer && reminder(task, customer)) ?? []
      })
      if (letters.length === 0) return { body: 'Nothing is overdue, so there is nobody to remind.' }
      return { body: [...letters.map(shown).join('\n\n---\n\n').split('\n\n'), '---', end].join('\n\n'), whole: true }
    }

    const { found, rest } = await task.step('records', 'Look up the customer', () => leadingCustomer(task, order))
    // Without a match, the name is taken to end at "about", a colon or a comma.
    const phrase =
      found.length > 0 ? order.slice(0, order.length - rest.length) : (order.split(/\babout\b|[:,]/)[0] ?? '')
    const who = phrase.trim().slice(0, 80) || askWho(task, 'Who is the e-mail for?', lastCustomers(task))
    const customer = chooseCustomer(task, found, who)
    const said =
      /\b(?:about|regarding|concerning|that|saying|to say)\b\s*(.+)/is.exec(rest)?.[1] ??
      (/\bthank/i.test(text) ? THANKS : '')
    // Thanks win over words about money, so "thank Acme for paying the invoice" doesn't turn into
    // a reminder.
    const owed = said !== THANKS && /\b(remind\w*|overdue|unpaid|pay\w*|owes?|invoices?|chase)\b/i.test(text)
    // The question is asked only when neither a debt nor a topic was mentioned. The reminder is
    // offered only if there would be something to put into it.
    const topic =
      owed || said !== ''
        ? said
        : task.ask({
            prompt: `What is the e-mail to ${customer.displayName} about?`.slice(0, 600),
            options: [...(reminder(task, customer) ? [{ label: PAYMENT }] : []), { label: THANKS }],
            custom: 'For example: the delivery on Thursday',
          })
    if (owed || topic === PAYMENT) {
      const letter = await task.step('records', 'Read what is open', () => reminder(task, customer))
      if (!letter)
        return { body: `${plain(customer.displayName)} owes us nothing, so there is nothing to remind them of.` }
      return { body: `${shown(letter)}\n\n---\n\n${end}`, whole: true }
    }
    return { body: `${shown(about(task, customer, topic))}\n\n---\n\n${end}`, whole: true }
  },
}
