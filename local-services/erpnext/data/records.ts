// Lists, details and the search: each kind of record as a row and as a sheet of fields.

import { found, seesCompany, seesPlace } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { stockState } from '../../business/figures.ts'
import { moneyNumber, priceNumber } from '../../business/money.ts'
import { defaultPeriod, performanceOf } from '../../business/performance.ts'
import type {
  CompanyBook,
  Contact,
  Expense,
  Payment,
  Product,
  Project,
  Purchase,
  Sale,
  Variant,
} from '../../business/records.ts'
import { isLinkedContact, isLinkedProduct } from '../../business/writes.ts'
import { type Account, may, siteForbidden, siteInvalid, siteNotFound } from '../../contract.ts'
import {
  type Call,
  contactNamed,
  customerNamed,
  itemNamed,
  kindOf,
  mayContact,
  method,
  need,
  needContact,
  pageOf,
  periodOf,
  places,
  statusOf,
} from './common.ts'

type FieldType = 'Data' | 'Date' | 'Currency' | 'Float' | 'Int' | 'Check'
type Value = string | number | boolean | null

interface Sheet {
  id: string
  domain: string
  doctype: string
  title: string
  status: string
  docstatus?: 0 | 1
  currency: string
  fields: { field: string; label: string; value: Value; type: FieldType; currency?: string }[]
  lineItems: Record<string, Value>[]
  actions: Record<string, boolean>
  metadata?: Record<string, Value>
}

const actions = (given: Record<string, boolean>): Record<string, boolean> => ({
  canEdit: false,
  canDelete: false,
  canSubmit: false,
  canPrint: false,
  ...given,
})

/** Fields without a value are left out. */
const fieldsOf = (
  currency: string,
  list: readonly (readonly [field: string, label: string, value: Value, type?: FieldType])[],
): Sheet['fields'] =>
  list.flatMap(([field, label, value, type = 'Data']) =>
    value === '' || value === null ? [] : [{ field, label, value, type, ...(type === 'Currency' ? { currency } : {}) }],
  )

const titled = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1)

export const imageOf = (product: Product): string | undefined =>
  product.image ? `data:${product.image.type};base64,${product.image.base64}` : undefined

// ---- What an account may see ---------------------------------------------------------------------------------------

const visible = {
  sales: ({ book, account }: Call): Sale[] => book.sales.filter(one => seesPlace(account, one)),
  purchases: ({ book, account }: Call): Purchase[] => book.purchases.filter(one => seesPlace(account, one)),
  expenses: ({ book, account }: Call): Expense[] => book.expenses.filter(one => seesPlace(account, one)),
  wallet: ({ book, account }: Call): Payment[] => book.payments.filter(one => seesPlace(account, one)),
  projects: ({ book, account }: Call): Project[] => book.projects.filter(one => seesCompany(account, one)),
  inventory: ({ book, account }: Call): Product[] => book.products.filter(one => seesCompany(account, one)),
}

const DOMAIN_PERMISSIONS = {
  sales: ['dashboard', 'sales'],
  purchases: ['dashboard', 'purchases'],
  expenses: ['dashboard', 'expenses'],
  inventory: ['inventory'],
  projects: ['projects'],
  wallet: ['wallet'],
  settings: ['companies'],
} as const

type Domain = keyof typeof DOMAIN_PERMISSIONS

const isDomain = (name: string): name is Domain => Object.hasOwn(DOMAIN_PERMISSIONS, name)

const byKey = <T extends { key: string }>(list: readonly T[], name: string, what: string): T => {
  const record = list.find(one => one.key === name)
  if (!record) throw siteNotFound(`${what} ${name} not found`)
  return record
}

export const saleNamed = (call: Call, name: string): Sale => byKey(visible.sales(call), name, 'Sales Invoice')
export const purchaseNamed = (call: Call, name: string): Purchase =>
  byKey(visible.purchases(call), name, 'Purchase Invoice')
export const expenseNamed = (call: Call, name: string): Expense => byKey(visible.expenses(call), name, 'Expense Claim')
export const projectNamed = (call: Call, name: string): Project => byKey(visible.projects(call), name, 'Project')

