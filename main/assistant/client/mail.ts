/*
 * Reads mail and the Outbox, attaches PDFs of a workspace and saves drafts. Each method sends one
 * request, normalizes the answer and, where the caller named a record, file or draft, compares the
 * two before handing anything out. A mismatch is refused as a whole instead of being repaired or
 * filtered. For a document the path runs from importNativeDocumentPdf, whose attachment
 * draftDocumentEmail can link by its id, to downloadOutboxAttachment. No state is kept between
 * calls.
 */
import {
  communicationId,
  communicationObject,
  MAX_ATTACHMENT_BYTES,
  normalizeCommunication,
  normalizeCommunicationAccounts,
  normalizeCommunicationAccountsResult,
  normalizeCommunicationAttachment,
  normalizeCommunicationPage,
} from '../../../shared/assistant/index.ts'
import type {
  CommunicationAccount,
  CommunicationAccounts,
  CommunicationAttachment,
  CommunicationKind,
  CommunicationPage,
  CommunicationRecord,
  DocumentEmailDraftRequest,
} from '../../../shared/communications.ts'
import type { DocumentPdfSnapshot, DocumentPdfTarget } from '../../../shared/document-pdf.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { hasDigest } from './attachments.ts'
import { friendly } from './refusals.ts'
import { type AssistantTransport, refuse } from './transport.ts'

/** What a page of mail is narrowed to, by the service's own names. */
export interface CommunicationFilters {
  assistant_role?: string
  cursor?: string
  /** The record that the mail belongs to, in a workspace … */
  native_doctype?: string
  native_name?: string
  /** … and at a Vyn POS business. */
  entity_type?: string
  entity_id?: string
  transaction_type?: string
}

/** A PDF that the workspace keeps, as it was previewed. */
export interface NativeDocumentPdf
  extends DocumentPdfTarget,
    Pick<DocumentPdfSnapshot, 'sha256' | 'filename' | 'formatKey' | 'sourceModified'> {
  /**
   * Names the rendered PDF towards the service, and must come back unchanged in the descriptor.
   */
  receiptId: string
  /** In bytes. */
  size: number
}

/**
 * For the calls that import, save or download; the others leave the time limit to the transport.
 */
const LONG_TIMEOUT = 120_000
/**
 * The limit of one request. Further pages are fetched by the caller, with nextCursor as the next
 * cursor.
 */
const PAGE = 50

/** A service may name the workspace with its port or without. */
const isOfSite = ({ siteUrl }: DesktopSession, site: unknown): boolean => {
  const { host, hostname } = new URL(siteUrl)
  return site === host || site === hostname
}

/** Every member that is named has the value that it must have. */
const agrees = (found: object, expected: object): boolean =>
  Object.entries(expected).every(([name, value]) => (found as Record<string, unknown>)[name] === value)

/**
 * Decides whether a record is the one that the filters name. The native and the entity filters are
 * judged apart, and a pair that was not asked for cannot fail a record.
 */
const belongs = (
  session: DesktopSession,
  { nativeReference, entityType, entityId, transactionType }: CommunicationRecord,
  { native_doctype, native_name, entity_type, entity_id, transaction_type }: CommunicationFilters,
): boolean => {
  // A record without a native reference is not native, so it fails as soon as a doctype was asked
  // for.
  const isNative =
    nativeReference !== null &&
    nativeReference.doctype === native_doctype &&
    nativeReference.name === native_name &&
    isOfSite(session, nativeReference.site)
  // The filter holds the id as text, so 12 is compared as '12', and null turns into 'null', which
  // matches no number. The transaction type counts only when it was named.
  const isEntity =
    entityType === entity_type &&
    String(entityId) === entity_id &&
    (transaction_type === undefined || transactionType === transaction_type)
  return (native_doctype === undefined || isNative) && (entity_type === undefined || isEntity)
}

/**
 * Compares a saved draft with what was sent. It must hold exactly one recipient and one file, so
 * that no further address or attachment slips in.
 */
const draftMatches = (
  { attachments, to, cc, bcc, nativeReference, ...draft }: CommunicationRecord,
  { doctype, name, accountKey, subject, message }: DocumentEmailDraftRequest,
  recipient: string,
  assistantRole: string,
  { id, sha256, size }: CommunicationAttachment,
): boolean => {
  // The three lists are joined to count what is left over. With one address in `to` and one in
  // `cc`, `addresses` has length 1 and the sum at the end is no longer 0. As `to` must have length
  // 1, `address` is the one from `to`.
  const [address, ...addresses] = [...to, ...cc, ...bcc]
  const [file, ...files] = attachments
  return (
    agrees(draft, { isWhole: true, status: 'draft', assistantRole, accountKey, subject, bodyText: message }) &&
    to.length === 1 &&
    address?.email === recipient &&
    nativeReference !== null &&
    agrees(nativeReference, { doctype, name }) &&
    file !== undefined &&
    agrees(file, { id, sha256, size }) &&
    addresses.length + files.length === 0
  )
}

