/*
 * Answers the requests about communications: history, e-mail accounts, drafting an e-mail with a
 * document's PDF, and saving an attachment from the Outbox. The last function binds request names
 * to readers and to one shared object that does the work. Calls to the assistant's service go
 * through `asking`, with a check from `guard` that was taken before the waiting began. The check
 * is repeated after waits, so that what was fetched in one session is not used in another.
 * Drafting and saving also run inside `outputs.exclusively` and stop when the view that asked is
 * no longer current.
 */
import type { Dialogs } from '../../platform/index.ts'
import { compact, fields } from '../../shared/checks.ts'
import type {
  CommunicationHistoryQuery,
  CommunicationPage,
  CommunicationRecord,
  CommunicationTarget,
  DocumentEmailDraftRequest,
} from '../../shared/communications.ts'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import { type LiveWindow, type Requests, safeFileName, sha256, writeChosenFile } from '../core/index.ts'
import { assertInvoiceOutputWorkspace, type DocumentOutputs, type ViewGuard } from '../document-output/index.ts'
import type { ApiClient } from '../gateway/index.ts'
import { type DesktopSession, documentOutputScope } from '../identity/index.ts'
import type { SessionParts, VynAiAccess } from '../session/index.ts'
import { fail, readDraft, readHistoryQuery, readNothing, readOutboxAttachment } from './input.ts'
import { communicationRecordFilters, recordDoctype } from './record-filters.ts'

interface CommunicationServices extends Pick<SessionParts, 'broker' | 'business'> {
  access: Pick<VynAiAccess, 'vynAi' | 'withVynAiSession'>
  outputs: DocumentOutputs
  api: Pick<ApiClient, 'downloadPdf'>
  dialogs: Pick<Dialogs, 'saveFile'>
  liveWindow: LiveWindow
}

const LONGEST_FILE_NAME = 180

class Communications {
  constructor(private readonly services: CommunicationServices) {}

  async history({ kind, target, assistantRole, cursor }: CommunicationHistoryQuery): Promise<CommunicationPage> {
    const { access } = this.services
    // Taken before the record lookup, so that a change of user during that wait is noticed before
    // the history is asked for.
    const assertCurrent = this.guard()
    // Without a target nothing is looked up: spreading undefined adds no filters.
    const filters = {
      ...compact({ assistant_role: assistantRole, cursor }),
      ...(target && (await this.recordFilters(target))),
    }
    assertCurrent()
    return this.asking(assertCurrent, session => access.vynAi.communicationHistory(session, kind, filters))
  }

  /** Runs one request of the assistant's service between two looks at the session. */
  async asking<T>(assertCurrent: () => void, work: (session: DesktopSession) => Promise<T>): Promise<T> {
    // Obtaining the session can take time, so the check runs once more inside the callback,
    // directly before the work starts.
    const answer = await this.services.access.withVynAiSession(async session => {
      assertCurrent()
      return work(session)
    })
    // An answer that arrives after the session changed is dropped here and doesn't reach the
    // caller.
    assertCurrent()
    return answer
  }

  /** The check fails once another user is signed in, or the same one with other rights. */
  guard(): () => void {
    const { broker } = this.services
    // This copies the present number. The returned function must read `broker.generation` and
    // `broker.active` afresh, or it would compare the old values with themselves.
    const { generation } = broker
    const scope = documentOutputScope(this.session())
    return () => {
      const { active } = broker
      if (!active || broker.generation !== generation || documentOutputScope(active) !== scope)
        fail('Your session changed while preparing this communication.')
    }
  }

  /** Saves the e-mail in the Outbox with the PDF that the user has previewed. */
  async draft(request: DocumentEmailDraftRequest, view: ViewGuard): Promise<CommunicationRecord> {
    const { access, api, broker, outputs } = this.services
    const { doctype, name, previewId, accountKey, idempotencyKey } = request
    // The order matters: the check remembers the user from before the refresh, and the session
    // read further down is the one from after it. The check between them makes sure that both
    // belong to the same user with the same rights.
    const assertSameUser = this.guard()
    await broker.upToDateSession()
    assertSameUser()
    view.assertCurrent()
    const session = this.session()
    assertInvoiceOutputWorkspace(session, doctype, name)
    // Other backends are turned away here, before anything is downloaded or imported.
    if (session.backend !== 'erpnext') return fail('This PDF does not have a native attachment receipt.')
    return outputs.exclusively(async () => {
      // The turn inside `exclusively` may come later than the checks above, so user, document and
      // view are looked at together from here on, after one wait after another.
      const assertCurrent = () => {
        assertSameUser()
        outputs.currentOutputSession(session, doctype, name)
        view.assertCurrent()
      }
      const ask = () => api.downloadPdf(doctype, name, { previewId })
      const { content, pdf } = await outputs.asking(session, assertCurrent, ask)
      const { receiptId } = pdf
      // The receipt goes into both the import key and the document's description, so without one
      // the draft ends before the assistant's service is asked.
      if (!receiptId) return fail('This server must retain a PDF receipt before it can be attached to an email draft.')
      // The same draft with the same preview imports the PDF once, however often it is tried.
      const importKey = sha256(`pdf-import:${idempotencyKey}:${receiptId}`)
      // `pdf` is spread first, so that the requested document's type and name win over its fields.
      // The size is counted from the bytes that were received.
      const document = { ...pdf, doctype, name, receiptId, size: content.byteLength }

      const { vynAi } = access
      return this.asking(assertCurrent, async current => {
        // The accounts are fetched anew, as the chosen one may have been removed or lost its right
        // to send since the user picked it. Doing this before the import means that an unusable
        // account leaves no imported PDF behind.
        const accounts = await vynAi.communicationAccounts(current)
        assertCurrent()
        if (!accounts.some(({ key, canSend }) => key === accountKey && canSend))
          return fail('The selected email account is no longer available.')
        const attachment = await vynAi.importNativeDocumentPdf(current, document, importKey)
        assertCurrent()
        return vynAi.draftDocumentEmail(current, request, attachment)
      })
    })
  }

