// Invoices, sales drafts, purchases, expenses and payments.

import type { Hono } from 'hono'
import { found, seesPlace } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { addDays } from '../../business/days.ts'
import { inShift } from '../../business/figures.ts'
import { moneyText, priceOf, priceText } from '../../business/money.ts'
import { paidPrice } from '../../business/pricing.ts'
import type { Contact, Document, Expense, Line, Payment, Purchase, Sale } from '../../business/records.ts'
import { byClientId, deleteSale, type SaleInput, saveSale } from '../../business/writes/index.ts'
import { type Account, may, type Permission, type PosEnv, posForbidden, posInvalid, posPage } from '../../contract.ts'
import { answer, Body, companyOf, have, idOf, moment, type PosContext, placesOf, windowOf } from './common.ts'
import { version } from './version.ts'

const ALL_SALES = ['invoice.view', 'sell.view', 'direct_sell.view'] as const
const OWN_SALES = ['view_own_sell_only', 'view_commission_agent_sell'] as const
const ALL_PURCHASES = ['purchase.view'] as const
const OWN_PURCHASES = ['view_own_purchase'] as const
const ALL_EXPENSES = ['expense.view', 'all_expense.access'] as const
const OWN_EXPENSES = ['view_own_expense'] as const

/** What the account may read of a list of documents: everything at its places, or only what it recorded itself. */
const readable = <T extends Document & { salesPersonId?: number | null }>(
  list: readonly T[],
  account: Account,
  all: readonly Permission[],
  own: readonly Permission[],
): T[] => {
  // Someone with one of neither list's rights is refused outright instead of getting an empty
  // list. The narrower rights in own are looked at only when the full ones are missing.
  const everything = may(account, ...all)
  if (!everything && !may(account, ...own)) throw posForbidden()
  // The place limits even those who may read everything. For the others a document must also carry
  // their id, as createdBy or as salesPersonId; where salesPersonId is null or absent, only
  // createdBy can match.
  return list.filter(
    one => seesPlace(account, one) && (everything || one.createdBy === account.id || one.salesPersonId === account.id),
  )
}

export const readableSales = (book: Book, account: Account): Sale[] =>
  readable(book.sales, account, ALL_SALES, OWN_SALES)
export const readablePurchases = (book: Book, account: Account): Purchase[] =>
  readable(book.purchases, account, ALL_PURCHASES, OWN_PURCHASES)
export const readableExpenses = (book: Book, account: Account): Expense[] =>
  readable(book.expenses, account, ALL_EXPENSES, OWN_EXPENSES)
export const readablePayments = (book: Book, account: Account): Payment[] => {
  // Payments have no narrower right for one's own records: without wallet.view nothing is listed,
  // and with it everything at the account's places is.
  if (!may(account, 'wallet.view')) throw posForbidden()
  return book.payments.filter(one => seesPlace(account, one))
}

/**
 * The order of the tests matters. With a total of 500, 500 paid gives "paid", 200 gives "partial"
 * and 0 gives "due"; a total of 0 with nothing paid is already "paid", because >= is tested first.
 * A draft has no status at all.
 */
const paymentStatus = (one: Document): string | null =>
  one.draft ? null : one.paid >= one.total ? 'paid' : one.paid > 0 ? 'partial' : 'due'

/**
 * Without a contact this returns undefined, so the callers can pass on a failed lookup as it is.
 */
const party = (contact: Contact | undefined) =>
  contact && {
    id: String(contact.id),
    type: contact.kind,
    name: contact.displayName,
    business_name: contact.partyType === 'Company' ? contact.displayName : null,
    email: contact.email || null,
    mobile: contact.mobile || null,
  }

/**
 * The members that sales, purchases and expenses have in common; each row spreads them first and
 * adds its own. Amounts are written in the currency of the document's own company, which need not
 * be the one the caller is working in.
 */
const shared = (book: Book, one: Document) => {
  const { currency } = book.company(one.companyId)
  return {
    id: String(one.id),
    reference: one.key,
    location_id: String(one.locationId),
    location_name: book.locationName(one.locationId),
    transaction_date: moment(one.date, one.time),
    payment_status: paymentStatus(one),
    total: moneyText(one.total, currency),
    revision: one.revision,
  }
}

/**
 * A line knows only its variant, so the product is found through it. When the lookup fails, the
 * names and product_id become empty strings and the line itself stays in the answer.
 */
