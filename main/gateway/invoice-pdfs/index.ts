// Invoices as PDF, as the client offers them for both back ends.
export { DocumentPdfs, invoiceDetailRequest, PDF_NOT_ALLOWED, type PdfSelection } from './document-pdfs.ts'
export {
  documentPdfInput,
  NOT_AN_INVOICE,
  readInvoiceTarget,
  UNSUPPORTED_PDF_REQUEST,
} from './input.ts'
export { MAX_DOCUMENT_PDF_BYTES } from './options.ts'
export { PdfMemory, type PreparedDocumentPdf } from './pdf-memory.ts'
export { startsAsPdf } from './receipt.ts'
