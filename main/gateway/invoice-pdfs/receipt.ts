// What a workspace answers with a PDF. Nothing of the PDF is used before all of this has been checked.

import { fields, isIsoDate, isRecord, line, z } from '../../../shared/checks.ts'
import type { DocumentPdfSnapshot } from '../../../shared/document-pdf.ts'
import { sha256 } from '../../core/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { invalidReceipt, MAX_DOCUMENT_PDF_BYTES, readReceipt } from './options.ts'

/** Its `receiptId` is null when the server doesn't keep the PDF. */
export interface DocumentPdfReceipt extends Omit<DocumentPdfSnapshot, 'previewId'> {
  content: Uint8Array
  /**
   * This and the two digests below come with receipts that have an id; for the others they stay
   * undefined.
   */
  templateVersion?: string
  templateDigest?: string
  documentDigest?: string
}

export interface ExpectedPdf {
  session: DesktopSession
  doctype: string
  name: string
  formatKey: string
  /**
   * The limit that the options gave for this document, which may be lower than the general one.
   */
  maximumBytes: number
  /** Compared only when the request gave them. */
  statement?: boolean
  asOf?: string
}

const digest = z.string().regex(/^[0-9a-f]{64}$/)

/**
 * What both kinds of answer share. Five bytes is the least because the opening `%PDF-` alone takes
 * that many, and the file name may hold no slash or backslash, so it stays a bare name.
 */
const file = {
  format_key: z.string(),
  mime_type: z.literal('application/pdf'),
  byte_length: z.int().min(5).max(MAX_DOCUMENT_PDF_BYTES),
  content_base64: z.string(),
  sha256: digest,
  filename: line(180).refine(name => /^[^/\\]*\.pdf$/i.test(name)),
}

const retained = z.object({
  ...file,
  receipt_id: line(140),
  document_type: z.string(),
  document_name: z.string(),
  document_version: line(100),
  render_options: z.unknown().optional(),
  site: z.string(),
  actor: z.string(),
  template_version: line(180),
  template_digest: digest,
  document_digest: digest,
})

/**
 * `receipt_id` must be there as null. An answer that leaves it out is read by this schema too, and
 * fails.
 */
const unretained = z.object({
  ...file,
  receipt_id: z.null(),
  receipts_available: z.literal(false),
  doctype: z.string(),
  name: z.string(),
  source_modified: line(100),
})

const renderOptions = z.object({ statement: z.boolean(), as_of: z.string().refine(isIsoDate).nullable() })

const ensure = (holds: boolean) => {
  if (!holds) throw invalidReceipt()
}

/**
 * Content shorter than five bytes gives a shorter text and so false, without an error.
 */
export const startsAsPdf = (content: Uint8Array): boolean =>
  new TextDecoder('latin1').decode(content.subarray(0, 5)) === '%PDF-'

/** The bytes, if they are exactly those that the receipt describes and are written the one right way. */
const readContent = (text: string, length: number, digest: string): Uint8Array => {
  // Padded base64 takes four characters for every three bytes begun: 5 bytes need 8 characters.
  // Testing this first means that no text longer than the stated length allows is decoded.
  ensure(text.length === Math.ceil(length / 3) * 4)
  const content = Buffer.from(text, 'base64')
  ensure(content.length === length && startsAsPdf(content))
  // `Buffer.from` skips characters that aren't base64 instead of failing, so encoding the bytes
  // again is what shows a text that was written differently.
  ensure(sha256(content) === digest && content.toString('base64') === text)
  return content
}

/** Formats of this kind may leave out choices that they don't know. */
const hasOptionalChoices = (formatKey: string) => formatKey.startsWith('tex_formats:')

const readRenderOptions = (value: unknown, expected: ExpectedPdf) => {
  const { formatKey } = expected
  const lenient = hasOptionalChoices(formatKey)
  ensure(isRecord(value) || (lenient && value === undefined))
  const { statement, as_of } = fields(value)
  // A lenient format that sends no options counts as having no statement and no date. If the
  // request asked for a statement, the comparison below still refuses it, since true isn't false.
  // For other formats a missing value stays undefined and fails the schema.
  const choices = lenient ? { statement: statement ?? false, as_of: as_of ?? null } : { statement, as_of }
  const { statement: included, as_of: asOf } = readReceipt(renderOptions, choices)
  ensure(expected.statement === undefined || expected.statement === included)
  ensure(expected.asOf === undefined || expected.asOf === asOf)
  // Only `vyn_pdf` may come back with a statement or a date.
  ensure(formatKey === 'vyn_pdf' || (!included && asOf === null))
  return { statement: included, asOf }
}

/**
 * `host` includes a port that isn't the default and `hostname` never does, so a site on port 8080
 * may give its name with or without it. `URL` has already lowered the case of its own side.
 */
const isFromSite = (site: string, session: DesktopSession): boolean => {
  const { host, hostname } = new URL(session.siteUrl)
  return [host, hostname].includes(site.toLowerCase())
}

export const verifyDocumentPdf = (value: unknown, expected: ExpectedPdf): DocumentPdfReceipt => {
  const readFile = (answer: z.output<typeof retained> | z.output<typeof unretained>, choices: unknown) => {
    // Compared before `readContent`, so a file above the document's limit isn't decoded.
    ensure(answer.format_key === expected.formatKey && answer.byte_length <= expected.maximumBytes)
    return {
      content: readContent(answer.content_base64, answer.byte_length, answer.sha256),
      filename: answer.filename,
      formatKey: answer.format_key,
      sha256: answer.sha256,
      ...readRenderOptions(choices, expected),
    }
  }
  // The type of the receipt id decides which schema reads the answer, and with it which fields
  // must name the document.
  if (typeof fields(value).receipt_id !== 'string') {
    const answer = readReceipt(unretained, value)
    ensure(answer.doctype === expected.doctype && answer.name === expected.name)
    // Here the choices stand at the top level of the answer. The raw value is passed on because
    // the schema drops keys that it doesn't list, `statement` and `as_of` among them.
    return { ...readFile(answer, value), sourceModified: answer.source_modified, receiptId: null }
  }
  const answer = readReceipt(retained, value)
  ensure(answer.document_type === expected.doctype && answer.document_name === expected.name)
  // A kept PDF must have been made at the session's site and for its user, even if document and
  // format are right.
  ensure(isFromSite(answer.site, expected.session) && answer.actor === expected.session.user.id)
  return {
    ...readFile(answer, answer.render_options),
    sourceModified: answer.document_version,
    receiptId: answer.receipt_id,
    templateVersion: answer.template_version,
    templateDigest: answer.template_digest,
    documentDigest: answer.document_digest,
  }
}

/**
 * The content itself isn't listed; `sha256` stands for it. A field that is added to the receipt is
 * compared only once it is named here.
 */
const identity = [
  'filename',
  'formatKey',
  'sourceModified',
  'receiptId',
  'sha256',
  'statement',
  'asOf',
  'templateVersion',
  'templateDigest',
  'documentDigest',
] as const

export const sameDocumentPdf = (
  left: Omit<DocumentPdfReceipt, 'content'>,
  right: Omit<DocumentPdfReceipt, 'content'>,
): boolean => identity.every(key => left[key] === right[key])
