/*
 * Turns a request for an invoice PDF into checked bytes and a snapshot that the caller can name
 * again. `prepare` reads the document's options first, then either hands out a remembered preview
 * or gets a new PDF, by one path for `vyn` sessions and by another for the rest. New PDFs go into
 * the shared `PdfMemory`, from which later calls with the same choices are served. Session and
 * memory can change during a request, so `assertCurrent` runs again after the awaited answers and
 * stops outdated work before its result is stored or returned.
 */
import { fields, trimmed } from '../../../shared/checks.ts'
import type { DocumentPdfInput, DocumentPdfOptions } from '../../../shared/document-pdf.ts'
import { desktopApiPath } from '../../../shared/endpoint-policy.ts'
import { KnownFailure } from '../../../shared/failures.ts'
import { type PdfMethod, sha256 } from '../../core/index.ts'
import { type DesktopSession, PermissionDeniedError } from '../../identity/index.ts'
import type { ApiRequest } from '../api-request.ts'
import { ONE_CHOICE } from './input.ts'
import { normalizeDocumentPdfOptions, vynPdfOptions } from './options.ts'
import { type PdfMemory, type PreparedDocumentPdf, prepared } from './pdf-memory.ts'
import { type DocumentPdfReceipt, sameDocumentPdf, startsAsPdf, verifyDocumentPdf } from './receipt.ts'

export const PDF_NOT_ALLOWED = 'You do not have permission to print this document'

/** The client as the documents see it, always speaking for the signed-in session. */
interface PdfSource {
  /** Fails when nobody is signed in. */
  session(): DesktopSession
  assertSession(expected: DesktopSession): void
  request(request: ApiRequest): Promise<unknown>
  /** Asks the workspace's own methods for documents. */
  documentPdfRequest(
    expected: DesktopSession,
    method: 'GET' | 'POST',
    endpoint: PdfMethod,
    values: Record<string, unknown>,
  ): Promise<unknown>
  vynPdf(expected: DesktopSession, doctype: string, name: string): Promise<Uint8Array>
}

export type PdfSelection = Omit<DocumentPdfInput, 'doctype' | 'name'>

/** One attempt to get a PDF, for the user who was signed in when it began. */
interface Attempt {
  session: DesktopSession
  doctype: string
  name: string
  /** What people call the document. */
  number: string
  options: DocumentPdfOptions
  /**
   * Throws once the session, or the generation of the memory, is no longer the one that the
   * attempt began with.
   */
  assertCurrent(): void
}

const expiredPreview = () =>
  new KnownFailure('gone', 'This PDF preview expired. Generate a new preview before continuing.')

/**
 * Any doctype but `Sales Invoice` is looked up among the purchases, so the doctype must already be
 * known to be an invoice's when it gets here.
 */
export const invoiceDetailRequest = (doctype: string, name: string) => ({
  method: 'GET' as const,
  path: desktopApiPath('record_detail'),
  params: { domain: doctype === 'Sales Invoice' ? 'sales' : 'purchases', name },
})

/** Has invoices rendered as PDF, and gives the same PDF again to whoever names its preview or makes the same choices. */
export class DocumentPdfs {
  constructor(
    private readonly memory: PdfMemory,
    private readonly source: PdfSource,
  ) {}

  /** Asked for whenever the document is opened. It may have been paid since its last PDF, and a statement is of its day. */
  async options(doctype: string, name: string): Promise<DocumentPdfOptions> {
    // Runs before the request goes out, so the choices are forgotten even if reading the options
    // then fails.
    this.memory.forgetChoices({ doctype, name })
    return (await this.known(doctype, name)).options
  }

  /**
   * Both `options` and `prepare` come through here. For a `vyn` session the record is therefore
   * fetched, and the right to print checked, even when the PDF itself is already remembered.
   */
  private async known(doctype: string, name: string): Promise<Pick<Attempt, 'options' | 'number'>> {
    const session = this.source.session()
    if (session.backend !== 'vyn') {
      const answer = await this.source.documentPdfRequest(session, 'GET', 'document_pdf_options', { doctype, name })
      return { options: normalizeDocumentPdfOptions(answer, doctype, name), number: name }
    }
    const record = fields(await this.source.request(invoiceDetailRequest(doctype, name)))
    // `canPrint` must be exactly true, so a missing flag refuses as well. An answer about another
    // record ends in the same error.
    if (record.id !== name || record.doctype !== doctype || fields(record.actions).canPrint !== true)
      throw new PermissionDeniedError(PDF_NOT_ALLOWED)
    // Without a usable number the record's name takes its place, since the file name is built from
    // this value.
    return { options: vynPdfOptions(doctype, name), number: trimmed(record.number) || name }
  }

