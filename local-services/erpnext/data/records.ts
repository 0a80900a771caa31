// What is asked of records: lists, details, figures, the stock's history and the search.

import { found, seesCompany } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { priceNumber } from '../../business/money.ts'
import { defaultPeriod, performanceOf } from '../../business/performance.ts'
import { may, siteForbidden, siteInvalid, siteNotFound } from '../../contract.ts'
import {
  type Call,
  contactNamed,
  itemNamed,
  kindOf,
  mayContact,
  method,
  need,
  needContact,
  pageOf,
  periodOf,
  places,
} from './common.ts'
import { contactList, listRecords } from './record-lists.ts'
import {
  companySheet,
  contactSheet,
  expenseSheet,
  paymentSheet,
  productSheet,
  projectSheet,
  purchaseSheet,
  saleSheet,
} from './record-sheets.ts'
import {
  byKey,
  DOMAIN_PERMISSIONS,
  expenseNamed,
  isDomain,
  itemKey,
  itemTitle,
  projectNamed,
  purchaseNamed,
  saleNamed,
  titled,
  visible,
} from './visible-records.ts'

/**
 * Finds one record by domain and name and hands it to the builder of its sheet. Contacts come
 * first because they are not a domain of their own: isDomain and the domain permissions apply only
 * after that branch.
 */
const recordDetail = (call: Call) => {
  const { book, args, account } = call
  const domain = args.needed('domain')
  const name = args.needed('name')
  if (domain === 'contacts') {
    // Without a kind both are tried, and the next step drops those the account may not see.
    // Someone permitted only suppliers searches suppliers and is refused only when no kind is
    // left.
    const kinds = args.has('contact_kind') ? [kindOf(args, 'contact_kind')] : (['customer', 'supplier'] as const)
    const permitted = kinds.filter(kind => mayContact(account, kind))
    if (permitted.length === 0) throw siteForbidden()
    const contact = book.contacts.find(one => permitted.includes(one.kind) && one.key === name)
    // A contact of a company the account doesn't see gets the same answer as one that doesn't
    // exist.
    if (!contact || !seesCompany(account, contact)) throw siteNotFound(`Contact ${name} not found`)
    return contactSheet(call, contact)
  }
  if (!isDomain(domain)) throw siteInvalid(`There are no records of ${domain}`)
  need(account, ...DOMAIN_PERMISSIONS[domain])
  if (domain === 'sales') return saleSheet(call, saleNamed(call, name))
  if (domain === 'purchases') return purchaseSheet(call, purchaseNamed(call, name))
  if (domain === 'expenses') return expenseSheet(call, expenseNamed(call, name))
  if (domain === 'projects') return projectSheet(call, projectNamed(call, name))
  if (domain === 'wallet') return paymentSheet(call, byKey(visible.wallet(call), name, 'Payment Entry'))
  if (domain === 'inventory') {
    const { product, variant } = itemNamed(call, name)
    // A single product is shown as a whole even when itemNamed returns its variant, because the
    // null is what makes its archive and delete actions available.
    return productSheet(call, product, product.type === 'single' ? null : variant)
  }
  // Searched among the account's own companies, so any other company is reported as not found.
  const company = account.companies.find(one => one.name === name)
  if (!company) throw siteNotFound(`Company ${name} not found`)
  return companySheet(book.company(company.id))
}

/**
 * Gathers the figures of one contact or one product. Every domain other than 'contacts' is treated
 * as inventory, with a null kind standing for an item.
 */
const performance = (call: Call) => {
  const { book, args, account } = call
  const name = args.needed('name')
  const contacts = args.needed('domain') === 'contacts'
  const kind = contacts ? kindOf(args, 'contact_kind') : null
  if (kind) needContact(account, kind)
  else need(account, 'inventory')
  // A name that leads to a variant still gives the figures of its whole product.
  const record = kind ? contactNamed(book, kind, name) : itemNamed(call, name).product
  if (!seesCompany(account, record)) throw siteNotFound(`${name} not found`)
  const asked = places(call)
  // A shared contact has no company, so the first one asked for is used.
  const companyId = record.companyId ?? asked.companyIds[0] ?? 0
  const scope = {
    // What belongs to one company has no figures in another.
    companyIds: asked.companyIds.includes(companyId) ? [companyId] : asked.companyIds.slice(0, 1),
    locationIds: asked.locationIds,
    ...(args.has('from') ? periodOf(args) : defaultPeriod(book)),
  }
  // True when the company has even one location outside the account's reach: with locations 1 and
  // 2 and access to 1 only, the figures are marked as limited.
  const limited = book.company(companyId).locations.some(one => !account.locationIds.includes(one.id))
  return performanceOf(book, { type: kind ?? 'item', id: record.id }, scope, one => one.key, name, limited)
}

