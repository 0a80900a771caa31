/*
 * Sends business requests for the signed-in session either to an ERPNext site or to the Vyn
 * adapter, and keeps results from crossing between accounts. `configure` has to run first and
 * again whenever the session changes; it swaps the session and both back ends together. Requests,
 * uploads and downloads note the session they began under and compare its scope before and after
 * the work. A site's answer may come from a second route after a rejection, and creations also
 * pass through a shared record of those whose outcome is unknown.
 */
import { fields } from '../../shared/checks.ts'
import type { DocumentPdfOptions } from '../../shared/document-pdf.ts'
import { failureKind, KnownFailure } from '../../shared/failures.ts'
import type { VynShift } from '../../shared/shifts.ts'
import type { PdfMethod } from '../core/index.ts'
import { type DesktopSession, hasSameOutputIdentity, requestScope, SessionExpiredError } from '../identity/index.ts'
import { readAnswer } from './answers.ts'
import { type ApiRequest, LONG_TIMEOUT } from './api-request.ts'
import type { DownloadedFile } from './downloaded-file.ts'
import { versionTwoPath } from './erpnext-failure.ts'
import { ErpNextSite, type UploadFile } from './erpnext-site.ts'
import { NotSentError, RouteRejection, UnknownOutcomeError } from './errors.ts'
import { DocumentPdfs, PdfMemory, type PdfSelection, type PreparedDocumentPdf } from './invoice-pdfs/index.ts'
import { OpenCreations } from './open-creations.ts'
import { addressOf, creationOf, deletedBy, findCreated, isCreation, listedBefore } from './site-creations.ts'
import { isVynSession, VynApiAdapter } from './vyn/adapter.ts'
import type { VynDocumentsApi } from './vyn/documents-api.ts'
import type { VynServices } from './vyn/transport.ts'

export interface ApiClientOptions {
  /** False turns off the second attempt of `request` on the site's second route. */
  routeFallback?: boolean
}

/** Two sessions of the same scope may see each other's answers. */
const sameScope = (left: DesktopSession | null, right: DesktopSession | null): boolean =>
  left !== null && right !== null && (left === right || requestScope(left) === requestScope(right))

/** The main process's one road to business data, always bound to the signed-in session. */
export class ApiClient {
  /**
   * Has to stand above `documents`, whose initialiser reads it.
   */
  readonly pdfs = new PdfMemory()
  private readonly documents = new DocumentPdfs(this.pdfs, {
    session: () => this.bound(),
    assertSession: expected => this.assertSession(expected),
    request: request => this.request(request),
    documentPdfRequest: (...request) => this.documentPdfRequest(...request),
    vynPdf: (expected, ...invoice) =>
      this.fenced(expected, async () => (await this.boundVyn().downloadPdf(...invoice)).content),
  })
  private session: DesktopSession | null = null
  private site: ErpNextSite | null = null
  private vyn: VynApiAdapter | null = null
  private creations: OpenCreations

  constructor(
    private readonly services: VynServices,
    private readonly options: ApiClientOptions = {},
  ) {
    this.creations = new OpenCreations(services.clock)
  }

  /**
   * Two lifetimes are kept apart. Prepared PDFs last as long as the scope, open creations as long
   * as `hasSameOutputIdentity` holds: an added right drops the PDFs, but a creation with a lost
   * answer can still be looked up. A first sign-in and a sign-out renew both.
   */
  configure(session: DesktopSession | null): void {
    const isSame = sameScope(this.session, session)
    const before = isSame ? this.vyn : null
    if (!isSame) this.pdfs.forget()
    const goesOn = session && this.session && hasSameOutputIdentity(this.session, session)
    if (!goesOn) this.creations = new OpenCreations(this.services.clock)
    this.session = session
    // The adapter receives `creations`, so this must follow their replacement above. Its check is
    // tied to the session given here, and the previous adapter is handed over only within the same
    // scope.
    this.vyn = isVynSession(session)
      ? new VynApiAdapter(this.services, session, () => this.assertSession(session), this.creations, before)
      : null
    this.site =
      session && session.backend !== 'vyn' ? new ErpNextSite(this.services.http, this.services.log, session) : null
  }

  /** What has left by then may have been done: its answer is kept back. */
  assertSession(expected: DesktopSession): void {
    // Without a session nothing matches, so signing out during a call ends in this failure as
    // well.
    if (!sameScope(this.session, expected))
      throw new KnownFailure('unavailable', 'Your Orvanta session changed. Try the operation again.')
  }

