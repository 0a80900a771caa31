/*
 * Reshapes a payment record into a row of the list and into a detail with labelled fields, without
 * a request of its own. Both take the title from the contact first, then the reference, then the
 * id, so a payment has the same name in the two views.
 */
import { fields } from '../../../../shared/checks.ts'
import { datePart, firstText, numeric, text } from '../readers.ts'
import { compactFields, field, NO_ACTIONS } from './fields.ts'
import type { DetailProjection, RowProjection } from './source.ts'

export const paymentRecord: RowProjection = (record, currency, session) => {
  // A payment without a contact still gets a row: with no reference either, the one with id 1 is
  // titled "Payment 1".
  const contact = fields(record.contact)
  // A record with only the method "cash" shows that as its subtitle and as modeOfPayment; a
  // method_name would go first.
  const method = firstText(record.method_name, record.method)
  return {
    id: text(record.id),
    title: firstText(contact.business_name, contact.name, record.reference) || `Payment ${text(record.id)}`,
    subtitle: method,
    date: datePart(record.paid_at),
    status: text(record.status),
    amount: numeric(record.amount),
    currency,
    metadata: {
      paymentType: text(record.direction),
      partyType: text(contact.type),
      party: text(contact.id),
      reference: text(record.reference),
      modeOfPayment: method,
      company: session.companies[0]?.name ?? '',
    },
  }
}

export const paymentDetail: DetailProjection = ({ id, record, currency }) => {
  const contact = fields(record.contact)
  return {
    id,
    domain: 'wallet',
    doctype: 'Payment Entry',
    title: firstText(contact.business_name, contact.name, record.reference) || `Payment ${id}`,
    status: text(record.status),
    currency,
    fields: compactFields([
      field('payment_type', 'Direction', record.direction),
      field('party', 'Contact', firstText(contact.business_name, contact.name)),
      field('posting_date', 'Paid at', datePart(record.paid_at), 'Date'),
      field('mode_of_payment', 'Payment method', firstText(record.method_name, record.method)),
      field('reference_no', 'Reference', record.reference),
      field('paid_amount', 'Amount', record.amount, 'Currency', currency),
      field('reference_document', 'Transaction', fields(record.transaction).reference),
      field('paid_to', 'Account', fields(record.account).name),
      field('remarks', 'Note', record.note),
    ]),
    lineItems: [],
    actions: NO_ACTIONS,
  }
}