const lineView = (book: Book, line: Line) => ({
  id: String(line.id),
  product_id: String(book.productOf(line.variantId)?.id ?? ''),
  variation_id: String(line.variantId),
  product_name: book.productOf(line.variantId)?.name ?? '',
  variation_name: book.variant(line.variantId)?.name ?? '',
  quantity: String(line.quantity),
  unit_name: line.uom,
})

const saleRow = (book: Book, sale: Sale) => ({
  ...shared(book, sale),
  status: sale.draft ? 'draft' : 'final',
  contact: party(book.contact(sale.customerId)),
})

/**
 * Extends the list row, so a sale looks the same in a list and by itself. The amount due is worked
 * out here from total and paid, not stored.
 */
const saleDetail = (book: Book, sale: Sale) => {
  const { currency } = book.company(sale.companyId)
  return {
    ...saleRow(book, sale),
    currency,
    tax_total: moneyText(sale.tax, currency),
    net_paid: moneyText(sale.paid, currency),
    amount_due: moneyText(sale.total - sale.paid, currency),
    notes: sale.remarks || null,
    base_version: version(sale),
    lines: sale.lines.map(line => {
      // paidPrice is taken as including tax, and the price before tax is worked back from it. At
      // 18 percent, 1180 becomes 1180 / 1.18 = 1000, while 1000 becomes 847.46 and is rounded to
      // 847, so adding the tax again may miss the full price by a fraction.
      const price = paidPrice(sale, line)
      return {
        ...lineView(book, line),
        unit_price: priceText(Math.round(price / (1 + sale.taxPercent / 100)), currency),
        unit_price_including_tax: priceText(price, currency),
        note: line.description || null,
      }
    }),
  }
}

/**
 * A purchase is either a draft or received; lifecycle and raw_status carry the same word, so a new
 * state has to be added to both.
 */
const purchaseRow = (book: Book, purchase: Purchase) => ({
  ...shared(book, purchase),
  lifecycle: purchase.draft ? 'draft' : 'received',
  raw_status: purchase.draft ? 'draft' : 'received',
  supplier_id: String(purchase.supplierId),
  supplier_name: book.contactName(purchase.supplierId),
  contact: party(book.contact(purchase.supplierId)),
})

const purchaseDetail = (book: Book, purchase: Purchase) => {
  const { currency } = book.company(purchase.companyId)
  return {
    ...purchaseRow(book, purchase),
    currency,
    notes: purchase.remarks || null,
    base_version: version(purchase),
    lines: purchase.lines.map(line => ({
      ...lineView(book, line),
      unit_cost_including_tax: priceText(line.rate, currency),
    })),
  }
}

/**
 * The category is put together from the types of the lines. The Set drops repeats and keeps the
 * order of first appearance: Travel, Food, Travel gives "Travel, Food".
 */
const expenseRow = (book: Book, expense: Expense) => ({
  ...shared(book, expense),
  lifecycle: expense.draft ? 'draft' : 'approved',
  raw_status: expense.draft ? 'draft' : 'approved',
  expense_category_name: [...new Set(expense.lines.map(line => line.type))].join(', '),
  contact_name: book.staffName(expense.staffId),
})

/**
 * Remarks come first, then the descriptions of the lines, with empty ones left out so that no
 * stray "; " appears. When all are empty, notes is an empty string, not null as for sales and
 * purchases.
 */
const expenseDetail = (book: Book, expense: Expense) => ({
  ...expenseRow(book, expense),
  currency: book.company(expense.companyId).currency,
  notes: [expense.remarks, ...expense.lines.map(line => line.description)].filter(text => text !== '').join('; '),
  base_version: version(expense),
})

/**
 * The other side of a payment is an employee or a contact. Employees are not among the contacts,
 * so their entry is built here with the same id, type and name members. The payment's own key
 * stands in for a missing reference, and a method such as "Credit Card" is sent as "credit_card"
 * beside its readable name.
 */
const paymentRow = (book: Book, payment: Payment) => {
  const { currency } = book.company(payment.companyId)
  const employee = { id: String(payment.party.id), type: 'employee', name: book.partyName(payment) }
  return {
    id: String(payment.id),
    reference: payment.reference || payment.key,
    direction: payment.direction,
    status: 'completed',
    amount: moneyText(payment.amount, currency),
    method: payment.method.toLowerCase().replaceAll(' ', '_'),
    method_name: payment.method,
    paid_at: moment(payment.date, payment.time),
    location_id: String(payment.locationId),
    contact: payment.party.kind === 'employee' ? employee : party(book.contact(payment.party.id)),
    account: { name: payment.account === 'cash' ? 'Cash till' : 'Bank account' },
    transaction: { id: String(payment.document.id), reference: payment.document.key },
  }
}