  async request(request: ApiRequest): Promise<unknown> {
    const expected = this.bound()
    if (expected.backend === 'vyn') return this.fenced(expected, () => this.boundVyn().request(request))
    const ask = async (one: ApiRequest) => {
      // A creation waits the 180 seconds of `LONG_TIMEOUT` even if the request names a shorter
      // time.
      const timeout = isCreation(one) ? LONG_TIMEOUT : one.timeout
      const answer = await this.onEitherRoute(expected, one.path, this.options.routeFallback !== false, path =>
        this.boundSite().send({ ...one, path, timeout }),
      )
      // Reading comes after the route is settled: an unreadable answer becomes an
      // `UnknownOutcomeError`, which is not retried on the second route but leaves a creation
      // open.
      return readAnswer(one, answer, this.services.log)
    }
    // Taken before the first wait, so an address made under this account is not entered in the set
    // of the next one.
    const { made } = this.creations
    const creation = creationOf(request)
    if (!creation) {
      const deleted = deletedBy(request)
      // The site may give its number to the next one.
      const wasMade = deleted !== null && made.delete(deleted)
      return ask(request).catch(failure => {
        // The address was taken out before the deletion was sent. After `unavailable` or `gone`
        // the record may no longer exist, so it stays out; any other failure, even one of no known
        // kind, puts it back.
        const mayBeGone = ['unavailable', 'gone'].includes(failureKind(failure) ?? '')
        if (wasMade && !mayBeGone) made.add(deleted)
        throw failure
      })
    }
    const address = (id: unknown) => addressOf(creation.kind, id)
    // The test given to `findCreated` marks ids that can't be the lost record: with 7 listed
    // before the first attempt and 8 made here since, it is true for both and false for 9.
    const record = await this.createOnce(
      creation,
      () => ask(request),
      (before: ReadonlySet<unknown>) => findCreated(ask, creation, id => before.has(id) || made.has(address(id))),
      () => listedBefore(ask, creation),
      request.formKey,
    )
    // A record that was found is entered like a new one, so a later search for a lost record can
    // tell it apart.
    made.add(address(fields(record).id))
    return record
  }

  /**
   * Makes a record in a workspace, whose site knows no keys by which it would recognise a repeated creation. When the
   * answer to the same `input` got lost before, `find` looks first whether the record is there. What can't be told by
   * itself is told by what wasn't there yet: `look` reads that before the first attempt.
   */
  async createOnce<T, Before = undefined>(
    input: unknown,
    create: () => Promise<T>,
    find: (before: Before) => Promise<T | null>,
    look?: () => Promise<Before>,
    formKey?: string,
  ): Promise<T> {
    // Both are held from the start, because `configure` may replace them while this waits; the
    // session is compared again when a creation fails.
    const { creations, session } = this
    const creation = creations.begin(JSON.stringify(input), formKey)
    const { isRepeated } = creation
    // Starts as true for a repetition, so a failing `find` keeps the earlier attempt open. If
    // `look` fails on a first attempt, nothing was sent and nothing stays open.
    let isOpen = isRepeated
    try {
      const found = isRepeated ? await find(creation.before as Before) : null
      // Must precede `create`, or the new record itself could be among those that were there
      // before.
      if (!isRepeated) creation.before = await look?.()
      // Null from `find` leads to a new creation. If that fails, an `UnknownOutcomeError` or a
      // changed scope leaves it open and a plain refusal closes it, while a `NotSentError` keeps
      // open what an earlier attempt had left in doubt.
      const made =
        found ??
        (await create().catch(failure => {
          // An answer that is kept back, since the user's rights have changed meanwhile, tells as little as a lost one.
          const isTold = !(failure instanceof UnknownOutcomeError) && sameScope(this.session, session)
          // What never left says nothing of an earlier attempt.
          isOpen = !isTold || (isRepeated && failure instanceof NotSentError)
          throw failure
        }))
      isOpen = false
      return made
    } finally {
      if (isOpen) creations.leaveOpen(creation)
    }
  }

