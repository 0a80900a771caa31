/*
 * Answers four requests about the PDF of an invoice: its options, a preview, saving and printing.
 * Each runs under a view guard from `outputs.watching`; its input is checked, an up-to-date
 * session is fetched and held against the doctype and name, and `outputs.fence` ties session,
 * document and view together as `assertCurrent`. The three that need the file share one path,
 * which downloads inside `outputs.exclusively`, checks the bytes and passes them to a delivery
 * step within that same run. Saving and printing ask `assertCurrent` again after their dialogs,
 * since much can change while the user decides.
 */
import type { Dialogs, Windows } from '../../platform/index.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { hasOnlyKeys, isRecord } from '../../shared/checks.ts'
import type { DocumentPdfOptions, DocumentPdfSnapshot, InvoiceDoctype } from '../../shared/document-pdf.ts'
import { KnownFailure } from '../../shared/failures.ts'
import type { Gets } from '../../shared/messages.ts'
import { type LiveWindow, type Requests, unread, writeChosenFile } from '../core/index.ts'
import {
  type ApiClient,
  documentPdfInput,
  MAX_DOCUMENT_PDF_BYTES,
  NOT_AN_INVOICE,
  type PreparedDocumentPdf,
  readInvoiceTarget,
  startsAsPdf,
  UNSUPPORTED_PDF_REQUEST,
} from '../gateway/index.ts'
import { type DesktopSession, SessionExpiredError } from '../identity/index.ts'
import type { SessionParts } from '../session/index.ts'
import { assertInvoiceOutputWorkspace, type DocumentOutputs } from './document-outputs.ts'
import type { ViewGuard } from './navigation-guard.ts'
import { PdfWindows } from './pdf-windows.ts'

interface DocumentOutputServices {
  broker: SessionParts['broker']
  outputs: DocumentOutputs
  api: Pick<ApiClient, 'documentPdfOptions' | 'downloadPdf'>
  windows: Pick<Windows, 'showPdf'>
  dialogs: Pick<Dialogs, 'saveFile' | 'print'>
  liveWindow: LiveWindow
}

/** A checked PDF, with what is to be asked again after every further wait. */
interface Output extends PreparedDocumentPdf {
  doctype: InvoiceDoctype
  session: DesktopSession
  /**
   * Throws when the output may no longer go on; it does not answer false, so a caller that needs a
   * boolean has to catch.
   */
  assertCurrent: () => void
}

class InvoiceOutput {
  private readonly pdfWindows: PdfWindows

  constructor(private readonly services: DocumentOutputServices) {
    this.pdfWindows = new PdfWindows(services.broker, services.windows, services.liveWindow)
  }

  async options(input: unknown, view: ViewGuard): Promise<DocumentPdfOptions> {
    if (!isRecord(input) || !hasOnlyKeys(input, ['doctype', 'name'])) throw new Error(UNSUPPORTED_PDF_REQUEST)
    const { doctype, name } = readInvoiceTarget(input, NOT_AN_INVOICE)
    const session = await this.allowedSession(doctype, name)
    const { outputs, api } = this.services
    const assertCurrent = outputs.fence(session, doctype, name, view)
    return outputs.asking(session, assertCurrent, () => api.documentPdfOptions(doctype, name))
  }

  /** Prepares the PDF and hands it to `deliver`, all as one output. */
  async output<T>(
    request: unknown,
    view: ViewGuard,
    refusal: string,
    deliver: (output: Output) => Promise<T>,
  ): Promise<T> {
    // The result is dropped. This call comes first so that a wrong target is refused in the words
    // of the action asked for, before the rest of the request is read.
    readInvoiceTarget(request, refusal)
    const { doctype, name, ...selection } = documentPdfInput(request)
    const session = await this.allowedSession(doctype, name)
    // Otherwise it would keep the next page's output from beginning.
    view.assertCurrent()
    const { outputs, api } = this.services
    // The promise returned here covers `deliver` too, so a save dialog left open still belongs to
    // this exclusive run.
    return outputs.exclusively(async () => {
      const assertCurrent = outputs.fence(session, doctype, name, view)
      const ask = () => api.downloadPdf(doctype, name, selection)
      const { content, pdf } = await outputs.asking(session, assertCurrent, ask)
      // Exactly the maximum size still passes. Checked here once, so that no delivery step has to
      // look at the bytes again.
      if (content.byteLength > MAX_DOCUMENT_PDF_BYTES || !startsAsPdf(content))
        throw new KnownFailure('declined', 'The server returned an invalid PDF.')
      return deliver({ content, pdf, doctype, session, assertCurrent })
    })
  }

