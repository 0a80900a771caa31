// Mail and the Outbox. Nothing is sent from here: what is saved waits as a draft.

import { randomUUID } from 'node:crypto'
import type { Hono } from 'hono'
import { PosError, posData, posForbidden, SiteError } from '../../contract.ts'
import { readBody, readText } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import { isRecord } from '../../secrets.ts'
import type { Assistant } from '../assistant.ts'
import { now } from '../chats.ts'
import type { Mail, Mailbox } from '../mail.ts'
import type { Attachment, Owner } from '../records.ts'
import { have, invalid, newAttachment, ownerOf, textOf } from './common.ts'

/**
 * Shows the owner's mail, saves new messages as drafts and fetches PDFs from a workspace. Messages
 * are answered through one common view, and the list filters compare against that view too, so a
 * filter uses the names and values that a client sees. A new message needs a mailbox that can
 * send, a role, recipients and an invoice, and it is added only after all checks have passed. A
 * fetched PDF becomes an attachment with an id of its own.
 */
const PAGE = 50
const ROLES = ['sales', 'accounting'] as const

/**
 * Describes a file without its content, which has to be downloaded separately. The size is counted
 * from the bytes that are held.
 */
const fileView = ({ id, name, type, content, sha256 }: Attachment) => ({
  uuid: id,
  name,
  mime_type: type,
  size: content.byteLength,
  checksum: sha256,
})

/**
 * A linked document is named in one of two ways: by doctype, name and host when the owner has a
 * siteUrl, otherwise by entity, id and transaction. The fields of the way not taken are null.
 * Without any link the entity fields are undefined, and JSON leaves them out. The siteUrl must be
 * a complete URL, since new URL throws on anything else.
 */
const mailView = ({ siteUrl }: Owner, mail: Mail) => {
  const { link } = mail
  const native = link && siteUrl !== ''
  return {
    id: mail.id,
    account_key: mail.accountKey,
    assistant_role: mail.role,
    direction: mail.direction,
    status: mail.status,
    subject: mail.subject,
    body_text: mail.body,
    from: mail.from,
    to: mail.to,
    cc: mail.cc ?? [],
    bcc: [],
    attachments: mail.attachments.map(fileView),
    created_at: mail.createdAt,
    sent_at: mail.sentAt,
    failed_at: mail.failedAt,
    cancelled_at: mail.cancelledAt ?? null,
    message_id_header: mail.sentAt && `<${mail.id.slice(0, 8)}@acme.test>`,
    sent_copy_status: mail.outbox && mail.sentAt ? 'saved_to_sent_folder' : null,
    attempt_count: mail.status === 'draft' ? 0 : 1,
    native_reference: native ? { doctype: link.doctype, name: link.key, site: new URL(siteUrl).host } : null,
    entity_type: native ? null : link?.entity,
    entity_id: native ? null : link?.id,
    transaction_type: native ? null : link?.transaction,
  }
}

/**
 * A native mailbox that cannot send is shown as needing a password. A personal one that cannot
 * send still counts as configured, with reading as its only permission and capability.
 */
const mailboxView = ({ key, label, address, canSend, isNative }: Mailbox) => ({
  account_key: key,
  label,
  address,
  provider: isNative ? 'erpnext' : 'imap',
  source: isNative ? 'erpnext' : 'personal',
  status: canSend || !isNative ? 'configured' : 'needs_password',
  permissions: { read: true, send: canSend },
  capabilities: canSend ? ['message.read', 'message.reply', 'message.send'] : ['message.read'],
})

