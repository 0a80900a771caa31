/*
 * Sends requests through the registered handlers, with the sign-in, the assistant's service, the
 * record lookup and the PDF download scripted. The tests cover refused input, the history of a
 * record, drafts with an invoice PDF and the saving of an Outbox attachment. Besides the result
 * they compare what was sent, because a refusal must come before the request it is meant to
 * prevent. Several tests change the session or the page halfway through, to show that work begun
 * for one is not finished for another.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, readFile, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import type { AppWindow } from '../../platform/index.ts'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { type AssistantAnswer, scriptedService, success } from '../assistant/scripted-service.ts'
import { quiet } from '../core/manual-clock.ts'
import { scriptedRequests } from '../core/scripted-requests.ts'
import { DocumentOutputs } from '../document-output/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { type Outcome, scriptedSession } from '../session/scripted-broker.ts'
import { registerCommunications } from './register.ts'

const id = (last: number) => `00000000-0000-4000-8000-00000000000${last}`
/**
 * Eight bytes, which is why the file below has the size 8 and the descriptor a `byte_length` of 8.
 */
const content = new TextEncoder().encode('%PDF-1.7')
const sha256 = createHash('sha256').update(content).digest('hex')
const file = { uuid: id(9), name: '..q3:report?.pdf', mime_type: 'application/pdf', size: 8, checksum: sha256 }
const message = { id: id(1), account_key: 'a', status: 'sent', assistant_role: 'sales', attachments: [file] }
const CHANGED = 'Your session changed while preparing this communication.'

/**
 * Answers are listed in the order in which the service will be asked. The handlers are registered
 * before the sign-in, and each call builds its own set of parts, so two backends can be compared
 * in one test.
 */
const setUp = async (backend: DesktopSession['backend'] = 'erpnext', ...answers: AssistantAnswer[]) => {
  const parts = scriptedSession()
  const service = scriptedService(...answers)
  const platform = createMemoryPlatform()
  const window = platform.windows.open({
    title: 'Orvanta',
    size: { width: 800, height: 600 },
    titleBar: 'system',
    onOpenWindow: () => {},
    mayNavigate: () => true,
  })
  // Gives the requests a page to belong to; loading another address later counts as a change of
  // view.
  await window.load('https://screens.test/#/sales')
  const { ask, requests } = scriptedRequests({ window: window as AppWindow, mainFrame: true })
  // The lookup returns this very object, so a test can change `record.id` after the set-up.
  const record: Record<string, unknown> = { id: 'SI-1', domain: 'sales', doctype: 'Sales Invoice' }
  const pdf = { filename: 'SI-1.pdf', formatKey: 'vyn_pdf', sourceModified: 'v1', receiptId: 'R1' as string | null }
  // The details are copied at the time of the call, so a receipt that a test sets to null
  // afterwards is seen.
  const api = { downloadPdf: vi.fn(async () => ({ content, pdf: { ...pdf, sha256 } }) as never) }
  const business = { request: vi.fn(async (): Promise<unknown> => record) }
  const { broker, proofs } = parts
  registerCommunications(requests, {
    access: { vynAi: service.vynAi, withVynAiSession: operation => proofs.withVynAiSession(operation) },
    broker,
    business,
    outputs: new DocumentOutputs(broker),
    api,
    dialogs: platform.dialogs,
    liveWindow: () => window,
  })
  const rights = { permissions: ['dashboard', 'sales'], vyn: parts.auth.enterpriseProof() }
  await parts.signIn(parts.auth.issue(backend, 'ada', backend === 'vyn' ? {} : rights))
  return { ...parts, ...service, api, ask, business, pdf, platform, record, window }
}

/**
 * Deliberately untidy but acceptable: capitals in the address, blanks around the texts, and a key
 * of exactly the longest length, 120.
 */
const draft = {
  ...{ doctype: 'Sales Invoice', name: 'SI-1', previewId: id(5), accountKey: 'a', recipient: 'Bea@Acme.test' },
  ...{ subject: ' Hello ', message: ' You ', idempotencyKey: 'k'.repeat(120) },
}

