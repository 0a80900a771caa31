import type { RecordActions } from './record-actions.ts'

/**
 * The place of `DocumentPdfControls` and `DocumentEmailDraft`, between an invoice's fields and its actions. While
 * `actions.documents` names an invoice, they get its doctype and id, `disabled` from `actions.locked`, and report into
 * `setPdfSelection`, `setPdfPreview` and `reportDocument`.
 */
export const InvoicePanels = (_: { actions: RecordActions; id: string }) => null
