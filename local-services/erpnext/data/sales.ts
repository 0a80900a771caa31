// The sales invoice composer: its options and its drafts.

import { found, seesCompany } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { priceNumber, priceOf, quantityOf } from '../../business/money.ts'
import type { Contact, Product, Sale, Variant } from '../../business/records.ts'
import { deleteSale, Refusal, type SaleInput, saveSale } from '../../business/writes/index.ts'
import { siteInvalid, siteNotFound } from '../../contract.ts'
import { type Args, type Call, companyNamed, customerNamed, itemNamed, method, need, warehouseNamed } from './common.ts'
import { saleSheet } from './record-sheets.ts'
import { saleNamed } from './visible-records.ts'

const LIMIT = 50

const customerView = (one: Contact) => ({
  name: one.key,
  customer_name: one.displayName,
  email_id: one.email || undefined,
  mobile_no: one.mobile || undefined,
})

const itemView = ({ book }: Call, product: Product, variant: Variant, locationIds: readonly number[]) => {
  const { price } = variant
  return {
    itemCode: variant.key,
    itemName: book.itemName(variant.id),
    itemGroup: product.category,
    stockUom: product.unit,
    // A service is in no stock, and what has no price is agreed on each time.
    ...(product.tracksStock && {
      availableQty: locationIds.reduce((sum, id) => sum + book.quantityAt(variant.id, id), 0),
    }),
    units: [{ uom: product.unit, factor: 1 }, ...product.units].map(({ uom, factor }) => ({
      uom,
      conversionFactor: factor,
      ...(price !== null && { rate: priceNumber(price * factor) }),
    })),
    currency: book.company(product.companyId).currency,
  }
}

const options = (call: Call) => {
  const { book, args, account } = call
  need(account, 'dashboard', 'sales')
  const company = companyNamed(call, args.needed('company'))
  const permitted = company.locations.filter(one => account.locationIds.includes(one.id))
  const warehouse = args.text('warehouse')
  const locationIds = warehouse === '' ? permitted.map(one => one.id) : [warehouseNamed(call, warehouse)]
  const customers = book.contacts.filter(
    one =>
      one.kind === 'customer' &&
      (one.companyId ?? company.id) === company.id &&
      found(args.text('customer_query'), one.displayName, one.key, one.email, one.mobile),
  )
  const items = book.products
    .filter(one => one.companyId === company.id && one.forSale && !one.archived)
    .filter(one => one.locationIds.some(id => locationIds.includes(id)))
    .flatMap(product =>
      product.variants
        .filter(one => !one.disabled && found(args.text('item_query'), book.itemName(one.id), one.key))
        .map(variant => ({ product, variant })),
    )
  return {
    company: company.name,
    currency: company.currency,
    canCreate: permitted.length > 0,
    canSubmit: false,
    warehouses: permitted.map(one => ({ name: one.name, company: company.name })),
    taxTemplates: company.taxTemplates.map(one => ({
      name: one.name,
      title: one.title,
      isDefault: one.isDefault,
      // What comes on top of the prices.
      estimatedRate: one.included ? 0 : one.percent,
    })),
    customers: customers.slice(0, LIMIT).map(customerView),
    items: items.slice(0, LIMIT).map(({ product, variant }) => itemView(call, product, variant, locationIds)),
  }
}

const draft = (call: Call, name: string): Sale => {
  need(call.account, 'dashboard', 'sales')
  const sale = saleNamed(call, name)
  if (!sale.draft) throw siteInvalid(`${name} is submitted and can no longer be edited`)
  return sale
}

