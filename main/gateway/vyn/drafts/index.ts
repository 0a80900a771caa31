// The editors' forms and options, and what they save: products, contacts and drafts of sales invoices.

import { type Endpoints, reads, writes } from '../endpoints.ts'
import { setContactArchived, setProductArchived } from './archive.ts'
import { contactForm, deleteContact, saveContact } from './contacts.ts'
import { salesInvoiceDraft, salesInvoiceOptions } from './invoice-form.ts'
import { createSalesDraft, deleteSalesDraft, updateSalesDraft } from './invoice-writes.ts'
import { productForm, productOptions } from './product-form.ts'
import { saveProduct } from './product-writes.ts'

/**
 * Joins the form reads and the saving operations of this area into one table keyed by desktop
 * endpoint name. The helper that wraps a handler fixes the HTTP method that `dispatch` insists on,
 * and with it whether the handler is given the query parameters or the body. Both groups are
 * spread into one object, so a name used twice would keep the later entry.
 */
export const draftEndpoints: Endpoints = {
  ...reads({
    business_contact_form: contactForm,
    product_form: productForm,
    product_options: productOptions,
    sales_invoice_draft: salesInvoiceDraft,
    sales_invoice_options: salesInvoiceOptions,
  }),
  ...writes({
    create_sales_invoice: createSalesDraft,
    delete_business_contact: deleteContact,
    delete_sales_invoice: deleteSalesDraft,
    save_business_contact: saveContact,
    save_product: saveProduct,
    set_contact_archived: setContactArchived,
    set_product_archived: setProductArchived,
    update_sales_invoice: updateSalesDraft,
  }),
}