// ---- Lists ---------------------------------------------------------------------------------------------------------

const invoiceView = (book: Book, view: string, one: Sale | Purchase): boolean => {
  if (view === '' || view === 'all') return true
  if (one.draft) return false
  if (view === 'paid') return one.paid >= one.total
  const due = one.dueDate <= book.today
  return one.paid < one.total && (view === 'due' ? due : !due)
}

const contactIdOf = (one: Sale | Purchase): number => ('customerId' in one ? one.customerId : one.supplierId)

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

const productStatus = (book: Book, product: Product, locationIds: readonly number[]): string => {
  if (product.archived) return 'Inactive'
  const state = stockState(book, product.id, locationIds)
  return state === 'low' || state === 'out' ? 'Low stock' : 'Active'
}

const productRow = ({ book, account }: Call, one: Product, locationIds: readonly number[]) => {
  const first = one.variants[0]
  const { currency } = book.company(one.companyId)
  return {
    id: one.key,
    title: one.name,
    subtitle: one.category,
    status: productStatus(book, one, locationIds),
    archived: one.archived,
    actions: archiveActions(account, one.archived),
    ...(one.tracksStock ? { quantity: book.stockOf(one, locationIds) } : {}),
    currency,
    image: imageOf(one),
    metadata: {
      sku: one.key,
      category: one.category,
      stockUom: one.unit,
      isStockItem: one.tracksStock ? 1 : 0,
      ...(first?.cost == null ? {} : { buyingPrice: priceNumber(first.cost) }),
      ...(first?.price == null ? {} : { sellingPrice: priceNumber(first.price) }),
    },
  }
}

const archiveActions = (account: Account, archived: boolean) => ({
  canArchive: may(account, 'inventory') && !archived,
  canRestore: may(account, 'inventory') && archived,
})

const progressOf = (book: Book, project: Project) => {
  const tasks = book.tasks.filter(task => task.projectId === project.id)
  const completed = tasks.filter(task => task.status === 'Completed').length
  const open = tasks.filter(task => task.status !== 'Completed')
  return {
    percentComplete: tasks.length === 0 ? 0 : Math.round((completed / tasks.length) * 100),
    taskCount: tasks.length,
    completedCount: completed,
    overdueCount: open.filter(task => task.end < book.today).length,
  }
}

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

const companyRow = (company: CompanyBook) => ({
  id: company.name,
  title: company.name,
  subtitle: company.country,
  status: 'Active',
  currency: company.currency,
  metadata: { abbr: company.abbr, taxId: company.taxId },
})

