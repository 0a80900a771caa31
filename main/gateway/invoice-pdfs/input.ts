/*
 * Checks an untyped request for an invoice PDF and narrows it to a typed one. `documentPdfInput`
 * refuses unknown keys, reads the document through `readInvoiceTarget`, and then checks the
 * choices one by one. What comes out names the document with either a preview id alone or the
 * choices for a PDF. The first thing that doesn't fit throws an error with a sentence for its
 * case.
 */
import { compact, exactText, hasControlCharacters, hasOnlyKeys, isIsoDate, isRecord } from '../../../shared/checks.ts'
import { type DocumentPdfInput, type DocumentPdfTarget, invoiceDoctypes } from '../../../shared/document-pdf.ts'
import { INVALID_RECEIPT } from './options.ts'

const keys = ['doctype', 'name', 'formatKey', 'statement', 'asOf', 'previewId', 'refresh']
export const UNSUPPORTED_PDF_REQUEST = 'This PDF request is not supported.'
export const NOT_AN_INVOICE = 'This document cannot be printed or exported.'
export const ONE_CHOICE = 'Use the selected preview or generate a new PDF.'

/**
 * The maximum is inclusive, and nothing is trimmed.
 */
const isText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value !== '' && value.length <= maximum && !hasControlCharacters(value)

/** The invoice that the request names; any other document is refused with the sentence. */
export const readInvoiceTarget = (value: unknown, sentence: string): DocumentPdfTarget => {
  // A value that isn't a record leaves the doctype undefined, which matches no invoice and ends in
  // the same refusal.
  const { doctype, name } = isRecord(value) ? value : {}
  const known = invoiceDoctypes.find(one => one === doctype)
  const exact = exactText(name, 140)
  if (!known || exact === '') throw new Error(sentence)
  return { doctype: known, name: exact }
}

export const documentPdfInput = (value: unknown): DocumentPdfInput => {
  if (!isRecord(value) || !hasOnlyKeys(value, keys)) throw new Error(UNSUPPORTED_PDF_REQUEST)
  const target = readInvoiceTarget(value, NOT_AN_INVOICE)
  const { formatKey, statement, asOf, previewId, refresh } = value
  if (formatKey !== undefined && !isText(formatKey, 160)) throw new Error(INVALID_RECEIPT)
  if (statement !== undefined && typeof statement !== 'boolean')
    throw new Error('Choose whether to include a statement.')
  if (asOf !== undefined && !isIsoDate(asOf)) throw new Error('Choose a valid statement date.')
  if (refresh !== undefined && typeof refresh !== 'boolean') throw new Error(UNSUPPORTED_PDF_REQUEST)
  if (previewId !== undefined) {
    if (!isText(previewId, 180)) throw new Error(INVALID_RECEIPT)
    const alone = [formatKey, statement, asOf, refresh].every(choice => choice === undefined)
    // Tests the length and the characters of an id as `randomUUID` writes them. Whether such a
    // preview still exists is found out later, in `DocumentPdfs`.
    if (!alone || !/^[0-9a-f-]{36}$/i.test(previewId)) throw new Error(ONE_CHOICE)
    return { ...target, previewId }
  }
  return compact({ ...target, formatKey, statement, asOf, refresh })
}
