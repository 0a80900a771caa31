// What each writing endpoint takes as its body.

import { exactLine, line, textOrEmpty, z } from '../../../shared/checks.ts'
import { contactKinds } from '../../../shared/contact-access.ts'
import type { PostEndpoint } from '../../../shared/endpoint-policy.ts'
import { expenseClaim } from './expense-body.ts'
import { changedSalesInvoice, fitsInvoice, newSalesInvoice } from './invoice-body.ts'
import { jsonLength } from './json-size.ts'
import { savedProduct } from './product-body.ts'

/**
 * Refuses keys that the schema doesn't name, so a new field must be added here before a screen can
 * send it.
 */
const record = z.strictObject
const name = line(140)
/** The record's modification stamp as the screens last read it. */
const modified = exactLine(140)
const kind = z.enum(contactKinds)
/** Expense claims and invoices are saved as drafts; nobody submits them from here. */
const submit = z.literal(0)

/**
 * The key may be left out, and an empty text is accepted as well.
 */
const contactText = textOrEmpty(500).optional()

/**
 * The name may stand beside the payload, inside it, in both or in neither; where both are given
 * they must be equal. The size limit is measured on the whole body as JSON text.
 */
const savedContact = record({
  name: name.optional(),
  payload: record({
    kind,
    name: name.optional(),
    displayName: contactText,
    partyType: contactText,
    group: contactText,
    territory: contactText,
    taxId: contactText,
    email: textOrEmpty(320).optional(),
    mobile: contactText,
    addressLine1: contactText,
    addressLine2: contactText,
    city: contactText,
    state: contactText,
    postalCode: contactText,
    country: contactText,
  }),
})
  .refine(({ name, payload }) => name === undefined || payload.name === undefined || name === payload.name)
  .refine(body => jsonLength(body) <= 32_768)

/**
 * The type asks for a schema per writing endpoint. fitsInvoice sits on the outer record, so it
 * also measures the name and the stamp around the payload, while an expense claim brings a size
 * check in its own schema. Changing or deleting a sales invoice and setting a task's status
 * require the stamp.
 */
export const bodies: Record<PostEndpoint, z.ZodType> = {
  create_expense_claim: record({ payload: expenseClaim, submit }),
  create_product_brand: record({ name }),
  create_product_category: record({ name }),
  create_sales_invoice: record({ payload: newSalesInvoice, submit }).refine(fitsInvoice),
  delete_business_contact: record({ kind, name }),
  delete_expense_claim: record({ name }),
  delete_product: record({ name }),
  delete_sales_invoice: record({ name: exactLine(140), modified }),
  save_business_contact: savedContact,
  save_product: savedProduct,
  // Customers are never archived.
  set_contact_archived: record({ kind: z.literal('supplier'), name, archived: z.boolean() }),
  set_product_archived: record({ name, archived: z.boolean() }),
  set_project_task_status: record({
    project: name,
    name,
    status: z.enum(['Open', 'Working', 'Pending Review', 'Completed']),
    modified,
  }),
  update_expense_claim: record({ name, payload: expenseClaim, submit }),
  update_sales_invoice: record({ name: exactLine(140), modified, payload: changedSalesInvoice, submit }).refine(
    fitsInvoice,
  ),
}
