/*
 * Asks one ERPNext site on behalf of the signed-in device and turns what comes back into a
 * payload, a file or a typed error. Each public method builds its request and hands it to ask,
 * which adds the token and reports a missing answer as null instead of throwing. A status below
 * 300 leads to the payload or, for a download, to checks of the bytes. Anything else becomes an
 * error whose type tells the caller whether the right is missing, the session has ended or the
 * work may already have been done. The class changes no state between calls, so they need no
 * order.
 */
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import { type FailureKind, KnownFailure } from '../../shared/failures.ts'
import {
  type Http,
  type HttpRequest,
  type HttpResponse,
  isSiteFailure,
  type Log,
  NoAnswerError,
  type PdfMethod,
  refusesCredential,
} from '../core/index.ts'
import { type DesktopSession, PermissionDeniedError, SessionExpiredError } from '../identity/index.ts'
import { type ApiRequest, LONG_TIMEOUT } from './api-request.ts'
import { type DownloadedFile, MAX_FILE_DOWNLOAD_BYTES, mimeTypeOf } from './downloaded-file.ts'
import {
  erpNextErrorMessage,
  exceptionName,
  normalizeFailure,
  refusalMessage,
  retryableOnVersionTwo,
  unwrapPayload,
  writtenMessage,
} from './erpnext-failure.ts'
import { kindOfAnswer, NotSentError, RouteRejection, UnknownOutcomeError } from './errors.ts'
import { MAX_DOCUMENT_PDF_BYTES, PDF_NOT_ALLOWED } from './invoice-pdfs/index.ts'
import { query } from './query.ts'

/**
 * Several files may share one field, because the form appends entries instead of replacing them.
 */
export interface UploadFile {
  field: string
  name: string
  mimeType: string
  content: Uint8Array<ArrayBuffer>
}

const JSON_TIMEOUT = 30_000
const PDF_TIMEOUT = 60_000
/**
 * Bounds the names and values of the text fields alone; the files are not counted against it.
 */
const FORM_OVERHEAD_BYTES = 1024 * 1024

const TOO_LARGE = 'This upload is too large for your workspace (over 45 MB in one request). Try fewer files at a time.'

/**
 * The closing slash matters: without it '/files-old/a.pdf' would pass as a file of '/files'.
 */
const FILE_FOLDERS = ['/files/', '/private/files/']

/** A PDF of the largest size written as Base64, with the receipt around it. */
const MAX_PDF_ANSWER_BYTES = Math.ceil((MAX_DOCUMENT_PDF_BYTES * 4) / 3) + 128 * 1024

/**
 * The address of a file of the site. The server decides by the address it ends up with, so that one is checked, with
 * dots and slashes read as the server may read them: a file's address must never reach a method of the site.
 */
