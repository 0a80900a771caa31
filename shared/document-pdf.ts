// Invoices as PDF: what the screens ask of the main process and learn of a prepared document. Its bytes stay there.

export const invoiceDoctypes = ['Sales Invoice', 'Purchase Invoice'] as const
export type InvoiceDoctype = (typeof invoiceDoctypes)[number]

export interface DocumentPdfTarget {
  doctype: InvoiceDoctype
  name: string
}

/** Either names a PDF that was previewed, or chooses how to make one. */
export interface DocumentPdfInput extends DocumentPdfTarget {
  formatKey?: string
  /** With a statement of the customer's account. */
  statement?: boolean
  /** The day of the statement, as YYYY-MM-DD. */
  asOf?: string
  previewId?: string
  /** Makes the PDF anew, even if one of the same choices is remembered. */
  refresh?: boolean
}

interface DocumentPdfFormat {
  key: string
  label: string
  renderer: 'native' | 'vyn_tex' | 'tex_formats' | 'vyn_native'
  statementAvailable: boolean
}

export interface DocumentPdfOptions {
  doctype: string
  name: string
  available: boolean
  defaultFormat: string | null
  primaryFormat: string | null
  /** The server keeps what it renders: each PDF then has a receipt. */
  receiptsAvailable: boolean
  maxPdfBytes: number
  formats: DocumentPdfFormat[]
}

export interface DocumentPdfSnapshot {
  previewId: string
  filename: string
  formatKey: string
  /** The version of the document that was rendered. */
  sourceModified: string | null
  receiptId: string | null
  sha256: string
  statement: boolean
  asOf: string | null
}