export const mailRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  const { mail, world } = assistant

  app.get('/communications/accounts', context => {
    const owner = ownerOf(context)
    const mailboxes = mail.mailboxes(owner)
    // Owners outside the pos service learn from this why they have no native mail; an owner in pos
    // gets null instead of either object.
    const none = { available: false, code: 'NATIVE_UNAVAILABLE', reason: 'no_user_email_membership' }
    const native = mailboxes.length > 0 ? { available: true, code: null, reason: null } : none
    return context.json(
      posData({ accounts: mailboxes.map(mailboxView), native: owner.service === 'pos' ? null : native }),
    )
  })

  for (const kind of ['communications', 'outbox'] as const)
    app.get(`/${kind}`, context => {
      const owner = ownerOf(context)
      // Whatever the query holds besides cursor and limit becomes a filter. The cursor is a
      // position in the filtered rows, so it fits only a request with the same filters.
      const { cursor = '0', limit = String(PAGE), ...filters } = context.req.query()
      if (!/^\d{1,9}$/.test(cursor)) throw invalid('cursor', 'The cursor is invalid.')
      if (!/^\d+$/.test(limit) || Number(limit) < 1 || Number(limit) > PAGE)
        throw invalid('limit', 'The limit is invalid.')
      // Values are compared as text, so in the outbox sent_at=null finds what has not been sent.
      // The names native_doctype and native_name reach into the nested reference. A name that the
      // view does not have reads as undefined, so a filter such as colour=red leaves no rows.
      const matches = (one: Mail): boolean => {
        const view: Record<string, unknown> = mailView(owner, one)
        const reference = isRecord(view.native_reference) ? view.native_reference : {}
        const found = { ...view, native_doctype: reference.doctype, native_name: reference.name }
        return Object.entries(filters).every(([name, value]) => String(found[name as keyof typeof found]) === value)
      }
      // What failed or is still a draft has reached nobody.
      const rows = mail
        .of(owner)
        .filter(one => (kind === 'outbox' ? one.outbox : one.sentAt !== null))
        .filter(matches)
      // Cursor 50 with limit 50 gives 100 as the end: of 120 rows, those at 50 to 99 are returned
      // and the next cursor is 100. Of exactly 100 rows the same page is the last, and the cursor
      // is null.
      const end = Number(cursor) + Number(limit)
      const page = rows.slice(Number(cursor), end).map(one => mailView(owner, one))
      return context.json(posData({ [kind]: page, next_cursor: end < rows.length ? String(end) : null }))
    })

  // Finds only the owner's messages that carry the outbox mark; others are answered as not found,
  // even when the id exists. Reading a message and downloading its attachments both depend on
  // this.
  const written = (owner: Owner, id: string): Mail =>
    have(
      mail.of(owner).find(one => one.outbox && one.id === id.toLowerCase()),
      'message',
    )

  app.get('/outbox/:id', context => {
    const owner = ownerOf(context)
    return context.json(posData({ message: mailView(owner, written(owner, context.req.param('id'))) }))
  })

  app.get('/outbox/:id/attachments/:attachment', context => {
    const { attachments } = written(ownerOf(context), context.req.param('id'))
    const id = context.req.param('attachment').toLowerCase()
    const { content, type } = have(
      attachments.find(one => one.id === id),
      'attachment',
    )
    return context.body(content, 200, { 'Content-Type': type })
  })

  app.post('/outbox', async context => {
    const owner = ownerOf(context)
    const body = await readBody(
      context,
      ...['account_key', 'assistant_role', 'to', 'subject', 'body_text', 'attachment_ids', 'native_reference'],
    )
    // The key must belong to one of the owner's mailboxes and that mailbox must be able to send.
    // An unknown key and a mailbox for reading only get the same answer.
    const mailbox = mail.mailboxes(owner).find(({ key, canSend }) => canSend && key === body.account_key)
    if (!mailbox) throw invalid('account_key', 'This mailbox cannot send.')
    const role = ROLES.find(one => one === body.assistant_role)
    if (!role) throw invalid('assistant_role', 'The assistant role is invalid.')
    const { to, attachment_ids: ids, native_reference: reference } = body
    // Each recipient needs exactly one @ with a dot somewhere after it, and no spaces. A single
    // entry that fails refuses the whole list.
    if (!Array.isArray(to) || to.length === 0 || !to.every(one => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(String(one))))
      throw invalid('to', 'A recipient is required.')
    if (!Array.isArray(ids)) throw invalid('attachment_ids', 'The attachments are invalid.')
    // Whatever is not a Sales Invoice is measured against Purchase Invoice. For a Quotation,
    // doctype becomes Purchase Invoice, the two differ, and the request is refused.
    const sale = isRecord(reference) && reference.doctype === 'Sales Invoice'
    const doctype = sale ? 'Sales Invoice' : 'Purchase Invoice'
    if (!isRecord(reference) || reference.doctype !== doctype || typeof reference.name !== 'string')
      throw invalid('native_reference', 'The document is invalid.')
    // Building the draft is also its last check: the subject, the body or an attachment id can
    // still be refused here, and since mail.add comes afterwards, nothing is saved then. With
    // outbox true and sentAt null, the draft is listed in the outbox and not under communications.
    const draft: Mail = {
      id: randomUUID(),
      accountKey: mailbox.key,
      role,
      direction: 'outgoing',
      status: 'draft',
      subject: textOf(body, 'subject', 1000, true),
      body: textOf(body, 'body_text', 204_800, true),
      from: [{ name: mailbox.label, email: mailbox.address }],
      to: to.map(email => ({ name: '', email: String(email) })),
      attachments: ids.map(id => have(assistant.attachment(owner, String(id)), 'attachment')),
      createdAt: now(),
      sentAt: null,
      failedAt: null,
      outbox: true,
      // Only a workspace's mailbox can send, and there a document goes by its name.
      link: { doctype, key: reference.name, entity: 'invoice', id: 0 },
    }
    mail.add(owner, draft)
    return context.json(posData({ message: mailView(owner, draft) }), 201)
  })

  /** Fetches a PDF from the workspace, in the name of its user. */
  app.post('/documents/import-render-receipt', async context => {
    const owner = ownerOf(context)
    if (owner.service !== 'erpnext') throw posForbidden('Only a workspace keeps its documents.')
    const body = await readBody(context, 'receipt_id', 'document_type', 'document_name')
    // When there is no such method, receipt stays undefined and the request ends in the refusal
    // below, as for a PDF that is no longer kept.
    const method = world.business.erpnextMethods['orvanta.desktop_api.resolve_document_pdf']
    let receipt: unknown
    try {
      receipt = await method?.run({
        method: 'GET',
        args: {
          doctype: readText(body, 'document_type'),
          name: readText(body, 'document_name'),
          receipt_id: readText(body, 'receipt_id'),
        },
        files: [],
        account: world.account(owner.person, owner.service),
        siteUrl: owner.siteUrl,
        device: { id: 'assistant', record: 'assistant' },
      })
    } catch (failure) {
      // A SiteError reaches the client as a 422 with its own message; other failures pass on
      // unchanged.
      if (failure instanceof SiteError) throw new PosError(422, 'RECEIPT_UNAVAILABLE', failure.message)
      throw failure
    }
    if (!isRecord(receipt)) throw invalid('receipt_id', 'This PDF is no longer kept.')
    const { filename, mime_type, content_base64, byte_length, sha256 } = receipt
    // Buffer.from may return a window on a larger, shared block of memory. The new Uint8Array is a
    // copy that holds just these bytes.
    const content = new Uint8Array(Buffer.from(String(content_base64), 'base64'))
    const attachment = newAttachment(owner, String(filename), String(mime_type), content)
    assistant.attachments.set(attachment.id, attachment)
    // The descriptor is filled from the receipt and not from the request, apart from the new
    // attachment's id and the fixed provenance.
    const { receipt_id, site, actor, document_type, document_name, document_version, format_key } = receipt
    return context.json(
      posData({
        attachment: fileView(attachment),
        document_descriptor: {
          ...{ attachment_uuid: attachment.id, provenance: 'native_render', receipt_id, site, actor },
          ...{ document_type, document_name, document_version, sha256, byte_length, format_key, mime_type, filename },
        },
      }),
      201,
    )
  })
}