  /**
   * The delivery steps are arrow fields because they are passed on as bare values, such as
   * `invoices.preview`, and still need `this`.
   */
  readonly preview = async ({ content, pdf, session, assertCurrent }: Output): Promise<DocumentPdfSnapshot> => {
    await this.pdfWindows.show({ title: pdf.filename, bytes: content }, session, assertCurrent)
    return pdf
  }

  readonly save = async ({ content, pdf, doctype, assertCurrent }: Output): Promise<boolean> => {
    const path = await this.services.dialogs.saveFile(
      {
        title: `Save ${doctype} PDF`,
        suggested: pdf.filename,
        filters: [{ name: 'PDF document', extensions: ['pdf'] }],
      },
      this.services.liveWindow() ?? undefined,
    )
    // Closing the dialog without a choice is an ordinary answer of false, not a failure.
    if (!path) return false
    // Stands between the dialog and the write: if it throws, nothing has been written to the
    // chosen path.
    assertCurrent()
    await writeChosenFile(path, content)
    return true
  }

  readonly print = async ({ content, pdf, assertCurrent }: Output): Promise<boolean> => {
    // The callback below can only answer yes or no, so the reason for a no is kept here and thrown
    // once the dialog call has returned.
    let refusal: unknown = null
    const outcome = await this.services.dialogs.print(
      { title: pdf.filename, pdf: content },
      this.services.liveWindow() ?? undefined,
      () => {
        try {
          assertCurrent()
          return true
        } catch (failure) {
          refusal = failure
          return false
        }
      },
    )
    // Goes before the outcome is read; otherwise a lapsed session or view would be reported as a
    // cancelled or failed print.
    if (refusal !== null) throw refusal
    if (outcome.kind !== 'failed') return outcome.kind === 'printed'
    // A failure whose reason mentions cancelling counts as the user's choice: "Print job canceled"
    // gives false, while "No paper" throws "The invoice could not be printed: No paper". An empty
    // reason adds no colon.
    if (/cancel/i.test(outcome.reason)) return false
    throw new Error(`The invoice could not be printed${outcome.reason && `: ${outcome.reason}`}`)
  }

  private async allowedSession(doctype: InvoiceDoctype, name: string): Promise<DesktopSession> {
    const active = await this.services.broker.upToDateSession()
    // Runs before the test for a missing session, so whatever it throws takes precedence over
    // `SessionExpiredError`.
    assertInvoiceOutputWorkspace(active, doctype, name)
    if (!active) throw new SessionExpiredError()
    return active
  }
}

/** Must come before the other features that observe the session: its documents go first when the session does. */
export const registerDocumentOutput = (requests: Requests, services: DocumentOutputServices): void => {
  const invoices = new InvoiceOutput(services)
  const NOT_PRINTED = 'This document cannot be printed'
  const NOT_EXPORTED = 'This document cannot be exported'
  const handle = <K extends RequestKey>(key: K, act: (input: unknown, view: ViewGuard) => Promise<Gets<K>>) =>
    requests.handle(key, unread, (input, from) => services.outputs.watching(from, view => act(input, view)))
  handle('pdfOptions', (input, view) => invoices.options(input, view))
  handle('previewPdf', (input, view) => invoices.output(input, view, NOT_PRINTED, invoices.preview))
  handle('savePdf', (input, view) => invoices.output(input, view, NOT_EXPORTED, invoices.save))
  handle('printDocument', (input, view) => invoices.output(input, view, NOT_PRINTED, invoices.print))
}
