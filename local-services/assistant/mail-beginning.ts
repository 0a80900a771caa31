// The mail that everybody finds at first, about records that are there.

import { createHash } from 'node:crypto'
import { invoicePdf } from '../business/invoice-pdf.ts'
import type { Contact, Purchase, Sale } from '../business/records.ts'
import { may } from '../contract.ts'
import type { World } from '../world.ts'
import type { Mail, Mailbox, MailLink } from './mail.ts'
import type { Owner } from './records.ts'
import { newAttachment } from './routes/common.ts'

/**
 * Counts for sales and purchases apart; late sales are looked for beyond it.
 */
const INVOICES = 45
const WITH_PDF = 8
const PRODUCTS = 8

/** The same at every start. */
const idOf = (text: string): string =>
  createHash('sha256')
    .update(text)
    .digest('hex')
    .replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, '$1-$2-4$3-8$4-$5')

/** Nothing has come from the future. */
const hoursAfter = (day: string, hours: number): string =>
  new Date(Math.min(Date.now(), Date.parse(`${day}T09:00:00Z`) + hours * 3_600_000)).toISOString()

/**
 * Picks the sales and purchases that the account may see, turns them into letters by their
 * position in the list, and sorts everything by time. Positions decide who answers, asks or
 * bounces, so the same book gives the same mix. A helper that can't make a letter gives an empty
 * list, which flattening drops.
 */
