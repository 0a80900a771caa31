// How the changes of a stored draft are saved. Its server takes them for the newest version alone, and a save whose
// answer got lost has made a newer one itself.

import { useRef, useState } from 'react'
import { holds, NO_ROUNDING } from '../../../shared/same-values.ts'
import { readInvoiceDraft, updateInvoice } from './composer-queries.ts'
import { type InvoiceForm, invoiceOfDraft, type SalesInvoiceDraft, sentInvoice } from './invoice-form.ts'

const isOpen = (sent: unknown): boolean => sent === undefined

const valuesOf = (form: InvoiceForm) => ({ ...sentInvoice(form, false), taxesAndCharges: form.taxTemplate })

const isStored = (draft: SalesInvoiceDraft, form: InvoiceForm): boolean =>
  holds(valuesOf(invoiceOfDraft(draft)), valuesOf(form), isOpen, NO_ROUNDING)

export const useDraftChanges = (id: string) => {
  /** What was sent and perhaps stored. */
  const unanswered = useRef<InvoiceForm[]>([])
  /** Somebody else's version, which stands against what was typed. */
  const [newer, setNewer] = useState<SalesInvoiceDraft>()

  const saveChanges = async (form: InvoiceForm, version: string, mayGoOn: () => void): Promise<string> => {
    setNewer(undefined)
    try {
      return (await updateInvoice(id, version, sentInvoice(form, true))).id
    } catch (failure) {
      // When the draft can't be read either, the failure of the save is what the user is told.
      const stored = await readInvoiceDraft(id).catch(() => undefined)
      if (!stored || stored.modified === version) {
        unanswered.current.push(form)
        throw failure
      }
      if (isStored(stored, form)) return stored.name
      if (unanswered.current.some(earlier => isStored(stored, earlier))) {
        mayGoOn()
        return saveChanges(form, stored.modified, mayGoOn)
      }
      setNewer(stored)
      throw new Error('Somebody else has changed this draft.')
    }
  }
  return { saveChanges, newer, forgetNewer: () => setNewer(undefined) }
}