/**
 * Keeps what lies in the asked window and in the asked shift. Dates are compared as text, both
 * ends included, which works only while both sides are written year first with fixed width.
 */
const byShift = <T extends { date: string; time: string }>(book: Book, context: PosContext, list: T[]): T[] => {
  const window = windowOf(context)
  const id = context.req.query('shift_id')
  const shift = companyOf(book, context).shifts.find(one => String(one.id) === id)
  // Only an absent shift_id means no shift. An unknown or an empty one is an error, so a mistyped
  // id does not quietly list every shift.
  if (id !== undefined && !shift) throw posInvalid({ shift_id: ['This shift was not found.'] })
  return list.filter(
    one => (window === null || (one.date >= window.from && one.date <= window.to)) && inShift(shift, one.time),
  )
}

/** Papers are entered some days after the date that they bear, and a period means these days. */
const byEntry = <T extends { date: string }>(context: PosContext, list: T[]): T[] => {
  // The window is held against the date plus three days: a window from the 10th to the 12th
  // returns papers dated from the 7th to the 9th. Without a window nothing is dropped.
  const window = windowOf(context)
  const isWithin = (day: string) => window === null || (day >= window.from && day <= window.to)
  return list.filter(one => isWithin(addDays(one.date, 3)))
}

/**
 * Turns the request into what saveSale takes, for a new sale and for a changed draft. With stored
 * given, values that the request cannot carry are taken over from it.
 */
const readSale = (book: Book, context: PosContext, body: Body, stored?: Sale): SaleInput => {
  const company = companyOf(book, context)
  const input = {
    companyId: company.id,
    customerId: body.id('contact_id'),
    locationId: body.id('location_id'),
    date: body.day('transaction_date'),
    remarks: body.text('notes', 2000),
    lines: body.list('lines', line => ({
      variantId: line.id('variation_id'),
      quantity: line.decimal('quantity', 0),
      rate: priceOf(line.decimal('unit_price')),
      discountPercentage: 0,
      description: line.text('memo', 2000),
    })),
  }
  // Has to stand after the reads above and before their values are used for anything.
  body.check()
  if (!context.get('account').locationIds.includes(input.locationId))
    throw posInvalid({ location_id: ['This location is not available.'] })
  // The due date survives only while the sale's date stays the same; a new sale or a moved date
  // makes it due on that date. The reference would be lost on each change if it were not copied
  // from the stored draft. The tax template is the company's first one with tax included, or an
  // empty name if it has none.
  return {
    ...input,
    dueDate: stored?.date === input.date ? stored.dueDate : input.date,
    reference: stored?.reference ?? '',
    taxTemplate: company.taxTemplates.find(one => one.included)?.name ?? '',
    discountPercentage: 0,
  }
}