const listRecords = (call: Call) => {
  const { book, args, account } = call
  const domain = args.needed('domain')
  if (!isDomain(domain)) throw siteInvalid(`There is no list of ${domain}`)
  need(account, ...DOMAIN_PERMISSIONS[domain])
  const search = args.text('search')
  const { companyIds, locationIds } = places(call)
  const here = (one: { companyId: number; locationId: number }) =>
    companyIds.includes(one.companyId) && locationIds.includes(one.locationId)
  const period = args.has('from') || args.has('to') ? periodOf(args) : null
  const dated = (one: { date: string }) => period === null || (one.date >= period.from && one.date <= period.to)
  const customer = args.text('customer') === '' ? null : customerNamed(book, args.text('customer')).id
  const view = args.text('invoice_view')

  if (domain === 'sales' || domain === 'purchases') {
    const invoices: readonly (Sale | Purchase)[] = book[domain]
    const rows = invoices.filter(
      one =>
        here(one) &&
        dated(one) &&
        invoiceView(book, view, one) &&
        (customer === null || contactIdOf(one) === customer) &&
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
    const archived = args.flag('archived')
    const rows = book.products.filter(
      one =>
        companyIds.includes(one.companyId) &&
        one.archived === archived &&
        one.locationIds.some(id => locationIds.includes(id)) &&
        found(search, one.name, one.key, one.category, ...one.variants.map(variant => variant.key)),
    )
    return pageOf(args, rows, one => productRow(call, one, locationIds))
  }
  if (domain === 'projects') {
    const rows = book.projects.filter(
      one => companyIds.includes(one.companyId) && found(search, one.key, one.name, book.contactName(one.customerId)),
    )
    return pageOf(args, rows, one => projectRow(book, one))
  }
  const rows = companyIds.map(id => book.company(id)).filter(one => found(search, one.name, one.abbr))
  return pageOf(args, rows, companyRow)
}

const balanceOf = (book: Book, contact: Contact): number => {
  const documents =
    contact.kind === 'customer'
      ? book.sales.filter(one => one.customerId === contact.id)
      : book.purchases.filter(one => one.supplierId === contact.id)
  return documents.reduce((sum, one) => (one.draft ? sum : sum + one.total - one.paid), contact.openingBalance)
}

const addressText = ({ address }: Contact): string =>
  [address.line1, address.line2, address.city, address.state, address.country].filter(part => part !== '').join(', ')

const contactList = (call: Call) => {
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
    const { currency } = book.company(one.companyId ?? companyIds[0] ?? 0)
    return {
      id: one.key,
      kind,
      name: one.displayName,
      email: one.email || undefined,
      phone: one.mobile || undefined,
      address: addressText(one) || undefined,
      taxId: one.taxId || undefined,
      balance: moneyNumber(balanceOf(book, one), currency),
      currency,
      disabled: one.archived,
      ...(kind === 'supplier'
        ? { archived: one.archived, actions: { canArchive: !one.archived, canRestore: one.archived } }
        : {}),
    }
  })
}

// ---- Details -------------------------------------------------------------------------------------------------------

const invoiceLines = (book: Book, invoice: Sale | Purchase, currency: string) =>
  invoice.lines.map(line => ({
    item_code: book.variant(line.variantId)?.key ?? '',
    item_name: book.itemName(line.variantId),
    qty: line.quantity,
    uom: line.uom,
    rate: priceNumber(line.rate),
    amount: moneyNumber(line.total, currency),
  }))

export const saleSheet = ({ book }: Call, sale: Sale): Sheet => {
  const { currency, name } = book.company(sale.companyId)
  const customer = book.contact(sale.customerId)
  const money = (minor: number) => moneyNumber(minor, currency)
  return {
    id: sale.key,
    domain: 'sales',
    doctype: 'Sales Invoice',
    title: customer?.displayName ?? '',
    status: statusOf(book, sale),
    docstatus: sale.draft ? 0 : 1,
    currency,
    fields: fieldsOf(currency, [
      ['customer', 'Customer', customer?.displayName ?? ''],
      ['company', 'Company', name],
      ['posting_date', 'Posting date', sale.date, 'Date'],
      ['due_date', 'Due date', sale.dueDate, 'Date'],
      ['set_warehouse', 'Warehouse', book.locationName(sale.locationId)],
      ['po_no', 'Customer reference', sale.reference],
      ['taxes_and_charges', 'Taxes', sale.taxTemplate],
      ['total_taxes_and_charges', 'Tax', money(sale.tax), 'Currency'],
      ['grand_total', 'Grand total', money(sale.total), 'Currency'],
      ['paid_amount', 'Paid', money(sale.paid), 'Currency'],
      ['outstanding_amount', 'Outstanding', money(sale.draft ? 0 : sale.total - sale.paid), 'Currency'],
      ['remarks', 'Remarks', sale.remarks],
    ]),
    lineItems: invoiceLines(book, sale, currency),
    actions: actions({ canEdit: sale.draft, canDelete: sale.draft, canPrint: !sale.draft }),
    metadata: {
      customer: customer?.key ?? '',
      customerName: customer?.displayName ?? '',
      email: customer?.email ?? '',
      mobile: customer?.mobile ?? '',
      grandTotal: money(sale.total),
    },
  }
}