/** Mail that the assistant has read and written, and the Outbox. Each answer must speak of what was asked for. */
export const mailMethods = (transport: AssistantTransport) => ({
  async communicationHistory(
    session: DesktopSession,
    kind: CommunicationKind,
    filters: CommunicationFilters,
  ): Promise<CommunicationPage> {
    const answer = await transport.request(session, 'GET', `/${kind}${query({ ...filters, limit: PAGE })}`)
    const page = normalizeCommunicationPage(answer, kind)
    const { cursor, assistant_role } = filters
    // A page that names its own cursor as the next one would keep a caller who follows it in a
    // loop.
    if (cursor !== undefined && page.nextCursor === cursor) return refuse('Vyn returned a repeated history page.')
    // One record that does not fit refuses the whole page, so foreign mail is neither shown nor
    // silently left out.
    for (const record of page.records) {
      if (assistant_role !== undefined && record.assistantRole !== assistant_role)
        return refuse('Vyn returned history for a different assistant role.')
      if (!belongs(session, record, filters)) return refuse('Vyn returned history for another record.')
    }
    return page
  },

  async outboxMessage(session: DesktopSession, id: string): Promise<CommunicationRecord> {
    // The id is checked before it becomes part of the path. The answer is then compared with the
    // id as the caller wrote it, capitals included.
    const answer = await transport.request(session, 'GET', `/outbox/${communicationId(id)}`)
    const message = normalizeCommunication(communicationObject(answer).message, 'outbox')
    return message.id === id ? message : refuse('Vyn returned a different Outbox message.')
  },

  /** Gives the service the PDF from the workspace itself, which keeps it under its receipt. */
  async importNativeDocumentPdf(
    session: DesktopSession,
    { doctype, name, receiptId, sha256, size, filename, formatKey, sourceModified }: NativeDocumentPdf,
    key: string,
  ): Promise<CommunicationAttachment> {
    // Stands before the request, so a session of another kind sends nothing.
    if (session.backend !== 'erpnext' || session.vyn?.source !== 'enterprise')
      return refuse('Native PDF attachments require an Enterprise account.')
    const body = { receipt_id: receiptId, document_type: doctype, document_name: name }
    const call = { body, key, timeout: LONG_TIMEOUT }
    const answer = communicationObject(
      await transport.request(session, 'POST', '/documents/import-render-receipt', call),
    )
    // The attachment is normalized before the comparison because its id is needed to tie the
    // descriptor to it.
    const attachment = normalizeCommunicationAttachment(answer.attachment)
    const descriptor = communicationObject(answer.document_descriptor)
    const mime = 'application/pdf'
    // Two things must agree: the stored file with the preview, and the descriptor with the
    // preview, the session's user and that same file. The site is compared apart from the rest
    // since it may be written in two ways.
    const isSame =
      agrees(attachment, { sha256, size, name: filename, mimeType: mime }) &&
      isOfSite(session, descriptor.site) &&
      agrees(descriptor, {
        filename,
        attachment_uuid: attachment.id,
        provenance: 'native_render',
        receipt_id: receiptId,
        actor: session.user.id,
        document_type: doctype,
        document_name: name,
        document_version: sourceModified,
        sha256,
        byte_length: size,
        format_key: formatKey,
        mime_type: mime,
      })
    return isSame ? attachment : refuse('The imported PDF did not match the selected preview.')
  },

  async draftDocumentEmail(
    session: DesktopSession,
    draft: DocumentEmailDraftRequest,
    attachment: CommunicationAttachment,
  ): Promise<CommunicationRecord> {
    const { doctype, name, accountKey, subject, message, idempotencyKey } = draft
    // Lowered once, for the request as well as for the comparison, which is exact.
    const recipient = draft.recipient.toLowerCase()
    // A purchase invoice belongs to accounting and any other doctype to sales. The saved draft
    // must name the same role.
    const role = doctype === 'Purchase Invoice' ? 'accounting' : 'sales'
    const body = {
      account_key: accountKey,
      assistant_role: role,
      to: [recipient],
      subject,
      body_text: message,
      attachment_ids: [attachment.id],
      native_reference: { doctype, name },
    }
    const call = { body, key: idempotencyKey, timeout: LONG_TIMEOUT }
    const answer = communicationObject(await transport.request(session, 'POST', '/outbox', call))
    const saved = normalizeCommunication(answer.message, 'outbox')
    // Only a reference to another site is caught here. A missing one goes on to draftMatches,
    // which refuses it with the general sentence.
    if (saved.nativeReference && !isOfSite(session, saved.nativeReference.site))
      return refuse('The saved draft was linked to another site.')
    // By now the request has been answered, so a draft may exist even though this refuses.
    return draftMatches(saved, draft, recipient, role, attachment)
      ? saved
      : refuse('The saved draft receipt did not match this message. Check Outbox before retrying.')
  },

  async downloadOutboxAttachment(
    session: DesktopSession,
    messageId: string,
    { id, size, sha256 }: CommunicationAttachment,
  ): Promise<Uint8Array<ArrayBuffer>> {
    // Both ids are checked before they go into the path, and outside the `try`, so their errors do
    // not pass through friendly.
    const path = `/outbox/${communicationId(messageId)}/attachments/${communicationId(id)}`
    try {
      const call = { timeout: LONG_TIMEOUT, maximumBytes: MAX_ATTACHMENT_BYTES }
      // Uses exchange instead of request because the raw bytes are needed. It is awaited inside
      // the `try`, otherwise a rejection would miss the `catch`.
      const { bytes } = await transport.exchange(session, 'GET', path, call)
      // The length is compared first, so a digest is worked out only for bytes of the right size.
      const isWhole = bytes.length === size && hasDigest(bytes, sha256)
      return isWhole ? bytes : refuse('The attachment did not match the retained message.')
    } catch (failure) {
      throw friendly(failure)
    }
  },

  // Sends the same request as communicationAccountsWithStatus but reads the accounts alone from
  // the answer.
  async communicationAccounts(session: DesktopSession): Promise<CommunicationAccount[]> {
    return normalizeCommunicationAccounts(await transport.request(session, 'GET', '/communications/accounts'))
  },

  /** With the reason why a workspace has no mailbox of its own. */
  async communicationAccountsWithStatus(session: DesktopSession): Promise<CommunicationAccounts> {
    return normalizeCommunicationAccountsResult(await transport.request(session, 'GET', '/communications/accounts'))
  },
})
