export { invoiceDraftQuery } from './composer/composer-queries.ts'
export { SalesInvoiceComposer } from './composer/invoice-composer.tsx'
export { DocumentEmailDraft } from './output/document-email-draft.tsx'
export { DocumentPdfControls, type PdfSelection } from './output/document-pdf-controls.tsx'