export const firstMail = (world: World, owner: Owner, mailboxes: readonly Mailbox[]): Mail[] => {
  const { book } = world.business
  const account = world.account(owner.person, owner.service)
  // Days compare as text, so the year must come first. Customers without an address are left out
  // here because `waiting` goes by position: one that yielded no letter would use up one of its
  // four states.
  const isLate = (one: Sale) =>
    one.paid < one.total && one.dueDate < book.today && Boolean(book.contact(one.customerId)?.email)
  const mine = (one: Sale | Purchase) => !one.draft && account.locationIds.includes(one.locationId)

  const letter = (
    name: string,
    contact: Contact,
    link: MailLink,
    sent: Pick<Mail, 'role' | 'direction' | 'subject' | 'body' | 'createdAt'> & Partial<Mail>,
  ): Mail | [] => {
    // A POS business has a single mailbox, with the role of sales, so its suppliers' bills land
    // there too. With no mailbox at all, nothing is written.
    const mailbox = mailboxes.find(({ role }) => role === sent.role) ?? mailboxes[0]
    if (!mailbox || contact.email === '') return []
    const them = { name: contact.displayName, email: contact.email }
    const us = { name: mailbox.label, email: mailbox.address }
    const incoming = sent.direction === 'incoming'
    // `sent` is spread last, so what a caller gives wins over the defaults: a bounced invoice
    // replaces `status`, `sentAt` and `failedAt`. The id hashes name, link and user; where several
    // sales can lead to one customer or item, the name carries the sale's key to keep the ids
    // apart.
    return {
      id: idOf(`${name} ${link.doctype} ${link.key} ${owner.userId}`),
      accountKey: mailbox.key,
      status: incoming ? 'received' : 'sent',
      from: [incoming ? them : us],
      to: [incoming ? us : them],
      attachments: [],
      sentAt: sent.createdAt,
      failedAt: null,
      outbox: false,
      link,
      ...sent,
    }
  }

  /** One in each state in which a message can lie in the Outbox. */
  const waiting = (sale: Sale, at: number): Mail | [] => {
    // Position 0 is a draft, 1 queued, 2 uncertain, 3 cancelled. From 4 on there is no status and
    // so no letter: at most four reminders, however many sales are late.
    const status = (['draft', 'queued', 'uncertain', 'cancelled'] as const)[at]
    const customer = book.contact(sale.customerId)
    if (!status || !customer) return []
    // Counting starts at 09:00 UTC, so 25 hours give 10:00 on the day after the due date, or now
    // if that is still to come.
    const createdAt = hoursAfter(sale.dueDate, 25)
    const link = { doctype: 'Customer', key: customer.key, entity: 'customer', id: customer.id } as const
    return letter(`waiting ${sale.key}`, customer, link, {
      role: 'sales',
      direction: 'outgoing',
      subject: `Reminder: invoice ${sale.key}`,
      body: `Dear ${customer.displayName},\n\nthis is a reminder of invoice ${sale.key}. It was due on ${sale.dueDate}.`,
      createdAt,
      status,
      sentAt: null,
      cancelledAt: status === 'cancelled' ? hoursAfter(sale.dueDate, 26) : undefined,
      cc: [{ name: account.fullName, email: account.email }],
      outbox: true,
    })
  }

  const aboutSale = (sale: Sale, at: number): Mail[] => {
    const customer = book.contact(sale.customerId)
    if (!customer) return []
    const link = {
      doctype: 'Sales Invoice',
      key: sale.key,
      entity: 'invoice',
      id: sale.id,
      transaction: 'sell',
    } as const
    // A function, so that a PDF is drawn up only for the sales that attach one.
    const pdf = () => newAttachment(owner, `${sale.key}.pdf`, 'application/pdf', invoicePdf(book, sale))
    // The third invoice fails six minutes after it was written: 1.1 hours against 1.
    const bounced = at === 2
    const sent = hoursAfter(sale.date, 1)
    // Position 0 gives all three letters, 3 an invoice and its answer, 4 an invoice and a
    // question, 1 the invoice alone. The question is dated 20 hours before 09:00, so at 13:00 on
    // the day before the sale.
    return [
      letter('invoice', customer, link, {
        role: 'sales',
        direction: 'outgoing',
        subject: `Sales Invoice ${sale.key}`,
        body: `Dear ${customer.displayName},\n\nPlease find the invoice of ${sale.date} attached. It is due on ${sale.dueDate}.`,
        createdAt: sent,
        attachments: at < WITH_PDF ? [pdf()] : [],
        outbox: at < WITH_PDF,
        ...(bounced && { status: 'failed', sentAt: null, failedAt: hoursAfter(sale.date, 1.1) }),
      }),
      at % 3 === 0 && !bounced
        ? letter('answer', customer, link, {
            role: 'sales',
            direction: 'incoming',
            subject: `Re: Sales Invoice ${sale.key}`,
            body: 'Thank you, we have received it. The payment goes out with our next run.',
            createdAt: hoursAfter(sale.date, 5),
          })
        : [],
      at % 4 === 0
        ? letter(
            `question ${sale.key}`,
            customer,
            {
              ...link,
              doctype: 'Customer',
              key: customer.key,
              entity: 'customer',
              id: customer.id,
              transaction: undefined,
            },
            {
              role: 'sales',
              direction: 'incoming',
              subject: 'Delivery times',
              body: 'Hello,\n\nhow long does a delivery take at the moment if we order this week?',
              createdAt: hoursAfter(sale.date, -20),
            },
          )
        : [],
    ].flat()
  }

  const aboutPurchase = (purchase: Purchase, at: number): Mail[] => {
    const supplier = book.contact(purchase.supplierId)
    if (!supplier) return []
    const link = { doctype: 'Purchase Invoice', key: purchase.key, entity: 'invoice', id: purchase.id } as const
    // Positions 0, 5, 10 and so on add a price list to the bill, dated 15:00 on the next day.
    return [
      letter(
        'bill',
        supplier,
        { ...link, transaction: 'purchase' },
        {
          role: 'accounting',
          direction: 'incoming',
          subject: `Invoice ${purchase.reference || purchase.key}`,
          body: `Hello,\n\nhere is our invoice of ${purchase.date}. Please pay it by ${purchase.dueDate}.`,
          createdAt: hoursAfter(purchase.date, 2),
        },
      ),
      at % 5 === 0
        ? letter(
            `prices ${purchase.key}`,
            supplier,
            { doctype: 'Supplier', key: supplier.key, entity: 'supplier', id: supplier.id },
            {
              role: 'accounting',
              direction: 'incoming',
              subject: 'New price list',
              body: 'Hello,\n\nour new prices are valid from the first of next month.',
              createdAt: hoursAfter(purchase.date, 30),
            },
          )
        : [],
    ].flat()
  }

  // Filtering comes before the cut, so sales of other locations don't use up the 45.
  const sales = may(account, 'sales', 'sell.view') ? book.sales.filter(mine).slice(0, INVOICES) : []
  // `sales` is also empty when the person may not see any, so this keeps late ones from slipping
  // past that check.
  const late = sales.length === 0 ? [] : book.sales.filter(one => mine(one) && isLate(one))
  const purchases = may(account, 'purchases', 'purchase.view') ? book.purchases.filter(mine).slice(0, INVOICES) : []
  const lines = may(account, 'inventory', 'product.view') ? sales.slice(0, PRODUCTS) : []
  const aboutProducts = lines.flatMap(sale => {
    const product = book.productOf(sale.lines[0]?.variantId ?? 0)
    const customer = book.contact(sale.customerId)
    if (!product || !customer) return []
    return letter(
      `item ${sale.key}`,
      customer,
      { doctype: 'Item', key: product.key, entity: 'item', id: product.id },
      {
        role: 'sales',
        direction: 'incoming',
        subject: `Is “${product.name}” in stock?`,
        body: `Hello,\n\nwe would take ten more of “${product.name}”. Do you have them?`,
        createdAt: hoursAfter(sale.date, 3),
      },
    )
  })
  // The times are all UTC in one format, so text order is time order. `MailStore` puts new mail in
  // front and relies on this order.
  return [
    ...sales.flatMap(aboutSale),
    ...late.flatMap(waiting),
    ...purchases.flatMap(aboutPurchase),
    ...aboutProducts,
  ].sort((left, right) => right.createdAt.localeCompare(left.createdAt))
}
