// The business data gateway, as the other features of the main process may use it.
export { ApiClient, type ApiClientOptions } from './api-client.ts'
export { DashboardCache, type DashboardCacheDependencies } from './dashboard-cache.ts'
export {
  documentPdfInput,
  invoiceDetailRequest,
  MAX_DOCUMENT_PDF_BYTES,
  NOT_AN_INVOICE,
  type PreparedDocumentPdf,
  readInvoiceTarget,
  startsAsPdf,
  UNSUPPORTED_PDF_REQUEST,
} from './documents/index.ts'
export type { ApiRequest, DownloadedFile, UploadFile } from './erpnext-site.ts'
export { PermissionDeniedError, SessionExpiredError, VynCapabilityError, VynRequestError } from './errors.ts'
export { type ChosenFileServices, registerChosenFiles } from './exports/index.ts'
export {
  assertDashboardFiltersAccess,
  assertDashboardWorkspace,
  assertRendererApiAccess,
  assertRendererWorkspace,
  hasPermission,
  hasRendererWorkspace,
  hasUsableAppSession,
} from './policy/access.ts'
export { assertRendererApiRequest } from './policy/request.ts'
export { isVynDocumentId } from './vyn/documents/index.ts'
export type {
  VynDocumentFolder,
  VynDocumentsApi,
  VynDocumentUpload,
  VynDocumentUploadResult,
} from './vyn/documents-api.ts'
export type { VynServices } from './vyn/transport.ts'