const purchaseSheet = ({ book }: Call, purchase: Purchase): Sheet => {
  const { currency, name } = book.company(purchase.companyId)
  const money = (minor: number) => moneyNumber(minor, currency)
  return {
    id: purchase.key,
    domain: 'purchases',
    doctype: 'Purchase Invoice',
    title: book.contactName(purchase.supplierId),
    status: statusOf(book, purchase),
    docstatus: purchase.draft ? 0 : 1,
    currency,
    fields: fieldsOf(currency, [
      ['supplier', 'Supplier', book.contactName(purchase.supplierId)],
      ['company', 'Company', name],
      ['bill_no', 'Supplier invoice', purchase.reference],
      ['posting_date', 'Posting date', purchase.date, 'Date'],
      ['due_date', 'Due date', purchase.dueDate, 'Date'],
      ['set_warehouse', 'Warehouse', book.locationName(purchase.locationId)],
      ['grand_total', 'Grand total', money(purchase.total), 'Currency'],
      ['paid_amount', 'Paid', money(purchase.paid), 'Currency'],
      ['outstanding_amount', 'Outstanding', money(purchase.total - purchase.paid), 'Currency'],
      ['remarks', 'Remarks', purchase.remarks],
    ]),
    lineItems: invoiceLines(book, purchase, currency),
    actions: actions({ canPrint: !purchase.draft }),
  }
}

export const expenseSheet = ({ book }: Call, expense: Expense): Sheet => {
  const { currency, name } = book.company(expense.companyId)
  return {
    id: expense.key,
    domain: 'expenses',
    doctype: 'Expense Claim',
    title: book.staffName(expense.staffId),
    status: statusOf(book, expense),
    docstatus: expense.draft ? 0 : 1,
    currency,
    fields: fieldsOf(currency, [
      ['employee_name', 'Employee', book.staffName(expense.staffId)],
      ['company', 'Company', name],
      ['posting_date', 'Posting date', expense.date, 'Date'],
      ['project', 'Project', book.projects.find(one => one.id === expense.projectId)?.name ?? ''],
      ['cost_center', 'Cost center', expense.costCenter],
      ['total_claimed_amount', 'Claimed amount', moneyNumber(expense.total, currency), 'Currency'],
      ['total_amount_reimbursed', 'Reimbursed', moneyNumber(expense.paid, currency), 'Currency'],
      ['remark', 'Note', expense.remarks],
    ]),
    lineItems: expense.lines.map(line => ({
      expense_date: line.date,
      expense_type: line.type,
      description: line.description,
      amount: moneyNumber(line.amount, currency),
    })),
    actions: actions({ canEdit: expense.draft, canDelete: expense.draft }),
  }
}

export const productSheet = ({ book, account }: Call, product: Product, variant: Variant | null): Sheet => {
  const { currency } = book.company(product.companyId)
  const one = variant ?? product.variants[0]
  const places = account.locationIds
  const quantityOf = (id: number) => places.reduce((sum, place) => sum + book.quantityAt(id, place), 0)
  const forms = variant === null && product.type === 'variable' ? product.variants.filter(form => !form.disabled) : []
  return {
    id: variant?.key ?? product.key,
    domain: 'inventory',
    doctype: 'Item',
    title: variant ? book.itemName(variant.id) : product.name,
    status: productStatus(book, product, places),
    currency,
    fields: fieldsOf(currency, [
      ['item_code', 'Item code', variant?.key ?? product.key],
      ['item_group', 'Category', product.category],
      ['brand', 'Brand', product.brand],
      ['stock_uom', 'Unit', product.unit],
      ['is_stock_item', 'Tracks inventory', product.tracksStock, 'Check'],
      ['is_sales_item', 'Available for sale', product.forSale, 'Check'],
      ['is_purchase_item', 'Can be purchased', product.forPurchase, 'Check'],
      ['actual_qty', 'In stock', variant ? quantityOf(variant.id) : book.stockOf(product, places), 'Float'],
      ['selling_price', 'Selling price', one?.price == null ? null : priceNumber(one.price), 'Currency'],
      ['buying_price', 'Buying price', one?.cost == null ? null : priceNumber(one.cost), 'Currency'],
      ['description', 'Description', product.description],
    ]),
    lineItems: forms.map(form => ({
      item_code: form.key,
      variation: form.name,
      available_quantity: quantityOf(form.id),
      selling_price: form.price === null ? null : priceNumber(form.price),
    })),
    actions: actions({
      canEdit: true,
      canDelete: variant === null && !isLinkedProduct(book, product),
      ...(variant === null ? archiveActions(account, product.archived) : {}),
    }),
    metadata: { archived: product.archived },
  }
}

