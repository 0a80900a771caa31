/*
 * Answers the two reads behind the sales invoice composer: what can be chosen for a draft, and a
 * stored draft laid out for editing. Both hand the service's ids to the screens as text, in
 * members such as `name` and `itemCode`, and the write handlers turn them back into numbers with
 * `positiveId`. A stored draft also carries its revision as a stamp in `modified`, which an update
 * or a deletion has to send back.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import type { InvoiceCustomer, ProductOption } from '../../../../shared/requests/invoices.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { datePart, firstText, items, numeric, positiveId, text, variationName } from '../readers.ts'
import { numbered } from '../reads/fields.ts'
import { sourceOf } from '../reads/source.ts'
import { companyName, location } from '../scope.ts'
import { revisionStamp } from './invoice-fence.ts'

/** The composer narrows its choices by searching, so one page of them is enough. */
const CHOICES = { cursor: 0, limit: 100 }

/** Everything is sold by its stock unit. */
const soldBy = (uom: string, rate: number) => ({ stockUom: uom, units: [{ uom, conversionFactor: 1, rate }] })

/**
 * The options are asked for first because the search for variations needs a location id out of
 * them. The two searches don't depend on each other and run together.
 */
export const salesInvoiceOptions: EndpointHandler<'sales_invoice_options'> = async (vyn, values) => {
  const { session } = vyn
  const company = companyName(session, values.company)
  const selected = location(session, values.warehouse)
  const options = fields(await vyn.send('GET', '/sales/options'))
  const currency = firstText(options.currency, session.currency)
  // Without a selected warehouse the first listed location is taken. With one, the ids are
  // compared as text, and a location that the options don't list leaves `place` undefined instead
  // of falling back to another.
  const place = items(options.locations)
    .map(fields)
    .find(({ id }) => !selected || text(id) === String(selected.id))
  const answer = (customers: InvoiceCustomer[], products: ProductOption[], canCreate: boolean) => ({
    company,
    currency,
    customers,
    items: products,
    warehouses: session.warehouses,
    taxTemplates: [],
    canCreate,
    canSubmit: false,
  })
  // Variations are searched by location, so without one neither search is sent and the composer
  // gets empty lists that it can't create from.
  if (!place) return answer([], [], false)

  const location_id = positiveId(place.id, 'sales draft options')
  const search = (query: unknown) => ({ ...CHOICES, q: text(query) || undefined })
  const [customers, variations] = await Promise.all([
    vyn.send('GET', '/sales/customers', { params: search(values.customer_query) }),
    vyn.send('GET', '/sales/variations', { params: { location_id, ...search(values.item_query) } }),
  ])
  // A customer's `name` is the id and `customer_name` what people read. The id returns as
  // `payload.customer` and becomes `contact_id` in `draftBody`.
  return answer(
    items(fields(customers).items)
      .map(fields)
      .map(({ id, name }) => ({ name: text(id), customer_name: text(name) })),
    items(fields(variations).items)
      .map(fields)
      .map(one => ({
        itemCode: text(one.variation_id),
        sku: text(one.sku),
        itemName: variationName(one),
        itemGroup: '',
        availableQty: numeric(one.quantity_available),
        ...soldBy(firstText(fields(one.unit).name, fields(one.unit).symbol, 'Unit'), numeric(one.default_unit_price)),
        currency,
      })),
    fields(fields(options.capabilities).sales).create === true,
  )
}

export const salesInvoiceDraft: EndpointHandler<'sales_invoice_draft'> = async (vyn, { name }) => {
  const { session } = vyn
  const address = `/sales/${positiveId(name, 'the sales draft editor')}` as const
  const { id, record, ...source } = sourceOf(await vyn.send('GET', address), session)
  const currency = firstText(record.currency, source.currency)
  const contact = fields(record.contact)
  const mobile = text(contact.mobile)
  const email = text(contact.email)
  const remarks = text(record.notes)
  const revision = numeric(record.revision)
  // Status alone is not enough: `salesRevision` refuses the stamp of revision 0, so such a draft
  // could be neither updated nor deleted.
  const changeable = text(record.status) === 'draft' && revision > 0
  // The one transaction date serves as both posting and due date. `draftBody` refuses a payload in
  // which the two differ.
  const date = datePart(record.transaction_date)
  const warehouse = String(positiveId(record.location_id, 'the sales draft location'))

  const line = (one: Fields) => {
    const uom = firstText(one.unit_name, 'Unit')
    // The price with tax wins unless it is zero: 0 with tax and 12.5 without gives a rate of 12.5.
    const rate = numeric(one.unit_price_including_tax) || numeric(one.unit_price)
    const description = text(one.note)
    return {
      key: text(one.id),
      itemCode: text(one.variation_id),
      sku: text(one.sku),
      itemName: variationName(one) || `Product ${text(one.product_id)}`,
      itemGroup: '',
      availableQty: 0,
      ...soldBy(uom, rate),
      currency,
      quantity: numeric(one.quantity),
      uom,
      rate,
      discountPercentage: 0,
      warehouse,
      ...(description ? { description } : {}),
    }
  }

  // The zero discounts, `updateStock: false` and the same warehouse on the draft and its lines are
  // values that `draftBody` accepts, so they don't stand in the way of saving an opened draft.
  return {
    name: id,
    ...numbered(record),
    modified: revisionStamp(revision),
    company: session.companies[0]?.name ?? '',
    warehouse,
    customer: {
      name: text(contact.id),
      customer_name: firstText(contact.business_name, contact.name),
      ...(mobile ? { mobile_no: mobile } : {}),
      ...(email ? { email_id: email } : {}),
    },
    postingDate: date,
    dueDate: date,
    discountPercentage: 0,
    ...(remarks ? { remarks } : {}),
    updateStock: false,
    items: items(record.lines).map(fields).map(line),
    actions: { canEdit: changeable, canDelete: changeable },
  }
}
