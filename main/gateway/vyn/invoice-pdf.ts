/*
 * Downloads the PDF of a sales invoice in two steps. The service is first asked, with the session,
 * for a signed address; that address is checked and then fetched through plain `http`, without the
 * session's headers. The answer has to succeed and also begin as a PDF before its bytes are
 * returned. Failures come out as errors with a message for the user.
 */
import { fields } from '../../../shared/checks.ts'
import { type HttpResponse, NoAnswerError } from '../../core/index.ts'
import { VynCapabilityError, VynRequestError } from '../errors.ts'
import { MAX_DOCUMENT_PDF_BYTES, PDF_NOT_ALLOWED, startsAsPdf } from '../invoice-pdfs/index.ts'
import { succeeded } from './raw-answer.ts'
import { positiveId, text } from './readers.ts'
import type { VynTransport } from './transport.ts'

const TIMEOUT = 60_000

const invalidPdf = () => new VynRequestError('Vyn did not return a valid PDF.')

/** The signed address must be that of this invoice at the service itself. */
const trustedAddress = (address: string, apiUrl: string, id: number): string => {
  if (!URL.canParse(address, apiUrl)) throw new VynRequestError('Vyn returned an invalid invoice download address.')
  const url = new URL(address, apiUrl)
  // The address may be relative, so it is resolved against the API's before origin and path are
  // compared. For invoice 7 the path has to be exactly '/mobile/invoices/7/pdf'; the query, which
  // holds the signature, stays in the result.
  if (url.origin !== new URL(apiUrl).origin || url.pathname !== `/mobile/invoices/${id}/pdf`)
    throw new VynRequestError('Vyn returned an untrusted invoice download address.')
  return url.href
}

/** The signature in the address is all it needs, so the session's credential stays out of it. */
const fetchSigned = async ({ http }: VynTransport, url: string): Promise<HttpResponse | null> => {
  try {
    const headers = { Accept: 'application/pdf' }
    return await http({ method: 'GET', url, headers, timeout: TIMEOUT, maximumBytes: MAX_DOCUMENT_PDF_BYTES })
  } catch (failure) {
    if (!(failure instanceof NoAnswerError)) throw failure
    // Too many bytes is a fault of the content and gets the message for a bad PDF. Other missing
    // answers become null, which `succeeded` reports in the words it is given below.
    if (failure.reason === 'too-large') throw invalidPdf()
    return null
  }
}

export const downloadPdf = async (
  vyn: VynTransport,
  doctype: string,
  name: string,
): Promise<{ content: Uint8Array<ArrayBuffer> }> => {
  if (doctype !== 'Sales Invoice')
    throw new VynCapabilityError(`${doctype} PDF export`, 'the native mobile API only exposes final sales-invoice PDFs')
  const id = positiveId(name, 'sales-invoice PDF export')
  const { download_url } = fields(await vyn.send('GET', `/invoices/${id}/pdf`))
  const answer = await fetchSigned(vyn, trustedAddress(text(download_url), vyn.apiUrl, id))
  const { bytes: content } = succeeded(answer, {
    log: vyn.log,
    logged: 'Vyn invoice PDF download failed',
    context: { invoice: id },
    denied: PDF_NOT_ALLOWED,
    failed: 'Vyn could not download this PDF',
  })
  // A successful status doesn't prove the content: an HTML page answered with 200 would otherwise
  // be saved as a PDF.
  if (!startsAsPdf(content)) throw invalidPdf()
  return { content }
}