export const contactSheet = ({ book, account }: Call, contact: Contact): Sheet => {
  const { currency } = book.company(contact.companyId ?? account.companies[0]?.id ?? 0)
  const { address } = contact
  const supplier = contact.kind === 'supplier'
  return {
    id: contact.key,
    domain: 'contacts',
    doctype: titled(contact.kind),
    title: contact.displayName,
    status: contact.archived ? 'Inactive' : 'Active',
    currency,
    fields: fieldsOf(currency, [
      ['party_type', 'Type', contact.partyType],
      ['group', 'Group', contact.group],
      ['territory', 'Territory', contact.territory],
      ['email_id', 'Email', contact.email],
      ['mobile_no', 'Mobile', contact.mobile],
      ['tax_id', 'Tax number', contact.taxId],
      ['address_line1', 'Address', [address.line1, address.line2].filter(Boolean).join(', ')],
      ['city', 'City', address.city],
      ['country', 'Country', address.country],
      ['outstanding_amount', 'Balance', moneyNumber(balanceOf(book, contact), currency), 'Currency'],
    ]),
    lineItems: [],
    actions: actions({
      canEdit: true,
      canDelete: !isLinkedContact(book, contact),
      ...(supplier ? { canArchive: !contact.archived, canRestore: contact.archived } : {}),
    }),
    metadata: { contactKind: contact.kind, email: contact.email },
  }
}

const projectSheet = ({ book }: Call, project: Project): Sheet => {
  const { currency, name } = book.company(project.companyId)
  const spent = book.expenses
    .filter(one => !one.draft && one.projectId === project.id)
    .reduce((sum, one) => sum + one.total, 0)
  return {
    id: project.key,
    domain: 'projects',
    doctype: 'Project',
    title: project.name,
    status: project.status,
    currency,
    fields: fieldsOf(currency, [
      ['company', 'Company', name],
      ['customer', 'Client', book.contactName(project.customerId)],
      ['project_manager', 'Owner', book.staffName(project.ownerId)],
      ['priority', 'Priority', project.priority],
      ['expected_start_date', 'Start date', project.start, 'Date'],
      ['expected_end_date', 'Due date', project.end, 'Date'],
      ['percent_complete', 'Progress', progressOf(book, project).percentComplete, 'Float'],
      ['estimated_costing', 'Budget', moneyNumber(project.budget, currency), 'Currency'],
      ['total_costing_amount', 'Spent', moneyNumber(spent, currency), 'Currency'],
      ['notes', 'Description', project.description],
    ]),
    lineItems: [],
    actions: actions({}),
  }
}

const paymentSheet = ({ book }: Call, payment: Payment): Sheet => {
  const { currency, name } = book.company(payment.companyId)
  const amount = moneyNumber(payment.amount, currency)
  return {
    id: payment.key,
    domain: 'wallet',
    doctype: 'Payment Entry',
    title: book.partyName(payment),
    status: 'Submitted',
    docstatus: 1,
    currency,
    fields: fieldsOf(currency, [
      ['payment_type', 'Payment type', payment.direction === 'in' ? 'Receive' : 'Pay'],
      ['party', titled(payment.party.kind), book.partyName(payment)],
      ['company', 'Company', name],
      ['posting_date', 'Date', payment.date, 'Date'],
      ['mode_of_payment', 'Mode of payment', payment.method],
      ['reference_no', 'Reference', payment.reference],
      ['paid_amount', 'Amount', amount, 'Currency'],
    ]),
    lineItems: [{ reference_name: payment.document.key, allocated_amount: amount }],
    actions: actions({}),
  }
}

