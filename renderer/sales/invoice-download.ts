import { useState } from 'react'
import { numberOf } from '../../shared/records.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { useOneRun } from '../kit/index.ts'
import { pathname, readBusiness } from '../shell/index.ts'

export interface InvoiceKind {
  domain: 'sales' | 'purchases'
  doctype: 'Sales Invoice' | 'Purchase Invoice'
}

/** Saves the PDF of one invoice of a list at a time, after asking once more whether it may be printed. */
export const useInvoiceDownload = ({ domain, doctype }: InvoiceKind) => {
  const { running, failure, run, isShown } = useOneRun(`This ${doctype} could not be saved as a PDF.`)
  /** The invoice whose PDF was asked for last. */
  const [asked, setAsked] = useState('')

  const download = (id: string) =>
    run(async () => {
      setAsked(id)
      const place = pathname()
      const fresh = await readBusiness('record_detail', { domain, name: id })
      const same = fresh.id === id && fresh.domain === domain && fresh.doctype === doctype
      if (same && fresh.actions.canPrint !== true && fresh.docstatus === 0) {
        throw new Error(`${numberOf(fresh)} is a draft. It can be saved as a PDF once it has been submitted.`)
      }
      if (!same || fresh.actions.canPrint !== true) {
        throw new Error(`Print permission is no longer available for this ${doctype}.`)
      }
      if (!isShown() || pathname() !== place) return
      // It may have been paid since its last PDF.
      await desktopBridge().documents.savePdf({ doctype, name: id, refresh: true })
    })
  return { running: running ? asked : null, failure, download }
}
