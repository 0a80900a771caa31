/*
 * Maps sales of the service to list rows and to the full detail. salesDetail serves final invoices
 * and drafts alike, with the caller's flag deciding docstatus, printing and whether changes can be
 * offered at all. Lines go through lineItem, which computes the amount itself from quantity and
 * rate. Missing numbers read as 0 and missing texts as empty, so an incomplete record still yields
 * a result.
 */
import { fields } from '../../../../shared/checks.ts'
import type { LineItem, RecordDetail } from '../../../../shared/records.ts'
import { amount, datePart, firstText, items, numeric, text, variationName } from '../readers.ts'
import { compactFields, field, numbered } from './fields.ts'
import type { RowProjection, Source } from './source.ts'

export const salesRecord: RowProjection = (record, currency) => {
  const contact = fields(record.contact)
  return {
    id: text(record.id),
    ...numbered(record),
    title: firstText(contact.business_name, contact.name) || `Customer ${text(contact.id)}`,
    subtitle: firstText(record.reference, record.location_name),
    date: datePart(record.transaction_date),
    status: firstText(record.payment_status, record.status),
    amount: numeric(record.total),
    currency,
    metadata: {
      reference: text(record.reference),
      customer: text(contact.id),
      location: text(record.location_name),
    },
  }
}

const lineItem = (source: unknown): LineItem => {
  const line = fields(source)
  const quantity = numeric(line.quantity)
  // A price including tax that is missing or 0 gives way to the one without: 0 and 12.5 make a
  // rate of 12.5, and 2 pieces an amount of 25.
  const rate = numeric(line.unit_price_including_tax) || numeric(line.unit_price)
  return {
    item_code: firstText(line.variation_id, line.product_id, line.id),
    item_name: variationName(line) || firstText(line.variation_id, line.product_id),
    qty: quantity,
    uom: text(line.unit_name),
    rate,
    amount: amount(quantity * rate),
  }
}

/** A final invoice, or a draft that can still be changed. */
export const salesDetail = ({ id, record, ...source }: Source, final: boolean): RecordDetail => {
  // The record's own currency wins over the one that came with the source.
  const currency = firstText(record.currency, source.currency)
  const contact = fields(record.contact)
  const total = numeric(record.total)
  const paid = numeric(record.net_paid)
  // An amount due that is present counts even when it is 0, hence the test for the key. Otherwise
  // it is total less paid and never negative: 100 with 120 paid leaves 0.
  const outstanding = 'amount_due' in record ? numeric(record.amount_due) : Math.max(0, amount(total - paid))
  const revision = numeric(record.revision)
  // A draft without a revision reads as 0 and can't be changed or deleted here. Final ones are
  // excluded whatever their status says.
  const changeable = !final && text(record.status) === 'draft' && revision > 0
  return {
    id,
    ...numbered(record),
    domain: 'sales',
    doctype: 'Sales Invoice',
    title: firstText(contact.business_name, contact.name, record.reference) || `Sales invoice ${id}`,
    status: final ? firstText(record.payment_status, record.status) : text(record.status) || 'Draft',
    docstatus: final ? 1 : 0,
    currency,
    fields: compactFields([
      field('reference', 'Invoice reference', record.reference),
      field('posting_date', 'Transaction date', datePart(record.transaction_date), 'Date'),
      field('customer', 'Customer', firstText(contact.business_name, contact.name)),
      field('location', 'Location', record.location_name),
      field('grand_total', 'Grand total', total, 'Currency', currency),
      field('paid_amount', 'Paid', paid, 'Currency', currency),
      field('outstanding_amount', 'Outstanding', outstanding, 'Currency', currency),
      field('remarks', 'Notes', record.notes),
    ]),
    lineItems: items(record.lines).map(lineItem),
    metadata: {
      customerName: firstText(contact.name, contact.business_name),
      businessName: text(contact.business_name),
      customer: text(contact.id),
      email: text(contact.email),
      mobile: text(contact.mobile),
      grandTotal: total,
      baseVersion: text(record.base_version),
      revision,
    },
    actions: {
      canEdit: changeable,
      canDelete: changeable,
      canSubmit: false,
      canPrint: final,
      canEmail: false,
      canWhatsApp: false,
      canRecordPayment: false,
    },
  }
}