  /** False when the user cancels. */
  async save(messageId: string, attachmentId: string, view: ViewGuard): Promise<boolean> {
    const { access, dialogs, liveWindow, outputs } = this.services
    return outputs.exclusively(async () => {
      // The guard is taken once the turn has come, so it stands for the user who is signed in
      // then, and holds through the download and the dialog.
      const assertSameUser = this.guard()
      const assertCurrent = () => {
        assertSameUser()
        view.assertCurrent()
      }
      const { name, content } = await this.asking(assertCurrent, async session => {
        const { attachments } = await access.vynAi.outboxMessage(session, messageId)
        assertCurrent()
        // Looking the id up in this message's own list refuses an id that belongs elsewhere. The
        // download and the file name then use the service's entry, and nothing but the id comes
        // from the request.
        const attachment =
          attachments.find(({ id }) => id === attachmentId) ??
          fail('This attachment is not part of the retained message.')
        const content = await access.vynAi.downloadOutboxAttachment(session, messageId, attachment)
        return { name: attachment.name, content }
      })
      // Dots and spaces at the front go first, so " ..report.pdf" is suggested as "report.pdf" and
      // the file isn't a hidden one on Unix systems.
      const suggested = safeFileName(name.replace(/^[. ]+/, ''), {
        otherwise: 'attachment',
        longest: LONGEST_FILE_NAME,
        everywhere: true,
      })
      const path = await dialogs.saveFile({ title: 'Save Outbox attachment', suggested }, liveWindow() ?? undefined)
      if (!path) return false
      // The dialog may stay open for long, and the user or the view may change meanwhile. Nothing
      // has been written yet at this point, and a cancelled dialog has already returned false
      // without this check.
      assertCurrent()
      await writeChosenFile(path, content, { personal: true })
      return true
    })
  }

  /** Only a record that the user may open is asked about. */
  private async recordFilters(target: CommunicationTarget) {
    const { domain, name, contactKind } = target
    const { backend } = this.session()
    // The business backend is asked for the record in the user's own session, and the answer must
    // name the same record, domain and doctype. The filters are built from the target after that
    // has succeeded.
    const record = fields(
      await this.services.business.request({
        method: 'GET',
        path: desktopApiPath('record_detail'),
        params: compact({ domain, name, contact_kind: contactKind }),
      }),
    )
    if (record.id !== name || record.domain !== domain || record.doctype !== recordDoctype(target))
      return fail('This record is no longer available.')
    return communicationRecordFilters(backend, target)
  }

  /**
   * Read from the broker at every call and not stored, since the active session can be replaced
   * between two steps.
   */
  private session(): DesktopSession {
    return this.services.broker.active ?? fail('Sign in to use Vyn AI.')
  }
}

export const registerCommunications = (requests: Requests, services: CommunicationServices): void => {
  const communications = new Communications(services)
  const { access, outputs } = services
  const { vynAi } = access
  requests.handle('communicationHistory', readHistoryQuery, query => communications.history(query))
  // The guard is made inside the handler, so it remembers the session at the time of the request
  // and not the one at registration.
  requests.handle('communicationAccounts', readNothing, () =>
    communications.asking(communications.guard(), session => vynAi.communicationAccounts(session)),
  )
  requests.handle('communicationAccountsWithStatus', readNothing, () =>
    communications.asking(communications.guard(), session => vynAi.communicationAccountsWithStatus(session)),
  )
  requests.handle('draftDocumentEmail', readDraft, (request, from) =>
    outputs.watching(from, view => communications.draft(request, view)),
  )
  requests.handle('downloadOutboxAttachment', readOutboxAttachment, ({ messageId, attachmentId }, from) =>
    outputs.watching(from, view => communications.save(messageId, attachmentId, view)),
  )
}
