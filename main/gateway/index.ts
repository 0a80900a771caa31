// The business data gateway, as the other features of the main process may use it.
export { ApiClient } from './api-client.ts'
export { DashboardCache } from './dashboard-cache.ts'
export { NotSentError, UnknownOutcomeError } from './errors.ts'
export { registerChosenFiles } from './exports/index.ts'
export {
  documentPdfInput,
  invoiceDetailRequest,
  MAX_DOCUMENT_PDF_BYTES,
  NOT_AN_INVOICE,
  type PreparedDocumentPdf,
  readInvoiceTarget,
  startsAsPdf,
  UNSUPPORTED_PDF_REQUEST,
} from './invoice-pdfs/index.ts'
export { OpenCreations } from './open-creations.ts'
export {
  assertDashboardFiltersAccess,
  assertDashboardWorkspace,
  assertRendererApiAccess,
  assertRendererWorkspace,
  hasRendererWorkspace,
  hasUsableAppSession,
} from './policy/access.ts'
export { unavailableScope } from './policy/data-scope.ts'
export { assertRendererApiRequest } from './policy/request.ts'
export { query } from './query.ts'
export { uploadForm } from './vyn/documents/upload-form.ts'
export { isVynDocumentId } from './vyn/documents-api.ts'
