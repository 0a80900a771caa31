/*
 * Reads what a server says of a document's PDFs and turns it into `DocumentPdfOptions`. An answer
 * passes the schema, is matched with the document that was asked for, and then gets its camel-case
 * names; for Vyn the options are fixed and need no answer. Whatever doesn't fit ends in one and
 * the same failure.
 */
import { boundedPositiveInteger, line, z } from '../../../shared/checks.ts'
import type { DocumentPdfOptions } from '../../../shared/document-pdf.ts'
import { KnownFailure } from '../../../shared/failures.ts'

/**
 * 52,428,800 bytes. A server may state a lower limit of its own but not a higher one.
 */
export const MAX_DOCUMENT_PDF_BYTES = 50 * 1024 * 1024
export const INVALID_RECEIPT = 'The server returned an invalid PDF receipt. Generate the PDF again.'

export const invalidReceipt = () => new KnownFailure('declined', INVALID_RECEIPT)

/** What a workspace says of its PDFs, as the schema reads it. */
export const readReceipt = <S extends z.ZodType>(schema: S, value: unknown): z.output<S> => {
  // The schema's own account of what was wrong is dropped, so callers see just the one sentence.
  const result = schema.safeParse(value)
  if (!result.success) throw invalidReceipt()
  return result.data
}

const formatKey = line(160)

/**
 * A format with an unknown renderer fails the whole answer, not just its own entry.
 */
const format = z
  .object({
    key: formatKey,
    label: line(180),
    renderer: z.enum(['native', 'vyn_tex', 'tex_formats']),
    statement_available: z.boolean(),
  })
  .transform(({ statement_available, ...rest }) => ({ ...rest, statementAvailable: statement_available }))

const answer = z
  .object({
    doctype: z.string(),
    name: z.string(),
    available: z.boolean(),
    receipts_available: z.boolean(),
    max_pdf_bytes: z.number().refine(value => boundedPositiveInteger(value, MAX_DOCUMENT_PDF_BYTES) !== 0),
    default_format: formatKey.nullish(),
    primary_pdf_format: formatKey.nullish(),
    formats: z.array(format).max(200),
  })
  .refine(({ formats, default_format, primary_pdf_format }) => {
    // A set smaller than the list means a repeated key: the keys a, b, a give a set of 2 for 3
    // formats and are refused. Defaults that are null or left out are skipped, but one that is
    // named must be in the list.
    const keys = new Set(formats.map(({ key }) => key))
    const named = [default_format, primary_pdf_format].filter(key => typeof key === 'string')
    return keys.size === formats.length && named.every(key => keys.has(key))
  })

export const normalizeDocumentPdfOptions = (value: unknown, doctype: string, name: string): DocumentPdfOptions => {
  const options = readReceipt(answer, value)
  if (options.doctype !== doctype || options.name !== name) throw invalidReceipt()
  return {
    doctype,
    name,
    available: options.available,
    defaultFormat: options.default_format ?? null,
    primaryFormat: options.primary_pdf_format ?? null,
    receiptsAvailable: options.receipts_available,
    maxPdfBytes: options.max_pdf_bytes,
    formats: options.formats,
  }
}

/** A Vyn POS business has the service's own layout and no other. */
export const vynPdfOptions = (doctype: string, name: string): DocumentPdfOptions => ({
  doctype,
  name,
  available: true,
  defaultFormat: 'vyn_native',
  primaryFormat: 'vyn_native',
  receiptsAvailable: false,
  maxPdfBytes: MAX_DOCUMENT_PDF_BYTES,
  formats: [{ key: 'vyn_native', label: 'Vyn invoice PDF', renderer: 'vyn_native', statementAvailable: false }],
})