export const workspaceFileUrl = (siteUrl: string, fileUrl: unknown): string => {
  const refuse = () => new KnownFailure('unsupported', 'That file cannot be downloaded from your workspace')
  const folder = typeof fileUrl === 'string' ? FILE_FOLDERS.find(start => fileUrl.startsWith(start)) : undefined
  // The bare folder '/files/' names no file and is refused like any other address.
  if (typeof fileUrl !== 'string' || folder === undefined || fileUrl.length === folder.length) throw refuse()
  // '?' and '#' would end the path early, and the URL parser reads a backslash as a slash, so the
  // text checked here would differ from the address asked.
  if (/[?#\\]/.test(fileUrl)) throw refuse()
  const site = new URL(siteUrl)
  const base = site.pathname.replace(/\/+$/, '')
  let url: URL
  try {
    // Parsing already resolves plain dots: '/files/../api/x' becomes '/api/x', which the folder
    // check below refuses.
    url = new URL(`${site.origin}${base}${fileUrl}`)
  } catch {
    throw refuse()
  }
  // Encoded slashes survive the parser. '/files/..%2f..%2fapi' is still one part after parsing;
  // decoded here it shows its '..' parts and counts as climbing.
  const path = url.pathname.replace(/%2e/gi, '.').replace(/%2f|%5c/gi, '/')
  const climbs = path.split('/').some(part => part === '.' || part === '..')
  if (url.origin !== site.origin || climbs || !FILE_FOLDERS.some(start => path.startsWith(`${base}${start}`)))
    throw refuse()
  // The parsed address is returned, not the decoded path, which serves for checking only.
  return url.href
}

/**
 * An answer counts as the site's own when its body is a site failure or carries a written message.
 * With that, 404 gives 'gone' and 417 'declined'; a 404 page from something in between gives
 * 'unavailable'.
 */
const kindOf = (answer: HttpResponse | null): FailureKind => {
  const body = answer?.json()
  return kindOfAnswer(answer?.status, isSiteFailure(body) || writtenMessage(normalizeFailure(body)) !== '')
}

/** The token was refused: the site leaves no doubt of that in its own words alone. Any other failure stays what it is. */
const orExpiry = (answer: HttpResponse | null, failure: Error): Error =>
  refusesCredential(answer) ? new SessionExpiredError(isSiteFailure(answer?.json()) ? undefined : failure) : failure

/** One workspace, asked with the token of the registered device. */
export class ErpNextSite {
  constructor(
    private readonly http: Http,
    private readonly log: Log,
    private readonly session: DesktopSession,
  ) {}

  async send(request: ApiRequest): Promise<unknown> {
    const { answer, neverLeft } = await this.ask({
      method: request.method,
      url: `${this.session.siteUrl}${request.path}${query(request.params)}`,
      body: request.body,
      timeout: request.timeout ?? JSON_TIMEOUT,
    })
    if (answer && answer.status < 300) return this.payload(answer)
    throw this.failure('API request failed', request.path, answer, neverLeft)
  }

  async upload(path: string, values: Record<string, string>, files: UploadFile[], timeout = LONG_TIMEOUT) {
    const form = new FormData()
    let overhead = 0
    for (const [name, value] of Object.entries(values)) {
      form.append(name, value)
      // Counts UTF-8 bytes, so 'é' weighs two. The check that follows runs before anything is
      // sent.
      overhead += Buffer.byteLength(name) + Buffer.byteLength(value)
    }
    if (overhead > FORM_OVERHEAD_BYTES) throw new Error(TOO_LARGE)
    for (const file of files) form.append(file.field, new Blob([file.content], { type: file.mimeType }), file.name)
    const url = `${this.session.siteUrl}${path}`
    const { answer, neverLeft } = await this.ask({ method: 'POST', url, body: form, timeout })
    if (answer && answer.status < 300) return this.payload(answer)
    // Built even for a 413, because building it also writes the log entry; only then is the
    // sentence about the size thrown instead.
    const failure = this.failure('API upload failed', path, answer, neverLeft)
    throw answer?.status === 413 ? new Error(TOO_LARGE) : failure
  }

  async download(fileUrl: string): Promise<DownloadedFile> {
    const url = workspaceFileUrl(this.session.siteUrl, fileUrl)
    const { answer } = await this.ask({
      method: 'GET',
      url,
      timeout: LONG_TIMEOUT,
      maximumBytes: MAX_FILE_DOWNLOAD_BYTES,
    })
    if (!answer || answer.status >= 300) {
      this.log('warn', 'File download failed', { status: answer?.status })
      if (answer?.status === 403) throw new PermissionDeniedError('You do not have permission to download this file')
      if (answer?.status === 404) throw new KnownFailure('gone', 'This file is no longer in your workspace')
      // Reached by a missing answer too, which has no status to match above.
      throw orExpiry(answer, new KnownFailure(kindOf(answer), 'Orvanta could not download this file'))
    }
    if (answer.bytes.length === 0) throw new KnownFailure('declined', 'Your workspace returned an empty file')
    const mimeType = mimeTypeOf(answer.headers)
    // A page in place of the file is the site's sign-in or an error.
    if (mimeType === 'text/html') throw new KnownFailure('unavailable', 'Your workspace did not return this file')
    return { content: answer.bytes, mimeType }
  }

  /** Asks one of the methods that render documents. */
  async documentPdf(method: 'GET' | 'POST', endpoint: PdfMethod, values: Record<string, unknown>): Promise<unknown> {
    // A GET carries the values in its query and has no body; a POST carries them in the body.
    const path = desktopApiPath(endpoint)
    const { answer } = await this.ask({
      method,
      url: `${this.session.siteUrl}${path}${method === 'GET' ? query(values) : ''}`,
      body: method === 'GET' ? undefined : values,
      timeout: endpoint === 'render_document_pdf' ? LONG_TIMEOUT : PDF_TIMEOUT,
      maximumBytes: MAX_PDF_ANSWER_BYTES,
    })
    if (answer && answer.status < 300) return this.payload(answer)
    const failure = normalizeFailure(answer?.json())
    this.log('warn', 'Document PDF request failed', {
      path,
      status: answer?.status,
      excType: exceptionName(failure),
    })
    if (answer?.status === 403) throw new PermissionDeniedError(PDF_NOT_ALLOWED)
    throw orExpiry(answer, new KnownFailure(kindOf(answer), erpNextErrorMessage(failure, answer?.status)))
  }

  /** The answer is null when nothing was answered. */
  private async ask(request: HttpRequest): Promise<{ answer: HttpResponse | null; neverLeft: boolean }> {
    const { tokenType, token } = this.session
    try {
      const headers = { Authorization: `${tokenType} ${token}`, Accept: 'application/json' }
      // The headers come after the spread, so they replace any that the request brought.
      return { answer: await this.http({ ...request, headers }), neverLeft: false }
    } catch (failure) {
      // Only a missing answer becomes null. Other failures of the transport pass through
      // unchanged.
      if (failure instanceof NoAnswerError) return { answer: null, neverLeft: failure.neverLeft }
      throw failure
    }
  }

  private payload(answer: HttpResponse): unknown {
    // Only undefined is refused below; a readable JSON null goes on to unwrapPayload.
    const body = answer.json()
    // A page of the site or of somebody in between, or an answer that broke off.
    if (body === undefined) throw new UnknownOutcomeError(erpNextErrorMessage(undefined))
    return unwrapPayload(body)
  }

  /**
   * Picks the error by the first rule that fits, so the order counts. A refused token comes before
   * a missing right, and a request that never left before the open outcomes, since no answer would
   * otherwise look like work that may have been done.
   */
  private failure(message: string, path: string, answer: HttpResponse | null, neverLeft: boolean): Error {
    const status = answer?.status
    const failure = normalizeFailure(answer?.json())
    const excType = exceptionName(failure)
    this.log('warn', message, { path, status, excType })
    if (refusesCredential(answer))
      return orExpiry(answer, new KnownFailure(kindOf(answer), erpNextErrorMessage(failure, status)))
    if (status === 403 || excType === 'PermissionError') return new PermissionDeniedError(refusalMessage(failure))
    const sentence = erpNextErrorMessage(failure, status)
    if (neverLeft) return new NotSentError(sentence)
    const kind = kindOf(answer)
    // A fault of the site's own leaves open what was done before it.
    const isOpen = kind === 'unavailable' || status === 500
    // A 500 with the site's own message has the kind 'declined' and still ends as an unknown
    // outcome; a 417 becomes a plain KnownFailure.
    const error = isOpen ? new UnknownOutcomeError(sentence, kind) : new KnownFailure(kind, sentence)
    // The wrapper keeps the chosen error as its cause, so the caller can still report it when no
    // other route is tried.
    return retryableOnVersionTwo(status, failure) ? new RouteRejection(error) : error
  }
}