export const transactionRoutes = (app: Hono<PosEnv>, book: Book): void => {
  // Cuts the page first and builds views only for its rows, so the lookups of contacts and places
  // are not made for the whole list. Filters must therefore run before this.
  const list = <T>(context: PosContext, rows: readonly T[], view: (book: Book, one: T) => unknown) => {
    const page = posPage(rows, context.req.query(), context.get('business').currency)
    return { ...page, items: page.items.map(one => view(book, one)) }
  }
  /** The address is read once, not for every row. */
  const search = (context: PosContext) => {
    const query = context.req.query('q') ?? ''
    return (...texts: string[]) => found(query, ...texts)
  }
  const sales = (context: PosContext) => readableSales(book, context.get('account'))
  const saleFound = (context: PosContext) => {
    const matches = search(context)
    return (sale: Sale) => matches(sale.key, sale.reference, book.contactName(sale.customerId))
  }
  // Searches only what the account may read, so a sale hidden from it is answered like one that
  // does not exist. The draft flag keeps the two addresses apart: a final invoice is not found
  // under /sales/:id, and so can be neither changed nor deleted there.
  const sale = (context: PosContext, draft: boolean): Sale =>
    have(
      sales(context).find(one => one.id === idOf(context) && one.draft === draft),
      'sale',
    )

  // Drafts stand among the invoices, so that whoever has begun one finds it again.
  app.get(
    '/invoices',
    answer(context => list(context, byShift(book, context, sales(context)).filter(saleFound(context)), saleRow)),
  )
  app.get(
    '/invoices/:id{[0-9]+}',
    answer(context => saleDetail(book, sale(context, false))),
  )
  app.get(
    '/sales',
    answer(context =>
      list(
        context,
        sales(context)
          .filter(one => one.draft)
          .filter(saleFound(context)),
        saleRow,
      ),
    ),
  )
  // The :id routes accept digits only, so "options" is never taken for the id of a sale. The
  // create capability asks for the same rights as the POST below and has to change together with
  // it.
  app.get(
    '/sales/options',
    answer(context => {
      const account = context.get('account')
      const company = companyOf(book, context)
      return {
        currency: company.currency,
        locations: company.locations
          .filter(location => placesOf(context).includes(location.id))
          .map(({ id, name, code }) => ({ id: String(id), name, code })),
        capabilities: { sales: { create: may(account, 'sell.create', 'direct_sell.access') } },
      }
    }),
  )
  app.get(
    '/sales/:id{[0-9]+}',
    answer(context => saleDetail(book, sale(context, true))),
  )
  app.post(
    '/sales',
    answer(async context => {
      const account = context.get('account')
      if (!may(account, 'sell.create', 'direct_sell.access')) throw posForbidden()
      const body = await Body.read(context)
      const clientId = body.clientId()
      const input = readSale(book, context, body)
      // A clientId that was saved before returns that sale instead of making a second one, though
      // the repeated body must still pass readSale. Nothing is awaited between lookup and save, so
      // two requests with one clientId cannot both find it unused.
      const saved = byClientId(book.sales, clientId) ?? saveSale(book, account, { ...input, clientId })
      return { record: saleDetail(book, saved) }
    }, 201),
  )
  app.put(
    '/sales/:id{[0-9]+}',
    answer(async context => {
      if (!may(context.get('account'), 'sell.update', 'direct_sell.access')) throw posForbidden()
      const stored = sale(context, true)
      const body = await Body.read(context)
      // Holds the revision the client started from against the current one. It comes before
      // readSale, whose body.check() then follows it; the DELETE below reads no other fields and
      // calls check itself.
      body.fence('base_revision', stored.revision)
      const input = readSale(book, context, body, stored)
      return { record: saleDetail(book, saveSale(book, context.get('account'), input, stored)) }
    }),
  )
  app.delete(
    '/sales/:id{[0-9]+}',
    answer(async context => {
      if (!may(context.get('account'), 'sell.delete')) throw posForbidden()
      const stored = sale(context, true)
      const body = await Body.read(context)
      body.fence('base_revision', stored.revision)
      body.check()
      deleteSale(book, stored)
      return { id: String(stored.id), deleted: true }
    }),
  )

  /** What is only read here: as a list, and one by one. */
  const read = <T extends { id: number }>(
    kind: 'purchase' | 'expense' | 'payment',
    readable: (context: PosContext) => T[],
    textsOf: (one: T) => string[],
    row: (book: Book, one: T) => unknown,
    detail: (book: Book, one: T) => unknown,
  ) => {
    // The kind gives both addresses their plural, "purchase" becoming /purchases, and also names
    // the thing when one is not found.
    app.get(
      `/${kind}s`,
      answer(context => {
        const matches = search(context)
        const rows = readable(context).filter(one => matches(...textsOf(one)))
        return list(context, rows, row)
      }),
    )
    app.get(
      `/${kind}s/:id{[0-9]+}`,
      answer(context => {
        // Uses the same source as the list, with its rights and its period: a record outside a
        // window given with the request is not found here either.
        const one = readable(context).find(({ id }) => id === idOf(context))
        return detail(book, have(one, kind))
      }),
    )
  }
  read(
    'purchase',
    context => byEntry(context, readablePurchases(book, context.get('account'))),
    one => [one.key, one.reference, book.contactName(one.supplierId)],
    purchaseRow,
    purchaseDetail,
  )
  read(
    'expense',
    context => byEntry(context, readableExpenses(book, context.get('account'))),
    one => [one.key, book.staffName(one.staffId), ...one.lines.map(line => line.type)],
    expenseRow,
    expenseDetail,
  )
  read(
    'payment',
    context => {
      const payments = readablePayments(book, context.get('account'))
      // A shift is about the actual day and time of payment, so byShift compares the plain date,
      // while byEntry adds its three days. An empty shift_id counts as none here and never reaches
      // the error in byShift.
      return context.req.query('shift_id') ? byShift(book, context, payments) : byEntry(context, payments)
    },
    one => [one.key, one.reference, book.partyName(one), one.method],
    paymentRow,
    (_book, one) => ({ ...paymentRow(book, one), currency: book.company(one.companyId).currency }),
  )
}
