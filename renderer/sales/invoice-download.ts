import { useEffect, useRef, useState } from 'react'
import type { RecordDetail } from '../../shared/records.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { messageOf } from '../kit/index.ts'
import { pathname, readBusiness } from '../shell/index.ts'

export interface InvoiceKind {
  domain: 'sales' | 'purchases'
  doctype: 'Sales Invoice' | 'Purchase Invoice'
}

/** Saves the PDF of one invoice of a list at a time, after asking once more whether it may be printed. */
export const useInvoiceDownload = ({ domain, doctype }: InvoiceKind) => {
  /** The invoice whose PDF is being made. */
  const [running, setRunning] = useState<string | null>(null)
  const [failure, setFailure] = useState('')
  // Known within the click itself, before anything is drawn anew.
  const busy = useRef(false)
  const shown = useRef(false)
  useEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
    }
  }, [])

  const download = async (id: string) => {
    if (busy.current) return
    busy.current = true
    setRunning(id)
    setFailure('')
    const place = pathname()
    try {
      const fresh = await readBusiness<RecordDetail>('record_detail', { domain, name: id })
      const same = fresh.id === id && fresh.domain === domain && fresh.doctype === doctype
      if (!same || fresh.actions.canPrint !== true) {
        throw new Error(`Print permission is no longer available for this ${doctype}.`)
      }
      if (!shown.current || pathname() !== place) return
      await desktopBridge()?.documents.savePdf({ doctype, name: id })
    } catch (error) {
      if (shown.current) setFailure(messageOf(error, `This ${doctype} could not be saved as a PDF.`))
    } finally {
      busy.current = false
      if (shown.current) setRunning(null)
    }
  }
  return { running, failure, download }
}