// Each sentence is matched as a part of the error, so the shorter ones leave out its beginning.
it.each<[RequestKey, unknown, string]>([
  ['communicationHistory', { kind: 'mail' }, 'Choose communication history or Outbox.'],
  ['communicationHistory', { kind: 'outbox', page: 2 }, 'This communication history filter is invalid.'],
  ['communicationHistory', { kind: 'outbox', target: { domain: 'contacts', name: 'C' } }, 'filter is invalid.'],
  [
    'communicationHistory',
    { kind: 'outbox', target: { domain: 'sales', name: 'S', contactKind: 'customer' } },
    'filter is invalid.',
  ],
  ['communicationHistory', { kind: 'outbox', assistantRole: 'support' }, 'Choose a valid assistant role.'],
  ['communicationHistory', { kind: 'outbox', cursor: 'x'.repeat(513) }, 'This history cursor is invalid.'],
  ['communicationAccounts', {}, 'This account request is invalid.'],
  ['downloadOutboxAttachment', { messageId: id(1), attachmentId: '../9' }, 'is invalid.'],
  ['draftDocumentEmail', { ...draft, cc: 'x' }, 'This email draft is invalid.'],
  ['draftDocumentEmail', { ...draft, idempotencyKey: 'k'.repeat(121) }, 'Complete the recipient, subject and message'],
  ['draftDocumentEmail', { ...draft, subject: 'a\tb' }, 'Complete the recipient, subject and message'],
  ['draftDocumentEmail', { ...draft, recipient: 'bea@acme' }, 'Complete the recipient, subject and message'],
  ['draftDocumentEmail', { ...draft, previewId: undefined }, 'Preview the PDF before creating an email draft.'],
])('%s %j is refused before anything is sent', async (key, input, sentence) => {
  const { api, ask, business, sent } = await setUp()
  await expect(ask(key, input)).rejects.toThrow(sentence)
  // Neither the assistant's service, the PDF download nor the record lookup may have been called.
  expect([...sent, ...api.downloadPdf.mock.calls, ...business.request.mock.calls]).toEqual([])
})

describe('the history of a record', () => {
  const empty = success({ communications: [], outbox: [], next_cursor: null })
  const query = { kind: 'outbox', target: { domain: 'sales', name: 'SI-1' }, assistantRole: 'sales' }

  it('is asked for by the name that its service knows', async () => {
    const site = await setUp('erpnext', empty)
    await site.ask('communicationHistory', query)
    const pos = await setUp('vyn', empty)
    // The record found has to carry the id that is asked for, or the request ends before the
    // filters are built.
    pos.record.id = '12'
    await pos.ask('communicationHistory', { ...query, target: { domain: 'sales', name: '12' } })
    expect([...site.asked(), ...pos.asked()]).toEqual([
      'GET /outbox?assistant_role=sales&native_doctype=Sales+Invoice&native_name=SI-1&limit=50',
      'GET /outbox?assistant_role=sales&entity_type=invoice&entity_id=12&transaction_type=sell&limit=50',
    ])
    // The lookup still returns 12 for SI-1, so the record counts as gone. Once the ids agree, the
    // next request gets as far as the filters, which need a number.
    await expect(pos.ask('communicationHistory', query)).rejects.toThrow('This record is no longer available.')
    pos.record.id = 'SI-1'
    await expect(pos.ask('communicationHistory', query)).rejects.toThrow('cannot be linked to communication history')
  })

  it('is for those who asked, with the rights that they had', async () => {
    const { ask, auth, business, sent, signIn } = await setUp('erpnext', empty)
    // Signs the same person in again with fewer rights while the lookup is under way. The lookup
    // itself succeeds, so the refusal comes from comparing the session afterwards.
    business.request.mockImplementationOnce(async () => {
      await signIn(auth.issue('erpnext', 'ada', { permissions: ['sales'] }))
      return { id: 'SI-1', domain: 'sales', doctype: 'Sales Invoice' }
    })
    await expect(ask('communicationHistory', query)).rejects.toThrow(CHANGED)
    expect(sent).toEqual([])
  })
})