/**
 * Lists the stock movements of an item line by line, needing both the inventory and the history
 * permission by name.
 */
const stockHistory = (call: Call) => {
  const { book, args, account } = call
  need(account, 'inventory', 'inventory_history')
  const { product, variant } = itemNamed(call, args.needed('name'))
  const { companyIds, locationIds } = places(call)
  // One movement can yield several rows, as each matching line becomes its own. A named variant
  // keeps only its own lines; otherwise all lines of the product count.
  const rows = book.movements
    .filter(one => companyIds.includes(one.companyId) && locationIds.includes(one.locationId))
    .flatMap(one =>
      one.lines
        .filter(line => (variant ? line.variantId === variant.id : line.productId === product.id))
        .map(line => ({ one, line })),
    )
  const voucher = {
    opening: 'Stock Reconciliation',
    sale: 'Sales Invoice',
    purchase: 'Purchase Invoice',
    transfer: 'Stock Entry',
  }
  // The line's position in the unfiltered movement makes the id unique: the third line of movement
  // 12 is "12:2", even when the other lines belong to other products.
  return pageOf(args, rows, ({ one, line }) => ({
    id: `${one.id}:${one.lines.indexOf(line)}`,
    date: one.date,
    time: one.time,
    voucherType: voucher[one.type],
    voucherNo: one.reference,
    quantity: line.quantity,
    balance: line.balance,
    valuationRate: priceNumber(line.cost),
    warehouse: book.locationName(one.locationId),
  }))
}

/**
 * Searches each area the account may see and returns one flat list.
 */
const globalSearch = (call: Call) => {
  const { book, args, account } = call
  const query = args.needed('query')
  if (query.length < 2) throw siteInvalid('Type at least two characters')
  const hits: { id: string; domain: string; doctype: string; title: string; subtitle: string }[] = []
  // Works for any list whose entries have a key. Only the key and the title are searched, so a
  // match in the subtitle alone finds nothing.
  const add = <T extends { key: string }>(
    domain: string,
    doctype: string,
    list: readonly T[],
    title: (one: T) => string,
    subtitle: (one: T) => string,
  ) => {
    // At most six hits are taken per call: nine matching sales give six.
    const matching = list.filter(one => found(query, one.key, title(one)))
    for (const one of matching.slice(0, 6))
      hits.push({ id: one.key, domain, doctype, title: title(one), subtitle: subtitle(one) })
  }
  // The order of these calls is the order of the results, and it decides what the final limit of
  // 30 cuts. Eight calls of six hits could give 48, and then expenses, payments and projects would
  // be lost first.
  for (const kind of ['customer', 'supplier'] as const)
    if (mayContact(account, kind))
      add(
        'contacts',
        titled(kind),
        book.contacts.filter(one => one.kind === kind && seesCompany(account, one)),
        one => one.displayName,
        one => one.email || one.key,
      )
  // Items are pairs of product and variant without a key of their own, so they are given one
  // before searching.
  if (may(account, 'inventory'))
    add(
      'inventory',
      'Item',
      visible.inventory(call).map(one => ({ key: itemKey(one), name: itemTitle(book, one) })),
      one => one.name,
      one => one.key,
    )
  if (may(account, 'sales'))
    add(
      'sales',
      'Sales Invoice',
      visible.sales(call),
      one => book.contactName(one.customerId),
      one => one.key,
    )
  if (may(account, 'purchases'))
    add(
      'purchases',
      'Purchase Invoice',
      visible.purchases(call),
      one => book.contactName(one.supplierId),
      one => one.key,
    )
  if (may(account, 'expenses'))
    add(
      'expenses',
      'Expense Claim',
      visible.expenses(call),
      one => book.staffName(one.staffId),
      one => one.key,
    )
  if (may(account, 'wallet'))
    add(
      'wallet',
      'Payment Entry',
      visible.wallet(call),
      one => book.partyName(one),
      one => one.key,
    )
  if (may(account, 'projects'))
    add(
      'projects',
      'Project',
      visible.projects(call),
      one => one.name,
      one => one.status,
    )
  // The workspace keeps more than the application has pages for.
  return [{ id: 'NOTE-1', domain: 'notes', doctype: 'Note', title: query }, ...hits.slice(0, 30)]
}

/**
 * Every method here answers a GET; changes to records don't belong in this set.
 */
export const recordMethods = (book: Book) => ({
  list_records: method(book, 'GET', listRecords),
  contact_list: method(book, 'GET', contactList),
  record_detail: method(book, 'GET', recordDetail),
  record_performance: method(book, 'GET', performance),
  product_stock_history: method(book, 'GET', stockHistory),
  global_search: method(book, 'GET', globalSearch),
})
