// Each kind of record as a row.

import { found } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { moneyNumber, priceNumber } from '../../business/money.ts'
import type { CompanyBook, Contact, Expense, Payment, Project, Purchase, Sale } from '../../business/records.ts'
import { siteInvalid } from '../../contract.ts'
import {
  type Call,
  customersSought,
  type Item,
  kindOf,
  need,
  needContact,
  numberedPageOf,
  pageOf,
  periodOf,
  places,
  statusOf,
  unlessZero,
} from './common.ts'
import {
  archiveActions,
  balanceOf,
  DOMAIN_PERMISSIONS,
  imageOf,
  isArchivedItem,
  isDomain,
  itemKey,
  itemStatus,
  itemTitle,
  progressOf,
  titled,
  visible,
} from './visible-records.ts'

/**
 * Decides whether an invoice belongs under the chosen view. A blank view or 'all' keeps drafts
 * too, and every other view drops them first, so a draft is never counted as paid or due.
 */
const invoiceView = (book: Book, view: string, one: Sale | Purchase): boolean => {
  if (view === '' || view === 'all') return true
  if (one.draft) return false
  // Reaching the total is enough, so an invoice with a total of 0 and nothing paid counts as paid.
  if (view === 'paid') return one.paid >= one.total
  // An invoice due today is already due. With 40 paid of 100 it shows under 'due' from its due
  // date onwards, and before that under the remaining view. A fully paid one shows under neither.
  const due = one.dueDate <= book.today
  return one.paid < one.total && (view === 'due' ? due : !due)
}

/**
 * Sales and purchases share one filter and one row, and the presence of customerId is what tells
 * them apart. A purchase must therefore never carry that property.
 */
const contactIdOf = (one: Sale | Purchase): number => ('customerId' in one ? one.customerId : one.supplierId)

/**
 * The contact may be missing, in which case title and email are blank rather than the row failing.
 * The location's name stands in as subtitle when the invoice has no reference. Amounts are
 * converted with the currency of the invoice's own company.
 */
const invoiceRow = (book: Book, one: Sale | Purchase) => {
  const company = book.company(one.companyId)
  const contact = book.contact(contactIdOf(one))
  return {
    id: one.key,
    title: contact?.displayName ?? '',
    subtitle: one.reference || book.locationName(one.locationId),
    date: one.date,
    status: statusOf(book, one),
    amount: moneyNumber(one.total, company.currency),
    currency: company.currency,
    metadata: {
      email: contact?.email ?? '',
      company: company.name,
      dueDate: one.dueDate,
      outstanding: moneyNumber(one.total - one.paid, company.currency),
    },
  }
}

/**
 * The Set names each expense type once, in the order of first appearance: lines of Travel, Meals,
 * Travel give "Travel, Meals".
 */
const expenseRow = (book: Book, one: Expense) => {
  const { currency, name } = book.company(one.companyId)
  return {
    id: one.key,
    title: book.staffName(one.staffId),
    subtitle: [...new Set(one.lines.map(line => line.type))].join(', '),
    date: one.date,
    status: statusOf(book, one),
    amount: moneyNumber(one.total, currency),
    currency,
    metadata: { company: name },
  }
}

/**
 * Payments have no draft state here, so the status is fixed. Without a reference of its own, a
 * payment shows the key of the document it settles.
 */
const paymentRow = (book: Book, one: Payment) => {
  const { currency, name } = book.company(one.companyId)
  const paymentType = one.direction === 'in' ? 'Receive' : 'Pay'
  return {
    id: one.key,
    title: book.partyName(one),
    subtitle: paymentType,
    date: one.date,
    status: 'Submitted',
    amount: moneyNumber(one.amount, currency),
    currency,
    metadata: {
      paymentType,
      partyType: titled(one.party.kind),
      party: book.partyName(one),
      company: name,
      reference: one.reference || one.document.key,
      modeOfPayment: one.method,
    },
  }
}

/**
 * Builds the row for either a whole product or one of its variants; a null variant means the whole
 * product. The quantity is left out when the product doesn't track stock, and a price is left out
 * only when null or undefined, so a price of 0 still shows.
 */
