// Each kind of record as a sheet of fields.

import type { Book } from '../../business/book.ts'
import { moneyNumber, priceNumber } from '../../business/money.ts'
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
import { isLinkedContact, isLinkedProduct } from '../../business/writes/index.ts'
import { type Call, statusOf } from './common.ts'
import {
  archiveActions,
  balanceOf,
  isArchivedItem,
  itemKey,
  itemStatus,
  itemTitle,
  progressOf,
  titled,
} from './visible-records.ts'

/**
 * Tells the reader of a sheet how to show a value. fieldsOf takes 'Data' when a field names no
 * type, and adds the currency to 'Currency' fields alone.
 */
type FieldType = 'Data' | 'Date' | 'Currency' | 'Float' | 'Int' | 'Check'
type Value = string | number | boolean | null

/**
 * The one shape that every kind of record is turned into, so a caller can show any of them without
 * knowing the record behind it. The builders below fill it and leave out what doesn't apply.
 */
interface Sheet {
  id: string
  /** Whoever asked for a contact knows it. */
  domain?: string
  doctype: string
  title: string
  status: string
  /**
   * 0 for a draft and 1 once submitted. Products, contacts, projects and companies have no such
   * step and leave it out; a payment is always 1.
   */
  docstatus?: 0 | 1
  currency: string
  /**
   * Holds no blank or null values, since fieldsOf drops them. Zero and false stay: a paid amount
   * of 0 is still shown, and so is an unticked 'Check'.
   */
  fields: { field: string; label: string; value: Value; type: FieldType; currency?: string }[]
  /**
   * The keys differ with the doctype, for example qty and rate on an invoice but warehouse and
   * code on a company. Records without lines give an empty list.
   */
  lineItems: Record<string, Value>[]
  /**
   * Only permitted actions are present, each with the value true, so a missing key means the
   * action isn't allowed.
   */
  actions: Record<string, boolean>
  metadata?: Record<string, Value>
}

/** What isn't allowed is left out. */
const actions = (given: Record<string, boolean>): Record<string, boolean> =>
  Object.fromEntries(Object.entries(given).filter(([, allowed]) => allowed))

/** Fields without a value are left out. */
const fieldsOf = (
  currency: string,
  list: readonly (readonly [field: string, label: string, value: Value, type?: FieldType])[],
): Sheet['fields'] =>
  list.flatMap(([field, label, value, type = 'Data']) =>
    value === '' || value === null ? [] : [{ field, label, value, type, ...(type === 'Currency' ? { currency } : {}) }],
  )

/**
 * Serves sales and purchases alike. A line whose variant can't be found keeps its place with a
 * blank code, so the lines still add up. The rate goes through priceNumber, which takes no
 * currency, while the amount is converted with the invoice's currency.
 */
const invoiceLines = (book: Book, invoice: Sale | Purchase, currency: string) =>
  invoice.lines.map(line => ({
    item_code: book.variant(line.variantId)?.key ?? '',
    item_name: book.itemName(line.variantId),
    qty: line.quantity,
    uom: line.uom,
    rate: priceNumber(line.rate),
    amount: moneyNumber(line.total, currency),
  }))

/**
 * A draft can be edited and deleted but not printed, and a submitted invoice the other way round.
 * Nothing is outstanding on a draft, whatever its total; a submitted sale of 500 with 200 paid has
 * 300 outstanding. If the customer can't be found, its texts are blank and the customer field
 * disappears from the sheet.
 */
export const saleSheet = ({ book }: Call, sale: Sale): Sheet => {
  const { currency, name } = book.company(sale.companyId)
  const customer = book.contact(sale.customerId)
  // Sums and differences are taken on the stored minor units first and converted here last, so
  // that no rounding creeps into the subtraction.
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

/**
 * Offers no editing or deleting, even for a draft; printing is the only action and needs a
 * submitted invoice. The purchase's reference is shown as the supplier's own invoice number, where
 * a sale shows it as the customer's reference.
 */
export const purchaseSheet = ({ book }: Call, purchase: Purchase): Sheet => {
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

/**
 * The project is optional: when no project matches, the name becomes blank and fieldsOf drops the
 * field. Only a draft can be edited or deleted, so a submitted claim offers no actions at all.
 */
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

/**
 * Shows a whole product when the variant is null, and one form of it otherwise. Deleting and
 * archiving belong to the whole product: it can be deleted only while isLinkedProduct finds no
 * link, and a single form can be edited but neither deleted nor archived from here.
 */
export const productSheet = ({ book, account }: Call, product: Product, variant: Variant | null): Sheet => {
  const { currency } = book.company(product.companyId)
  const item = { product, variant }
  // The prices of a whole product are those of its first variant, as in the list row. With no
  // variants at all the prices become null and both fields are dropped, while a price of 0 is
  // kept.
  const one = variant ?? product.variants[0]
  // All locations of the account count here, not just those named in the request, so the quantity
  // can be higher than in a list narrowed to one location.
  const places = account.locationIds
  // Adds up one variant over those locations: 3, 0 and 4 give 7, and an account without locations
  // gets 0.
  const quantityOf = (id: number) => places.reduce((sum, place) => sum + book.quantityAt(id, place), 0)
  // Lists the forms only on the sheet of a whole product of type 'variable'. Disabled forms are
  // left out, and a sheet of one form has no lines of its own.
  const forms = variant === null && product.type === 'variable' ? product.variants.filter(form => !form.disabled) : []
  return {
    id: itemKey(item),
    domain: 'inventory',
    doctype: 'Item',
    title: itemTitle(book, item),
    status: itemStatus(book, item, places),
    currency,
    fields: fieldsOf(currency, [
      ['item_code', 'Item code', itemKey(item)],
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
    metadata: { archived: isArchivedItem(item) },
  }
}

/**
 * Leaves the domain out, unlike the other sheets. Deleting is offered only while isLinkedContact
 * finds no link. Archiving and restoring are offered for suppliers alone and exclude each other:
 * an active supplier gets canArchive, an archived one canRestore.
 */
export const contactSheet = ({ book, account }: Call, contact: Contact): Sheet => {
  // A contact shared between companies takes the currency of the account's first company, and its
  // balance is expressed in that.
  const { currency } = book.company(contact.companyId ?? account.companies[0]?.id ?? 0)
  const { address } = contact
  const supplier = contact.kind === 'supplier'
  return {
    id: contact.key,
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

/**
 * Offers no actions, so the list of actions is empty. A project without a client, owner or end
 * date simply lacks those fields, provided the book answers with a blank or null.
 */
export const projectSheet = ({ book }: Call, project: Project): Sheet => {
  const { currency, name } = book.company(project.companyId)
  // Drafts don't count as spending. Claims of 1000 and 500 beside a draft of 200 make 1500, and a
  // project without claims shows 0. The sum stays in minor units until the sheet converts it.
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

/**
 * A payment is always submitted and offers no actions. The party's kind serves as the label of the
 * party field, so the label changes with the payment while the field name stays 'party'.
 */
export const paymentSheet = ({ book }: Call, payment: Payment): Sheet => {
  const { currency, name } = book.company(payment.companyId)
  // Used for both the paid amount and the single line below, because a payment is allocated in
  // full to its one document.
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

/**
 * Needs no call, since nothing here depends on who asks; recordDetail has already checked that the
 * company belongs to the account. The lines are the company's locations, and is_shop says whether
 * a location sells.
 */
export const companySheet = (company: CompanyBook): Sheet => ({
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
  lineItems: company.locations.map(one => ({ warehouse: one.name, code: one.code, is_shop: one.sells })),
  actions: actions({}),
})