const companySheet = (company: CompanyBook): Sheet => ({
  id: company.name,
  domain: 'settings',
  doctype: 'Company',
  title: company.name,
  status: 'Active',
  currency: company.currency,
  fields: fieldsOf(company.currency, [
    ['abbr', 'Abbreviation', company.abbr],
    ['default_currency', 'Currency', company.currency],
    ['country', 'Country', company.country],
    ['tax_id', 'Tax number', company.taxId],
    ['address', 'Address', company.address],
  ]),
  lineItems: company.locations.map(one => ({ warehouse: one.name, code: one.code })),
  actions: actions({}),
})

const recordDetail = (call: Call): Sheet => {
  const { book, args, account } = call
  const domain = args.needed('domain')
  const name = args.needed('name')
  if (domain === 'contacts') {
    const kinds = args.has('contact_kind') ? [kindOf(args, 'contact_kind')] : (['customer', 'supplier'] as const)
    const permitted = kinds.filter(kind => mayContact(account, kind))
    if (permitted.length === 0) throw siteForbidden()
    const contact = book.contacts.find(one => permitted.includes(one.kind) && one.key === name)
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
    return productSheet(call, product, product.type === 'single' ? null : variant)
  }
  const company = account.companies.find(one => one.name === name)
  if (!company) throw siteNotFound(`Company ${name} not found`)
  return companySheet(book.company(company.id))
}

const performance = (call: Call) => {
  const { book, args, account } = call
  const name = args.needed('name')
  const contacts = args.needed('domain') === 'contacts'
  const kind = contacts ? kindOf(args, 'contact_kind') : null
  if (kind) needContact(account, kind)
  else need(account, 'inventory')
  const record = kind ? contactNamed(book, kind, name) : itemNamed(call, name).product
  if (!seesCompany(account, record)) throw siteNotFound(`${name} not found`)
  const asked = places(call)
  const companyId = record.companyId ?? asked.companyIds[0] ?? 0
  const scope = {
    // What belongs to one company has no figures in another.
    companyIds: asked.companyIds.includes(companyId) ? [companyId] : asked.companyIds.slice(0, 1),
    locationIds: asked.locationIds,
    ...(args.has('from') ? periodOf(args) : defaultPeriod(book)),
  }
  const limited = book.company(companyId).locations.some(one => !account.locationIds.includes(one.id))
  return performanceOf(book, { type: kind ?? 'item', id: record.id }, scope, one => one.key, name, limited)
}

const stockHistory = (call: Call) => {
  const { book, args, account } = call
  need(account, 'inventory', 'inventory_history')
  const { product, variant } = itemNamed(call, args.needed('name'))
  const { companyIds, locationIds } = places(call)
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
  return pageOf(args, rows, ({ one, line }) => ({
    id: `${one.id}:${line.variantId}`,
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

const globalSearch = (call: Call) => {
  const { book, args, account } = call
  const query = args.needed('query')
  if (query.length < 2) throw siteInvalid('Type at least two characters')
  const hits: { id: string; domain: string; doctype: string; title: string; subtitle: string }[] = []
  const add = <T extends { key: string }>(
    domain: string,
    doctype: string,
    list: readonly T[],
    title: (one: T) => string,
    subtitle: (one: T) => string,
  ) => {
    const matching = list.filter(one => found(query, one.key, title(one)))
    for (const one of matching.slice(0, 6))
      hits.push({ id: one.key, domain, doctype, title: title(one), subtitle: subtitle(one) })
  }
  for (const kind of ['customer', 'supplier'] as const)
    if (mayContact(account, kind))
      add(
        'contacts',
        titled(kind),
        book.contacts.filter(one => one.kind === kind && seesCompany(account, one)),
        one => one.displayName,
        one => one.email || one.key,
      )
  if (may(account, 'inventory'))
    add(
      'inventory',
      'Item',
      visible.inventory(call),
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
  return hits.slice(0, 30)
}

export const recordMethods = (book: Book) => ({
  list_records: method(book, 'GET', listRecords),
  contact_list: method(book, 'GET', contactList),
  record_detail: method(book, 'GET', recordDetail),
  record_performance: method(book, 'GET', performance),
  product_stock_history: method(book, 'GET', stockHistory),
  global_search: method(book, 'GET', globalSearch),
})