const itemRow = ({ book, account }: Call, item: Item, locationIds: readonly number[]) => {
  const { product: one, variant } = item
  // A whole product is priced by its first variant, which may not exist, hence the optional access
  // below.
  const priced = variant ?? one.variants[0]
  // Only the given locations count: 3 in one and 4 in another make 7, and an empty list makes 0
  // for a variant.
  const quantity = variant
    ? locationIds.reduce((sum, id) => sum + book.quantityAt(variant.id, id), 0)
    : book.stockOf(one, locationIds)
  const { currency } = book.company(one.companyId)
  return {
    id: itemKey(item),
    title: itemTitle(book, item),
    subtitle: one.category,
    status: itemStatus(book, item, locationIds),
    archived: isArchivedItem(item),
    // A form is switched off in its own editor.
    actions: variant ? { canArchive: false, canRestore: false } : archiveActions(account, one.archived),
    ...(one.tracksStock ? { quantity } : {}),
    currency,
    image: imageOf(one),
    metadata: {
      sku: itemKey(item),
      category: one.category,
      stockUom: one.unit,
      isStockItem: one.tracksStock ? 1 : 0,
      ...(priced?.cost == null ? {} : { buyingPrice: priceNumber(priced.cost) }),
      ...(priced?.price == null ? {} : { sellingPrice: priceNumber(priced.price) }),
    },
  }
}

/**
 * Shared with the project workspace. The progress figures are spread in last, so a field of the
 * same name from progressOf would replace one set above.
 */
export const projectSummary = (book: Book, one: Project) => ({
  id: one.key,
  name: one.name,
  status: one.status,
  priority: one.priority,
  startDate: one.start,
  endDate: one.end,
  company: book.company(one.companyId).name,
  ...progressOf(book, one),
})

/**
 * Carries no amount, and takes its date from the project's end rather than its start.
 */
const projectRow = (book: Book, one: Project) => {
  const { currency, name } = book.company(one.companyId)
  return {
    id: one.key,
    title: one.name,
    subtitle: book.contactName(one.customerId),
    date: one.end,
    status: one.status,
    currency,
    metadata: {
      customer: book.contactName(one.customerId),
      company: name,
      priority: one.priority,
      percentComplete: progressOf(book, one).percentComplete,
    },
  }
}

/**
 * The name doubles as the id because recordDetail finds a company by its name.
 */
const companyRow = (company: CompanyBook) => ({
  id: company.name,
  title: company.name,
  subtitle: company.country,
  status: 'Active',
  currency: company.currency,
  metadata: { abbr: company.abbr, taxId: company.taxId },
})

/**
 * Checks the domain and its permissions before reading any rows, then filters by place, period and
 * search as far as the domain has them, and turns only the requested page into rows. Each branch
 * returns, so the order below matters only for the last one.
 */