describe('an e-mail with an invoice', () => {
  const account = { account_key: 'a', label: '', address: 'a@b', provider: 'imap', source: 'x', status: 'ok' }
  const accounts = (send: boolean) => success({ accounts: [{ ...account, permissions: { send } }] })
  const pdfFile = { ...file, name: 'SI-1.pdf' }
  const invoice = { doctype: 'Sales Invoice', name: 'SI-1' }
  // The descriptor repeats the site, person, invoice, version, checksum and size of the downloaded
  // PDF, so that the import can be matched with it.
  const imported = success({
    attachment: pdfFile,
    document_descriptor: {
      ...{ attachment_uuid: id(9), provenance: 'native_render', receipt_id: 'R1', site: 'erpnext.test' },
      ...{ actor: 'ada', document_type: 'Sales Invoice', document_name: 'SI-1', document_version: 'v1' },
      ...{ sha256, byte_length: 8, format_key: 'vyn_pdf', mime_type: 'application/pdf', filename: 'SI-1.pdf' },
    },
  })
  // Holds the subject, message and address as they are after tidying, not as `draft` spells them.
  const saved = success({
    message: {
      ...{ ...message, status: 'draft', subject: 'Hello', body_text: 'You', to: [{ email: 'bea@acme.test' }] },
      ...{ attachments: [pdfFile], native_reference: { ...invoice, site: 'erpnext.test' } },
    },
  })

  it('lies in the Outbox with its PDF, imported once for every try', async () => {
    // Three answers for each try: the accounts, the import and the saved message.
    const { ask, asked, sent } = await setUp(
      'erpnext',
      accounts(true),
      imported,
      saved,
      accounts(true),
      imported,
      saved,
    )
    for (const _ of [1, 2]) expect(await ask('draftDocumentEmail', draft)).toMatchObject({ status: 'draft' })
    expect(asked().slice(0, 3)).toEqual([
      'GET /communications/accounts',
      'POST /documents/import-render-receipt',
      'POST /outbox',
    ])
    // The import key is derived from the draft's key and the receipt, so a retry repeats it, while
    // it stays different from the key that saves the message.
    const key = createHash('sha256').update(`pdf-import:${draft.idempotencyKey}:R1`).digest('hex')
    const keys = sent.map(({ headers }) => headers?.['Idempotency-Key'])
    // Reading the accounts changes nothing and carries no key.
    expect(keys).toEqual([undefined, key, draft.idempotencyKey, undefined, key, draft.idempotencyKey])
  })

  it('is not written where no PDF can go along', async () => {
    const pos = await setUp('vyn')
    await pos.signIn(pos.auth.issue('vyn', 'ada', { permissions: ['dashboard', 'sales'] }))
    await expect(pos.ask('draftDocumentEmail', { ...draft, name: '12' })).rejects.toThrow(
      'a native attachment receipt.',
    )
    // The account exists but may not send, which is reported as if it were gone.
    const site = await setUp('erpnext', accounts(false))
    await expect(site.ask('draftDocumentEmail', draft)).rejects.toThrow('email account is no longer available.')
    site.pdf.receiptId = null
    await expect(site.ask('draftDocumentEmail', draft)).rejects.toThrow('must retain a PDF receipt')
    // The one request is from the try before: without a receipt the draft fails before the
    // accounts are read.
    expect(site.asked()).toHaveLength(1)
  })

  it('is given up when the page changes, and lets the next output begin', async () => {
    const { api, ask, sent, window } = await setUp('erpnext', accounts(true), imported, saved)
    // Runs while the first draft is still downloading. The second is turned away because the first
    // holds the output, and then the page changes beneath the first.
    api.downloadPdf.mockImplementationOnce(async () => {
      await expect(ask('draftDocumentEmail', draft)).rejects.toThrow('Another document output is already in progress')
      await window.load('https://screens.test/#/home')
      return { content, pdf: {} } as never
    })
    await expect(ask('draftDocumentEmail', draft)).rejects.toThrow('canceled because this view changed.')
    expect(sent).toEqual([])
    // Succeeds only if the canceled draft has given the output back. It also uses the three
    // answers, which nothing has consumed so far.
    expect(await ask('draftDocumentEmail', draft)).toMatchObject({ status: 'draft' })
  })

  it('is left to the next page when that changes while the session is renewed', async () => {
    const { api, ask, auth, broker, window } = await setUp('erpnext', accounts(true), imported, saved)
    let answer = (_outcome: Outcome) => {}
    // Keeps the renewal open until the test calls `answer`.
    auth.answer = () => new Promise(resolve => (answer = resolve))
    const renewal = broker.renewActiveSession(broker.active as DesktopSession)
    // Lets the renewal get as far as asking, which is what puts the real resolver into `answer`.
    await quiet()
    // Waits for the renewal. The failure is caught at once and turned into its message, since it
    // may come before anything awaits this promise.
    const asked = ask('draftDocumentEmail', draft).catch((failure: Error) => failure.message)
    await window.load('https://screens.test/#/home')
    // Asked after the page changed, so it belongs to the new page, although both requests wait for
    // the same renewal.
    const next = ask('draftDocumentEmail', draft)
    answer('ok')
    expect(await asked).toContain('canceled because this view changed.')
    expect(await next).toMatchObject({ status: 'draft' })
    // The first draft was dropped before its download, so the single call is the second one's.
    expect(api.downloadPdf).toHaveBeenCalledOnce()
    await renewal
  })
})

describe('an attachment of the Outbox', () => {
  const target = { messageId: id(1), attachmentId: id(9) }

  it('is saved where the user wants it, for them alone', async () => {
    // The first request uses two answers, the message and then the bytes; the second reads the
    // message again.
    const { ask, platform } = await setUp('erpnext', success({ message }), { body: content }, success({ message }))
    const folder = await mkdtemp(join(tmpdir(), 'orvanta-outbox-test-'))
    const path = join(folder, 'a.pdf')
    platform.script.saveFile = path
    expect(await ask('downloadOutboxAttachment', target)).toBe(true)
    // The stored name `..q3:report?.pdf` loses its leading dots, and the colon and question mark
    // become hyphens.
    expect(platform.calls.saveFile[0]?.options).toMatchObject({
      ...{ title: 'Save Outbox attachment', suggested: 'q3-report-.pdf' },
    })
    expect(new Uint8Array(await readFile(path))).toEqual(content)
    // The mask removes the bits for the kind of file. What remains lets the owner read and write,
    // and nobody else.
    expect((await stat(path)).mode & 0o777).toBe(0o600)
    await rm(folder, { recursive: true })
    // A well-formed id that the message doesn't list, so it passes the input check and is refused
    // once the message has been read.
    const other = { ...target, attachmentId: id(8) }
    await expect(ask('downloadOutboxAttachment', other)).rejects.toThrow('not part of the retained message.')
  })
})
