// Invoices as documents, and the rule that everything shares that leaves the application as one.
export { assertInvoiceOutputWorkspace, DocumentOutputs } from './document-outputs.ts'
export type { ViewGuard } from './navigation-guard.ts'
export { registerDocumentOutput } from './register.ts'
