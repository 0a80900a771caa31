// What may be done with a record, and the doing of it. Offers rest on what was read since the panel opened; every
// deletion and output but that of an expense reads once more what decides on it.

import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { ContactKind } from '../../shared/contact-access.ts'
import type { DocumentPdfSnapshot, InvoiceDoctype } from '../../shared/document-pdf.ts'
import type { RecordDetail, RecordDomain } from '../../shared/records.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import type { PdfSelection } from '../invoices/index.ts'
import {
  changeRecord,
  deleteContact,
  deleteProduct,
  deleteRecord,
  readProductForm,
  recordDetailKey,
  refreshAfterContactDelete,
  refreshProductQueries,
} from '../record-frame/index.ts'
import { pathname, refreshAfter, releaseCapabilitiesForBackend, useAppStore, writeBusiness } from '../shell/index.ts'
import { type ActionName, useOneAtATime } from './one-at-a-time.ts'
import { useInvoiceDraft, useProductForm, useRecord } from './record-reads.ts'

export interface RecordDetailProps {
  domain: RecordDomain
  id: string
  /** A page of its own instead of a drawer over the list. */
  fullPage: boolean
  contactKind?: ContactKind
  onClose: () => void
}

export interface OutputTarget {
  domain: 'sales' | 'purchases'
  doctype: InvoiceDoctype
}

const deletions: readonly (ActionName | null)[] = ['expense', 'contact', 'product', 'invoice']

const deletedFrom = { contact: 'contacts', product: 'inventory', invoice: 'sales', expense: 'expenses' } as const

export const useRecordActions = ({ domain, id, contactKind, onClose }: RecordDetailProps) => {
  const client = useQueryClient()
  const backend = useAppStore(state => state.session?.backend)
  const can = releaseCapabilitiesForBackend(backend)
  const actions = useOneAtATime()
  const { running, run } = actions
  const [pdfSelection, setPdfSelection] = useState<PdfSelection>({})
  const [pdfPreview, setPdfPreview] = useState<DocumentPdfSnapshot | null>(null)
  const [deleted, setDeleted] = useState(false)
  // The change that a deletion brings about must not have the dead record read again.
  const alive = !deleted && !deletions.includes(running)

  const output: OutputTarget | null =
    (domain === 'sales' && { domain, doctype: 'Sales Invoice' }) ||
    (domain === 'purchases' && can.purchaseInvoiceOutput && { domain, doctype: 'Purchase Invoice' }) ||
    null
  const forProducts = domain === 'inventory'
  const forDrafts = domain === 'sales'
  const allowExpenseDraftActions = domain === 'expenses' && can.expensesDrafts
  const allowContactDelete = domain === 'contacts' && contactKind !== undefined && can.contactsDelete

  const fresh = domain === 'contacts' || forProducts || output !== null
  const record = useRecord({ domain, contactKind, id }, { enabled: alive, fresh })
  const detail = record.data
  const same = detail?.id === id
  const product = useProductForm(id, alive && forProducts && record.since && same)
  const readsDraft = forDrafts && record.since && same && detail.docstatus === 0
  const draft = useInvoiceDraft(id, alive && readsDraft)

  const isPrintable = (one: RecordDetail | undefined) =>
    output !== null &&
    one?.id === id &&
    one.domain === output.domain &&
    one.doctype === output.doctype &&
    one.actions.canPrint === true
  /** What may be done by what is `settled`, or by what was read `since` the panel opened and may be read again now. */
  const allowedBy = (known: 'settled' | 'since') => {
    const hasProduct = forProducts && record.since && same && product[known] && product.data?.itemCode === id
    const { modified } = draft.data ?? {}
    const hasDraft =
      readsDraft && draft[known] && draft.data?.name === id && typeof modified === 'string' && modified !== ''
    return {
      output: record[known] && isPrintable(detail),
      deleteContact: allowContactDelete && record[known] && detail?.actions.canDelete === true,
      editProduct: hasProduct && product.data?.actions?.canEdit === true,
      deleteProduct: hasProduct && can.inventoryProductsDelete && product.data?.actions?.canDelete === true,
      editInvoice: hasDraft && draft.data?.actions?.canEdit === true,
      deleteInvoice: hasDraft && draft.data?.actions?.canDelete === true,
      editExpense: allowExpenseDraftActions && Boolean(detail?.actions.canEdit),
      deleteExpense: allowExpenseDraftActions && Boolean(detail?.actions.canDelete),
      taskBoard: domain === 'projects' && can.projectsTaskBoard,
    }
  }
  const offers = allowedBy('settled')

  /** Closes the panel and forgets the record, without anything reading it again. */
  const leave = (refresh: () => void) => {
    flushSync(() => setDeleted(true))
    if (actions.isShown()) flushSync(onClose)
    refresh()
  }

  const deletes = {
    contact: async () => {
      if (!contactKind) throw new Error('This contact cannot be deleted')
      await deleteContact(contactKind, id, record.again)
      leave(() => refreshAfterContactDelete(client, contactKind, id))
    },
    product: async () => {
      await deleteProduct(id, { record: record.again, form: () => readProductForm(id) })
      leave(() => refreshProductQueries(client, id))
    },
    invoice: async () => {
      await deleteRecord({ domain, id }, async () => {
        const now = await draft.again()
        if (now?.name !== id) throw new Error('This Sales Invoice draft is no longer available.')
        if (typeof now.modified !== 'string' || now.modified === '' || now.actions?.canDelete !== true) {
          throw new Error('Delete permission is no longer available for this draft.')
        }
        await writeBusiness('delete_sales_invoice', { name: id, modified: now.modified })
      })
      leave(() => refreshAfter(client, 'sales', [recordDetailKey({ domain, id }), ['sales-invoice-draft', id]]))
    },
    expense: async () => {
      await deleteRecord({ domain, id }, () => writeBusiness('delete_expense_claim', { name: id }))
      leave(() => refreshAfter(client, 'expenses', [recordDetailKey({ domain, id }), ['expense-claim-form', id]]))
    },
  }

  const print = (name: 'print' | 'pdf') => {
    if (!output || !offers.output) return
    const place = pathname()
    void run(name, async () => {
      if (!isPrintable(await record.again())) {
        throw new Error(`Print permission is no longer available for this ${output.doctype}.`)
      }
      if (!actions.isShown() || pathname() !== place) return
      const { documents } = desktopBridge()
      // Without a preview that was looked at, it's of the invoice as it is now.
      const refresh = pdfSelection.previewId === undefined && { refresh: true }
      const input = { doctype: output.doctype, name: id, ...pdfSelection, ...refresh }
      await (name === 'print' ? documents.print(input) : documents.savePdf(input))
    })
  }

  return {
    ...actions,
    /** The record has not been deleted, nor is it being. */
    alive,
    record,
    offers,
    /** What is offered, or withheld only while it is read again. */
    places: allowedBy('since'),
    print,
    remove: (name: keyof typeof deletes) =>
      void run(name, () => changeRecord(client, deletedFrom[name], deletes[name])),
    /** What may be done couldn't be found out. */
    unknown: {
      product: forProducts && product.failed ? product.query : null,
      draft: readsDraft && draft.failed ? draft.query : null,
    },
    /** For the panels that prepare an invoice's PDF. */
    documents: same && output && detail.actions.canPrint === true ? output : null,
    pdfPreview,
    setPdfPreview,
    setPdfSelection,
  }
}
export type RecordActions = ReturnType<typeof useRecordActions>
