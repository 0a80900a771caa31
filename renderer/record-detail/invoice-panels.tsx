import { useState } from 'react'
import { DocumentEmailDraft, DocumentPdfControls } from '../invoices/index.ts'
import { isRefusal } from '../kit/index.ts'
import { sessionHintsVynAi, useAppStore } from '../shell/index.ts'
import type { OutputTarget, RecordActions } from './record-actions.ts'

/**
 * An invoice's PDF and the e-mail that takes it along. Once there, they stay until the invoice may no longer be printed:
 * other rights or a lost network take the record away for a while, but not the e-mail that somebody is writing.
 */
export const InvoicePanels = ({ actions, id }: { actions: RecordActions; id: string }) => {
  const { documents, record, pdfPreview, locked, reportDocument } = actions
  const assistant = useAppStore(state => sessionHintsVynAi(state.session))
  // Only a workspace keeps the PDFs that it makes, so that an e-mail can take them along.
  const isWorkspace = useAppStore(state => state.session?.backend === 'erpnext')
  const [held, setHeld] = useState<OutputTarget | null>(null)
  const known = record.data !== undefined || isRefusal(record.query.error)
  const doctype = (known ? documents : held)?.doctype
  if (known && held?.doctype !== doctype) setHeld(documents)

  if (!doctype) return null
  const shared = { doctype, name: id, disabled: locked || !documents, onBusyChange: reportDocument }
  return (
    <>
      <DocumentPdfControls
        {...shared}
        onSelectionChange={actions.setPdfSelection}
        onPreviewChange={actions.setPdfPreview}
      />
      {assistant && (pdfPreview || isWorkspace) && <DocumentEmailDraft {...shared} preview={pdfPreview} />}
    </>
  )
}