  async prepare(doctype: string, name: string, selection: PdfSelection): Promise<PreparedDocumentPdf> {
    const { memory, source } = this
    const session = source.session()
    // Copied before the first await. `forget` raises the number in the memory, so a later
    // difference shows that the memory was cleared in the meantime.
    const { generation } = memory
    const assertCurrent = () => {
      source.assertSession(session)
      if (memory.generation !== generation) throw new Error('Your session changed while preparing this PDF.')
    }
    const { options, number } = await this.known(doctype, name)
    assertCurrent()
    const attempt = { session, doctype, name, number, options, assertCurrent }

    // The default applies when no format was chosen. It may be null if the server names none; then
    // no format matches further down and the request is refused as unsupported.
    const { formatKey = options.defaultFormat, statement, asOf, previewId, refresh } = selection
    // The key holds the format after the default is filled in, so naming the default format and
    // leaving it out share one preview. `statement` isn't evened out like that: left out it
    // becomes null, while false stays false, so these two are rendered separately.
    const key = JSON.stringify([doctype, name, formatKey, statement ?? null, asOf ?? null])
    if (previewId !== undefined) {
      // Looks at `selection.formatKey` because the local `formatKey` already holds the default,
      // which would make a bare preview id seem to come with a choice.
      const alone = [selection.formatKey, statement, asOf, refresh].every(choice => choice === undefined)
      return this.again(attempt, previewId, alone)
    }
    // A refresh skips the lookup; `remember` then points the same key to the new preview.
    const known = refresh ? undefined : memory.chosen(key)
    if (known !== undefined) return this.again(attempt, known, true)

    const format = options.formats.find(one => one.key === formatKey)
    if (!options.available || !format)
      throw new KnownFailure('unsupported', 'The configured print format is unavailable. Choose an available format.')
    // A date counts as a statement option even when `statement` is false or left out.
    if ((statement || asOf !== undefined) && !format.statementAvailable)
      throw new KnownFailure('unsupported', 'Statement options are unavailable for this format.')
    const render =
      session.backend === 'vyn'
        ? this.fetchFromPos(attempt, format.key)
        : this.render(attempt, format.key, { statement, asOf })
    // The PDF is awaited before `remember` is called, so a failed or outdated attempt leaves the
    // memory as it was.
    return memory.remember({ doctype, name, selection: key }, await render)
  }

  /** The remembered PDF. What the server keeps must still be what the user saw. */
  private async again(attempt: Attempt, previewId: string, alone: boolean): Promise<PreparedDocumentPdf> {
    const { session, doctype, name, options, assertCurrent } = attempt
    const preview = this.memory.preview(previewId)
    // For an unknown or dropped id `preview?.doctype` is undefined and differs from the doctype,
    // so the first comparison also covers the missing preview before `preview.name` is read.
    if (preview?.doctype !== doctype || preview.name !== name) throw expiredPreview()
    if (!alone) throw new Error(ONE_CHOICE)
    const { receipt, content } = preview
    // Without a receipt id there is nothing to ask the server for, so the bytes in the memory are
    // used.
    if (receipt.receiptId === null) {
      if (!content) throw expiredPreview()
      return prepared(previewId, receipt, content)
    }
    const answer = await this.source.documentPdfRequest(session, 'GET', 'resolve_document_pdf', {
      receipt_id: receipt.receiptId,
      doctype,
      name,
    })
    const { formatKey } = receipt
    // The statement choices aren't among the expectations here; `sameDocumentPdf` compares them
    // with the stored receipt below.
    const current = verifyDocumentPdf(answer, { session, doctype, name, formatKey, maximumBytes: options.maxPdfBytes })
    assertCurrent()
    if (!sameDocumentPdf(current, receipt))
      throw new KnownFailure('gone', 'The retained PDF changed. Generate a new preview before continuing.')
    // The stored receipt fits the fresh bytes, because the hash is among the compared fields and
    // was checked against these bytes.
    return prepared(previewId, receipt, current.content)
  }

  private async render(
    { session, doctype, name, options, assertCurrent }: Attempt,
    formatKey: string,
    { statement, asOf }: Pick<PdfSelection, 'statement' | 'asOf'>,
  ): Promise<DocumentPdfReceipt> {
    const answer = await this.source.documentPdfRequest(session, 'POST', 'render_document_pdf', {
      doctype,
      name,
      format_key: formatKey,
      statement,
      as_of: asOf,
    })
    assertCurrent()
    const maximumBytes = options.maxPdfBytes
    const receipt = verifyDocumentPdf(answer, { session, doctype, name, formatKey, maximumBytes, statement, asOf })
    // A server that announced receipts has to give one. Without this check the PDF would be
    // remembered as one that the server doesn't keep, and later uses would no longer ask for it.
    if (options.receiptsAvailable && receipt.receiptId === null)
      throw new KnownFailure('declined', 'The server did not retain the PDF receipt. Generate the PDF again.')
    return receipt
  }

  private async fetchFromPos(
    { session, doctype, name, number, options, assertCurrent }: Attempt,
    formatKey: string,
  ): Promise<DocumentPdfReceipt> {
    const content = await this.source.vynPdf(session, doctype, name)
    assertCurrent()
    // These bytes come without a receipt, so their size and their opening characters are what can
    // be checked. The hash below is computed here and not compared with anything.
    if (content.byteLength > options.maxPdfBytes || !startsAsPdf(content))
      throw new KnownFailure('declined', 'Vyn did not return a valid PDF.')
    // The null `receiptId` makes `remember` keep the bytes. In the file name each character other
    // than a letter, digit, dot, underscore or hyphen becomes a hyphen: `INV/2026 7` gives
    // `INV-2026-7.pdf`.
    return {
      content,
      filename: `${number.replace(/[^\p{L}\p{N}._-]/gu, '-')}.pdf`,
      formatKey,
      sourceModified: null,
      receiptId: null,
      sha256: sha256(content),
      statement: false,
      asOf: null,
    }
  }
}