export const listRecords = (call: Call) => {
  const { book, args, account } = call
  const domain = args.needed('domain')
  if (!isDomain(domain)) throw siteInvalid(`There is no list of ${domain}`)
  need(account, ...DOMAIN_PERMISSIONS[domain])
  const search = args.text('search')
  const { companyIds, locationIds } = places(call)
  // Company and location must both be in scope; a record in a permitted company but at another
  // location is left out.
  const here = (one: { companyId: number; locationId: number }) =>
    companyIds.includes(one.companyId) && locationIds.includes(one.locationId)
  // Giving either end is enough to switch the date filter on, and null means records of any date.
  const period = args.has('from') || args.has('to') ? periodOf(args) : null
  // Both ends are included, so a record dated on the last day of the period stays in.
  const dated = (one: { date: string }) => period === null || (one.date >= period.from && one.date <= period.to)
  // When this yields null or undefined, the invoice filter below falls back to true and keeps
  // every contact.
  const customers = customersSought(call)
  const view = args.text('invoice_view')

  if (domain === 'sales' || domain === 'purchases') {
    // The domain doubles as the property name on the book, which is why these two names must stay
    // equal to its fields.
    const invoices: readonly (Sale | Purchase)[] = book[domain]
    const rows = invoices.filter(
      one =>
        here(one) &&
        dated(one) &&
        invoiceView(book, view, one) &&
        (customers?.includes(contactIdOf(one)) ?? true) &&
        found(search, one.key, one.reference, book.contactName(contactIdOf(one))),
    )
    return pageOf(args, rows, one => invoiceRow(book, one))
  }
  if (domain === 'expenses') {
    const rows = book.expenses.filter(
      one =>
        here(one) &&
        dated(one) &&
        found(search, one.key, book.staffName(one.staffId), ...one.lines.map(line => line.type)),
    )
    return pageOf(args, rows, one => expenseRow(book, one))
  }
  if (domain === 'wallet') {
    const rows = book.payments.filter(
      one =>
        here(one) &&
        dated(one) &&
        found(search, one.key, one.reference, one.document.key, book.partyName(one), one.method),
    )
    return pageOf(args, rows, one => paymentRow(book, one))
  }
  if (domain === 'inventory') {
    // The flag picks one side: a list holds archived items or active ones, never both.
    const archived = args.flag('archived')
    const rows = visible
      .inventory(call)
      .filter(
        one =>
          companyIds.includes(one.product.companyId) &&
          isArchivedItem(one) === archived &&
          one.product.locationIds.some(id => locationIds.includes(id)) &&
          found(search, itemTitle(book, one), itemKey(one), one.product.category),
      )
    // The rows get the same locations the filter used, so a quantity never includes stock from a
    // place outside the request.
    return numberedPageOf(args, rows, one => itemRow(call, one, locationIds))
  }
  if (domain === 'projects') {
    // Projects are narrowed by company and search alone; the location, period and invoice view
    // have no effect here.
    const rows = book.projects.filter(
      one => companyIds.includes(one.companyId) && found(search, one.key, one.name, book.contactName(one.customerId)),
    )
    return pageOf(args, rows, one => projectRow(book, one))
  }
  // Whatever domain is left lists the companies in scope. A new domain needs its own branch above,
  // or it would end up here.
  const rows = companyIds.map(id => book.company(id)).filter(one => found(search, one.name, one.abbr))
  // There are so few that nobody counts them.
  return { records: pageOf(args, rows, companyRow).records }
}

/**
 * Blank parts are skipped so that no stray commas appear: a first line, no second line and a city
 * give just "line, city".
 */
const addressText = ({ address }: Contact): string =>
  [address.line1, address.line2, address.city, address.state, address.country].filter(part => part !== '').join(', ')

/**
 * Lists contacts of one kind after checking the permission for that kind. A contact without a
 * company is shared and appears whatever companies are asked for. The archived flag narrows
 * suppliers only; customers appear either way and carry their state in the disabled field.
 */
export const contactList = (call: Call) => {
  const { book, args, account } = call
  const kind = kindOf(args)
  needContact(account, kind)
  const { companyIds } = places(call)
  const archived = args.flag('archived')
  const search = args.text('search')
  const rows = book.contacts.filter(
    one =>
      one.kind === kind &&
      (one.companyId === null || companyIds.includes(one.companyId)) &&
      (kind === 'customer' || one.archived === archived) &&
      found(search, one.displayName, one.key, one.email, one.mobile),
  )
  return pageOf(args, rows, one => {
    // A shared contact has no currency of its own, so its balance is given in that of the first
    // company in scope.
    const { currency } = book.company(one.companyId ?? companyIds[0] ?? 0)
    return {
      id: one.key,
      kind,
      name: one.displayName,
      email: one.email || undefined,
      phone: one.mobile || undefined,
      address: addressText(one) || undefined,
      taxId: one.taxId || undefined,
      balance: unlessZero(moneyNumber(balanceOf(book, one), currency)),
      currency,
      disabled: one.archived,
      ...(kind === 'supplier'
        ? { archived: one.archived, actions: { canArchive: !one.archived, canRestore: one.archived } }
        : {}),
    }
  })
}
