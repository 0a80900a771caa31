/*
 * Checks that the mail methods accept an answer only if it speaks of what was asked for. The
 * fixtures describe one invoice, one PDF and one message that agree with each other; a case then
 * changes a single member and expects either the result or a certain sentence. The scripted
 * service also records requests, which shows what was sent and that some refusals come before any
 * request.
 */
import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { posSession, siteSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

/**
 * Takes a single digit: eleven zeros and one digit make the twelve that the last group of a UUID
 * needs.
 */
const id = (last: number) => `00000000-0000-4000-8000-00000000000${last}`
/**
 * Eight bytes in UTF-8, which is the size that the fixtures below name.
 */
const content = new TextEncoder().encode('%PDF-1.7')
const sha256 = createHash('sha256').update(content).digest('hex')
/**
 * The port makes host and hostname differ, so that both spellings of the site can be tried. The
 * source 'enterprise' is what the import of a PDF asks for.
 */
const session = {
  ...siteSession,
  siteUrl: 'https://acme.test:8443',
  vyn: { ...posSession.vyn, source: 'enterprise' as const },
}
/**
 * The same file twice: `file` as the service writes it, `attachment` as the client hands it out
 * after normalizing.
 */
const file = { uuid: id(9), name: 'SI-1.pdf', mime_type: 'application/pdf', size: 8, checksum: sha256 }
const attachment = { id: id(9), name: 'SI-1.pdf', mimeType: 'application/pdf', size: 8, sha256 }
const invoice = { doctype: 'Sales Invoice', name: 'SI-1' } as const
/**
 * The site is named without its port here, although the session's address has one.
 */
const message = {
  ...{ id: id(1), account_key: 'a', subject: 'Hello', body_text: 'You', status: 'draft', assistant_role: 'sales' },
  direction: 'outgoing',
  native_reference: { ...invoice, site: 'acme.test' },
}

describe('mail of a record', () => {
  const filters = { native_doctype: 'Sales Invoice', native_name: 'SI-1' }
  // A null sentence means that the page is accepted. The first two rows show that 'acme.test' and
  // 'acme.test:8443' both count as this workspace.
  it.each([
    [{}, null],
    [{ native_reference: { ...invoice, site: 'acme.test:8443' } }, null],
    [{ native_reference: { ...invoice, site: 'other.test' } }, 'Vyn returned history for another record.'],
    [{ native_reference: { ...invoice, name: 'SI-2', site: 'acme.test' } }, 'history for another record.'],
    [{ native_reference: null }, 'Vyn returned history for another record.'],
    [{ assistant_role: 'accounting' }, 'Vyn returned history for a different assistant role.'],
  ])('of which %j was answered', async (more, sentence) => {
    // The next cursor 'x' does no harm here because the request named no cursor that it could
    // repeat.
    const { vynAi, asked } = scriptedService(success({ outbox: [{ ...message, ...more }], next_cursor: 'x' }))
    const reading = vynAi.communicationHistory(session, 'outbox', { assistant_role: 'sales', ...filters })
    if (sentence) await expect(reading).rejects.toThrow(sentence)
    else expect((await reading).records).toHaveLength(1)
    expect(asked()).toEqual(['GET /outbox?assistant_role=sales&native_doctype=Sales+Invoice&native_name=SI-1&limit=50'])
  })

  it('at a Vyn POS business goes by number', async () => {
    // The service answers the number 12 while the filter holds the text '12', so the first page
    // passes only because the client compares them as text. A null id becomes 'null' and is
    // refused.
    const sold = { entity_type: 'invoice', entity_id: 12, transaction_type: 'sell' }
    const page = (more: object) => success({ communications: [{ ...message, ...sold, ...more }], next_cursor: null })
    const { vynAi } = scriptedService(page({}), page({ entity_id: null }), page({ transaction_type: 'purchase' }))
    const read = () =>
      vynAi.communicationHistory(posSession, 'communications', { ...sold, entity_id: String(sold.entity_id) })
    expect((await read()).records).toHaveLength(1)
    for (const _ of [1, 2]) await expect(read()).rejects.toThrow('Vyn returned history for another record.')
  })

  it('does not go round in circles', async () => {
    // The answer points to the very cursor that was asked for, and following it would fetch this
    // page for ever.
    const { vynAi } = scriptedService(success({ outbox: [], next_cursor: 'x' }))
    await expect(vynAi.communicationHistory(session, 'outbox', { cursor: 'x' })).rejects.toThrow('a repeated history')
  })
})

describe('a previewed PDF', () => {
  const pdf = {
    ...{ ...invoice, receiptId: 'R1', sha256, size: 8, filename: 'SI-1.pdf', formatKey: 'vyn_pdf' },
    sourceModified: 'v1',
  }
  // Repeats the preview in the service's own names, together with the site and the user of the
  // session.
  const descriptor = {
    ...{ attachment_uuid: id(9), provenance: 'native_render', receipt_id: 'R1', site: 'acme.test' },
    ...{ actor: 'ada@acme.test', document_type: 'Sales Invoice', document_name: 'SI-1', document_version: 'v1' },
    ...{ sha256, byte_length: 8, format_key: 'vyn_pdf', mime_type: 'application/pdf', filename: 'SI-1.pdf' },
  }
  const key = 'k'.repeat(16)

  it('is imported as it was seen', async () => {
    const { vynAi, sent } = scriptedService(success({ attachment: file, document_descriptor: descriptor }))
    expect(await vynAi.importNativeDocumentPdf(session, pdf, key)).toEqual(attachment)
    // Only the receipt and the name of the document are sent. Digest, size and filename stay here
    // for the comparison with the answer.
    expect(sent[0]).toMatchObject({
      body: { receipt_id: 'R1', document_type: 'Sales Invoice', document_name: 'SI-1' },
      headers: { 'Idempotency-Key': key },
      timeout: 120_000,
    })
  })

  // Takes its cases from the keys of the descriptor, so a member added to that fixture must also
  // be compared by the client or its case fails.
  it.each(Object.keys(descriptor))('with another %s is refused', async name => {
    const document_descriptor = { ...descriptor, [name]: 'another' }
    const { vynAi } = scriptedService(success({ attachment: file, document_descriptor }))
    await expect(vynAi.importNativeDocumentPdf(session, pdf, key)).rejects.toThrow('did not match the selected preview')
  })

  // The descriptor stays right in these cases, which shows that the attachment is compared on its
  // own as well.
  it.each([{ name: 'SI-2.pdf' }, { size: 9 }, { checksum: 'a'.repeat(64) }, { mime_type: 'text/html' }])(
    'as a file with %j is refused',
    async more => {
      const answer = success({ attachment: { ...file, ...more }, document_descriptor: descriptor })
      const { vynAi } = scriptedService(answer)
      await expect(vynAi.importNativeDocumentPdf(session, pdf, key)).rejects.toThrow(
        'did not match the selected preview',
      )
    },
  )

  it('stays where it is without a workspace of its own', async () => {
    const { vynAi, sent } = scriptedService()
    // The second session is still that of the workspace but has the `vyn` of the other one, so the
    // source alone is enough for a refusal. Nothing is scripted, as no request may go out.
    for (const other of [posSession, { ...session, vyn: posSession.vyn }])
      await expect(vynAi.importNativeDocumentPdf(other, pdf, key)).rejects.toThrow('require an Enterprise account.')
    expect(sent).toEqual([])
  })
})

describe('a draft', () => {
  const draft = {
    ...{ ...invoice, previewId: 'p', accountKey: 'a', recipient: 'Bea@Acme.test', subject: 'Hello', message: 'You' },
    idempotencyKey: 'k'.repeat(16),
  }
  const saved = { ...message, to: [{ email: 'bea@acme.test' }], attachments: [file] }

  it.each([
    [{}, null],
    [{ native_reference: { ...invoice, site: 'other.test' } }, 'The saved draft was linked to another site.'],
    [{ native_reference: null }, 'did not match'],
    [{ status: 'queued' }, 'did not match'],
    [{ to: [{ email: 'Bea@Acme.test' }] }, 'did not match'],
    [{ cc: [{ email: 'eve@acme.test' }] }, 'did not match'],
    [{ attachments: [] }, 'did not match'],
    [{ attachments: [file, { ...file, uuid: id(8) }] }, 'did not match'],
    [{ body_text: 'Me' }, 'did not match'],
  ])('that was saved with %j', async (more, sentence) => {
    const { vynAi, sent } = scriptedService(success({ message: { ...saved, ...more } }))
    const saving = vynAi.draftDocumentEmail(session, draft, attachment)
    if (sentence) await expect(saving).rejects.toThrow(sentence)
    else expect(await saving).toMatchObject({ id: id(1), status: 'draft' })
    // The native reference goes out without a site, and previewId is not part of the body.
    expect(sent[0]?.body).toEqual({
      ...{ account_key: 'a', assistant_role: 'sales', to: ['bea@acme.test'], subject: 'Hello', body_text: 'You' },
      ...{ attachment_ids: [id(9)], native_reference: invoice },
    })
  })
})

it('gives an attachment of the Outbox only when it is whole', async () => {
  // Three answers for three downloads: the whole file, one of seven bytes instead of eight, and a
  // 404.
  const { vynAi, logged } = scriptedService({ body: content }, { body: content.slice(1) }, { status: 404, body: {} })
  const download = () => vynAi.downloadOutboxAttachment(session, id(1), attachment)
  expect(await download()).toEqual(content)
  await expect(download()).rejects.toThrow('The attachment did not match the retained message.')
  await expect(download()).rejects.toMatchObject({ retrySameToken: false })
  // None of the three downloads may leave an entry in the log, the failed ones included.
  expect(logged).toEqual([])
})

it('takes a message of the Outbox for another when its id is written otherwise', async () => {
  const upper = 'AAAAAAAA-0000-4000-8000-000000000001'
  const { vynAi } = scriptedService(success({ message: { ...message, id: upper } }))
  // One scripted answer serves both reads. The id passes when it is asked for in the same capitals
  // and is refused in small letters, since the comparison is exact.
  expect(await vynAi.outboxMessage(session, upper)).toMatchObject({ id: upper })
  await expect(vynAi.outboxMessage(session, upper.toLowerCase())).rejects.toThrow('a different Outbox message')
  // A path in place of an id is stopped by communicationId while the address is being built.
  await expect(vynAi.outboxMessage(session, '../chats')).rejects.toThrow('is invalid')
})