const draftForm = (call: Call) => {
  const { book } = call
  const sale = draft(call, call.args.needed('name'))
  const customer = book.contact(sale.customerId)
  return {
    name: sale.key,
    modified: sale.modified,
    company: book.company(sale.companyId).name,
    warehouse: book.locationName(sale.locationId),
    customer: customer ? customerView(customer) : { name: '', customer_name: '' },
    postingDate: sale.date,
    dueDate: sale.dueDate,
    reference: sale.reference,
    taxesAndCharges: sale.taxTemplate,
    discountPercentage: sale.discountPercentage,
    remarks: sale.remarks,
    updateStock: false,
    items: sale.lines.flatMap(line => {
      const product = book.productOf(line.variantId)
      const variant = book.variant(line.variantId)
      if (!product || !variant) return []
      // What else is known of the product is asked for with the options.
      const { itemCode, itemName, units } = itemView(call, product, variant, [sale.locationId])
      return {
        itemCode,
        itemName,
        units,
        key: line.key,
        quantity: line.quantity,
        uom: line.uom,
        rate: priceNumber(line.rate),
        discountPercentage: line.discountPercentage,
        warehouse: book.locationName(sale.locationId),
        description: line.description || undefined,
      }
    }),
    actions: { canEdit: true, canDelete: true },
  }
}

const readDraft = (call: Call, stored?: Sale): SaleInput => {
  const { book, args, account } = call
  const payload = args.inner('payload')
  const company = companyNamed(call, payload.needed('company'))
  if (payload.flag('updateStock')) throw siteInvalid('Drafts do not update the stock')
  const warehouses = new Set<string>()
  if (payload.text('warehouse') !== '') warehouses.add(payload.text('warehouse'))
  const lines = payload.list('items', line => {
    const { product, variant } = itemNamed(call, line.needed('itemCode'))
    const form = variant ?? (product.type === 'single' ? product.variants[0] : undefined)
    if (!form) throw siteInvalid(`${product.name} comes in several forms; choose one of them`)
    if (line.text('warehouse') !== '') warehouses.add(line.text('warehouse'))
    return {
      variantId: form.id,
      quantity: quantityOf(line.number('quantity', 0.000001)),
      uom: line.needed('uom'),
      rate: priceOf(line.number('rate')),
      discountPercentage: line.number('discountPercentage', 0, 100),
      description: line.text('description', 2000),
      key: line.has('key') ? line.needed('key') : undefined,
    }
  })
  if (warehouses.size > 1) throw siteInvalid('All lines of an invoice must use the same warehouse')
  const [warehouse] = warehouses
  const first = company.locations.find(one => account.locationIds.includes(one.id))
  const customer = customerNamed(book, payload.needed('customer'))
  if (!seesCompany(account, customer)) throw siteNotFound(`Customer ${customer.key} not found`)
  const input = {
    companyId: company.id,
    locationId: warehouse === undefined ? (stored?.locationId ?? first?.id ?? 0) : warehouseNamed(call, warehouse),
    customerId: customer.id,
    date: payload.day('postingDate'),
    dueDate: payload.day('dueDate'),
    reference: payload.text('reference', 100),
    taxTemplate: payload.text('taxesAndCharges'),
    discountPercentage: payload.number('discountPercentage', 0, 100),
    remarks: payload.text('remarks', 2000),
    lines,
  }
  args.end()
  return input
}

/** Drafts only: submitting is done in the workspace itself. */
const noSubmit = (args: Args): void => {
  if (args.flag('submit')) throw siteInvalid('Invoices are submitted in the workspace')
}

const sameVersion = (sale: Sale, args: Args): void => {
  if (sale.modified !== args.needed('modified')) throw new Refusal('stale', 'The invoice was changed by someone else.')
}

export const salesMethods = (book: Book) => ({
  sales_invoice_options: method(book, 'GET', options),
  sales_invoice_draft: method(book, 'GET', draftForm),
  create_sales_invoice: method(book, 'POST', call => {
    need(call.account, 'dashboard', 'sales')
    noSubmit(call.args)
    return saleSheet(call, saveSale(book, call.account, readDraft(call)))
  }),
  update_sales_invoice: method(book, 'POST', call => {
    noSubmit(call.args)
    const stored = draft(call, call.args.needed('name'))
    sameVersion(stored, call.args)
    return saleSheet(call, saveSale(book, call.account, readDraft(call, stored), stored))
  }),
  delete_sales_invoice: method(book, 'POST', call => {
    const stored = draft(call, call.args.needed('name'))
    sameVersion(stored, call.args)
    deleteSale(book, stored)
    return { name: stored.key, deleted: true }
  }),
})