  async uploadMultipart(
    path: string,
    values: Record<string, string>,
    files: UploadFile[],
    timeout?: number,
  ): Promise<unknown> {
    const expected = this.bound()
    if (expected.backend === 'vyn')
      throw new Error('Multipart uploads to the workspace are not available for a Vyn POS session')
    // The `true` allows the second route whatever `routeFallback` says.
    return this.onEitherRoute(expected, path, true, route => this.boundSite().upload(route, values, files, timeout))
  }

  async downloadFile(fileUrl: string): Promise<DownloadedFile> {
    const expected = this.bound()
    if (expected.backend === 'vyn') throw new Error('Workspace file downloads are not available for a Vyn POS session')
    return this.fenced(expected, () => this.boundSite().download(fileUrl))
  }

  /** Every operation is refused once the client serves another session than the expected one. */
  vynDocuments(expected: DesktopSession | null = this.session): VynDocumentsApi {
    const session = this.bound()
    if (!expected) throw new SessionExpiredError()
    this.assertSession(expected)
    if (session.backend !== 'vyn') throw new Error('Vyn documents are not available for an Enterprise workspace')
    const { library } = this.boundVyn()
    // The library is taken once, but the session is compared on each operation: an object handed
    // out earlier still passes this check after a token renewal and refuses after a change of
    // scope.
    const guard = <T>(work: () => Promise<T>): Promise<T> => this.fenced(expected, work)
    return {
      documents: params => guard(() => library.documents(params)),
      documentFolders: () => guard(() => library.documentFolders()),
      uploadDocument: input => guard(() => library.uploadDocument(input)),
      updateDocument: (id, patch) => guard(() => library.updateDocument(id, patch)),
      deleteDocument: id => guard(() => library.deleteDocument(id)),
      downloadDocument: id => guard(() => library.downloadDocument(id)),
    }
  }

  async vynShifts(): Promise<VynShift[]> {
    return this.bound().backend === 'vyn' ? this.boundVyn().shifts() : []
  }

  async documentPdfOptions(doctype: string, name: string): Promise<DocumentPdfOptions> {
    return this.documents.options(doctype, name)
  }

  /** The PDF of an invoice: the one that was previewed, or a new one. */
  async downloadPdf(doctype: string, name: string, selection: PdfSelection = {}): Promise<PreparedDocumentPdf> {
    return this.documents.prepare(doctype, name, selection)
  }

  async documentPdfRequest(
    expected: DesktopSession,
    method: 'GET' | 'POST',
    endpoint: PdfMethod,
    values: Record<string, unknown>,
  ): Promise<unknown> {
    return this.fenced(expected, () => this.boundSite().documentPdf(method, endpoint, values))
  }

  private bound(): DesktopSession {
    if (!this.session) throw new SessionExpiredError()
    return this.session
  }

  private boundSite(): ErpNextSite {
    // Also throws for a Vyn session, which `configure` leaves without a site.
    if (!this.site) throw new SessionExpiredError()
    return this.site
  }

  private boundVyn(): VynApiAdapter {
    if (!this.vyn) throw new SessionExpiredError()
    return this.vyn
  }

  /** No answer and no failure of one account ever reaches another. */
  private async fenced<T>(expected: DesktopSession, work: () => Promise<T>): Promise<T> {
    // The first check keeps work from starting for the wrong account; the others follow a success
    // and a failure. If the check after a success throws, the catch repeats it and throws the same
    // kind of failure, so the result is dropped.
    this.assertSession(expected)
    try {
      const result = await work()
      this.assertSession(expected)
      return result
    } catch (failure) {
      this.assertSession(expected)
      throw failure
    }
  }

  private async onEitherRoute(
    expected: DesktopSession,
    path: string,
    mayFallBack: boolean,
    attempt: (path: string) => Promise<unknown>,
  ): Promise<unknown> {
    try {
      return await this.fenced(expected, () => attempt(path))
    } catch (failure) {
      // A changed session is no `RouteRejection`, so it ends the call here without a second
      // request.
      if (!(failure instanceof RouteRejection)) throw failure
      const second = mayFallBack ? versionTwoPath(path) : null
      // Callers never see the `RouteRejection` itself but its cause, here and after the second
      // attempt.
      if (second === null) throw failure.cause
      this.services.log('info', 'Retrying on the v2 route after a v1 rejection', { path })
      try {
        return await this.fenced(expected, () => attempt(second))
      } catch (again) {
        throw again instanceof RouteRejection ? again.cause : again
      }
    }
  }
}
