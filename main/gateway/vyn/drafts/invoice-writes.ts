/*
 * Creates, replaces and deletes sales drafts at the service. The composer's payload is checked
 * step by step and rebuilt as the service's body, and a `VynCapabilityError` stops it before a
 * request goes out when it holds something the body has no place for, such as a discount or a
 * second location. Updates and deletions also send the revision read from the stamp that the form
 * gave out. Creating and updating both answer with what `salesDetail` makes of the saved record.
 */
import { fields } from '../../../../shared/checks.ts'
import type { InvoicePayload } from '../../../../shared/requests/invoices.ts'
import type { VynLocation } from '../../../identity/index.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { firstText, mobileDecimal, positiveId, text, textOrNull } from '../readers.ts'
import { salesDetail } from '../reads/invoices.ts'
import { sourceOf } from '../reads/source.ts'
import { companyName, location } from '../scope.ts'
import type { VynSession } from '../transport.ts'
import { salesRevision } from './invoice-fence.ts'

/**
 * Settles the single location of a draft. The payload's own warehouse comes first, then those of
 * the lines in their order, then the session's first location.
 */
const salesLocation = (session: VynSession, { warehouse, items: lines }: InvoicePayload): VynLocation => {
  const [first] = session.vyn.locations
  if (!first) throw new VynCapabilityError('sales drafts', 'the Vyn session has no permitted sales location')
  const places = lines.map(line => line.warehouse)
  const chosen = location(session, firstText(warehouse, ...places)) ?? first
  // A line whose warehouse yields no location counts as being at the chosen one. With location 2
  // chosen, a line at 2 passes and a line at 3 is refused, because the body has one `location_id`
  // for the whole draft.
  if (places.some(place => (location(session, place) ?? chosen).id !== chosen.id))
    throw new VynCapabilityError(
      'multi-location sales drafts',
      'all Vyn draft lines must use the selected mobile location',
    )
  return chosen
}

const draftLine = (line: InvoicePayload['items'][number]) => {
  // The comparison is strict, so a missing discount is refused just like one of 5; the payload has
  // to say 0.
  if (line.discountPercentage !== 0)
    throw new VynCapabilityError(
      'discounted sales draft lines',
      'the native Vyn draft contract does not store line discounts',
    )
  return {
    variation_id: positiveId(line.itemCode, 'the selected sales item'),
    quantity: mobileDecimal(line.quantity, 'sales draft quantities'),
    unit_price: mobileDecimal(line.rate, 'sales draft prices'),
    memo: textOrNull(line.description),
  }
}

/** Refuses whatever the service would silently leave out of the draft. */
const draftBody = (session: VynSession, payload: InvoicePayload) => {
  // The result is not used, since the body has no member for the company; the call stands here for
  // its check of the payload's company against the session.
  companyName(session, payload.company)
  const place = salesLocation(session, payload)
  const { postingDate } = payload
  if (payload.dueDate !== postingDate)
    throw new VynCapabilityError('sales draft due dates', 'the native Vyn draft contract stores one transaction date')
  if (text(payload.reference) || text(payload.taxesAndCharges) || payload.discountPercentage !== 0)
    throw new VynCapabilityError(
      'this sales draft',
      'references, tax templates, and document-level discounts are not part of the native Vyn draft contract',
    )
  // Both `false` and 0 mean that no stock is posted. A missing value is neither and is refused.
  if (payload.updateStock !== false && payload.updateStock !== 0)
    throw new VynCapabilityError('stock-posting sales drafts', 'Vyn desktop integration creates unposted drafts only')
  const contact_id = positiveId(payload.customer, 'the selected sales customer')
  const lines = payload.items.map(draftLine)
  // Empty lines get this far without an error: `salesLocation` finds no line that disagrees and
  // `map` gives an empty list. Hence the check of its own.
  if (lines.length === 0) throw new VynCapabilityError('empty sales drafts', 'at least one line is required')
  return { contact_id, location_id: place.id, transaction_date: postingDate, notes: textOrNull(payload.remarks), lines }
}

/**
 * Only the number 0 passes, so a missing `submit` is refused too. `does` is the verb of the
 * message: 'creates' gives "creates drafts only".
 */
const assertDraft = (submit: unknown, does: string): void => {
  if (submit !== 0)
    throw new VynCapabilityError('submitted sales invoices', `Vyn desktop integration ${does} drafts only`)
}

export const createSalesDraft: EndpointHandler<'create_sales_invoice'> = async (
  vyn,
  { payload, submit },
  { formKey },
) => {
  assertDraft(submit, 'creates')
  // Handed to `vyn.create` together with the body and the form's key, to turn the service's answer
  // into the detail that the screens expect.
  const saved = (answer: unknown) => salesDetail(sourceOf(answer, vyn.session), false)
  return vyn.create('/sales', draftBody(vyn.session, payload), saved, formKey)
}

/** The lines that are sent replace all that the draft had. */
export const updateSalesDraft: EndpointHandler<'update_sales_invoice'> = async (
  vyn,
  { name, modified, payload, submit },
) => {
  assertDraft(submit, 'updates')
  const id = positiveId(name, 'sales draft updates')
  // The stamp 'vyn-revision:4' gives 4. One without a positive whole revision throws here, before
  // the body is built or sent.
  const base_revision = salesRevision(modified, 'sales draft updates')
  const body = { base_revision, ...draftBody(vyn.session, payload) }
  return salesDetail(sourceOf(await vyn.send('PUT', `/sales/${id}`, { body }), vyn.session), false)
}

export const deleteSalesDraft: EndpointHandler<'delete_sales_invoice'> = async (vyn, { name, modified }) => {
  const id = positiveId(name, 'sales draft deletion')
  // A deletion is tied to the revision that was on screen, just like an update, so the request has
  // a body although its method is DELETE.
  const base_revision = salesRevision(modified, 'sales draft deletion')
  return fields(await vyn.send('DELETE', `/sales/${id}`, { body: { base_revision } }))
}
