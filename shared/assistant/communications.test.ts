/*
 * Checks how mail from the service is read, at three levels that treat faults differently. A
 * single message throws when a field it needs is bad, but cuts or drops what is merely too long or
 * unreadable and then says that it isn't whole. A page survives its bad messages and counts them.
 * A list of mail accounts fails altogether for one bad row, except that mailboxes with an empty
 * address are skipped.
 */
import { describe, expect, it } from 'vitest'
import {
  COMMUNICATION_INVALID,
  normalizeCommunication,
  normalizeCommunicationAccountsResult,
  normalizeCommunicationPage,
} from './communications.ts'

/**
 * Takes a single digit: it completes the twelve of the last group, and a second one would spoil
 * the id.
 */
const id = (last: number) => `00000000-0000-4000-8000-00000000000${last}`
/**
 * The size is the largest that is accepted; one byte more, as in a row further down, and the
 * attachment is dropped.
 */
const file = { uuid: id(9), name: 'a.pdf', mime_type: 'application/pdf', size: 26_214_400, checksum: 'a'.repeat(64) }
/**
 * Says 'incoming', which holds for the kind 'communications' but is overruled for 'outbox'. The
 * fields that aren't here, such as body_text and cc, must read as empty or null.
 */
const message = {
  id: id(1),
  account_key: 'sales',
  subject: null,
  status: 'draft',
  direction: 'incoming',
  assistant_role: 'sales',
  to: [{ email: 'ada@acme.test' }],
  attachments: [file],
  attempt_count: 0,
  sent_at: `Thu, 12 Mar 2026 10:00:00 GMT`,
}

describe('a message', () => {
  it('has the fields that were sent, and none for the rest', () => {
    const { direction: _, ...outgoing } = message
    // Strict, so a field that is new in the record has to be added here too. The spread objects
    // only group the lines.
    expect(normalizeCommunication(outgoing, 'outbox')).toStrictEqual({
      ...{ id: id(1), accountKey: 'sales', subject: '', bodyText: '', status: 'draft', direction: 'outgoing' },
      ...{ assistantRole: 'sales', from: [], to: [{ name: null, email: 'ada@acme.test' }], cc: [], bcc: [] },
      attachments: [
        { id: id(9), name: 'a.pdf', mimeType: 'application/pdf', size: 26_214_400, sha256: 'a'.repeat(64) },
      ],
      ...{ createdAt: null, sentAt: message.sent_at, failedAt: null, cancelledAt: null, providerMessageId: null },
      ...{ messageIdHeader: null, sentCopyStatus: null, attemptCount: 0, nativeReference: null },
      ...{ entityType: null, entityId: null, transactionType: null, isWhole: true },
    })
    expect(normalizeCommunication(message, 'outbox').direction).toBe('outgoing')
    // 'received' passes here because this kind takes free text as status; the outbox has a fixed
    // set of states and refuses it, as the first row below shows.
    expect(normalizeCommunication({ ...message, status: 'received' }, 'communications')).toMatchObject({
      ...{ direction: 'incoming', status: 'received' },
    })
  })

  it.each<[object, 'outbox' | 'communications']>([
    [{ status: 'received' }, 'outbox'],
    [{ direction: undefined }, 'communications'],
    [{ assistant_role: 'support' }, 'outbox'],
    [{ entity_id: 0 }, 'outbox'],
    [{ native_reference: 'SI-1' }, 'outbox'],
  ])('is refused for its %#th fault', (fault, kind) => {
    // Each row spoils one field of a message that is otherwise good, so the throw can only come
    // from that field.
    expect(() => normalizeCommunication({ ...message, ...fault }, kind)).toThrow(COMMUNICATION_INVALID)
  })
})

// Only losses in the subject, body, addresses and attachments make a message incomplete. The last
// row cuts a header from 1001 to 1000 characters and isWhole stays true.
it.each<[object, object]>([
  [{ body_text: 'x'.repeat(204_801) }, { bodyText: 'x'.repeat(204_800), isWhole: false }],
  [{ subject: 'x'.repeat(1001) }, { subject: 'x'.repeat(1000), isWhole: false }],
  [{ cc: Array(201).fill({ email: 'a@b' }) }, { cc: Array(200).fill({ name: null, email: 'a@b' }), isWhole: false }],
  [{ from: [{ name: 'undisclosed-recipients', email: '' }] }, { from: [], isWhole: false }],
  [{ attachments: [file, { ...file, size: 26_214_401 }] }, { attachments: [{ id: id(9) }], isWhole: false }],
  [{ attachments: [{ ...file, checksum: 'A'.repeat(64) }] }, { attachments: [], isWhole: false }],
  [{ sent_at: 'yesterday' }, { sentAt: 'yesterday', isWhole: true }],
  [{ message_id_header: 'x'.repeat(1001) }, { messageIdHeader: 'x'.repeat(1000), isWhole: true }],
])('reads what it can of message %#', (odd, read) => {
  expect(normalizeCommunication({ ...message, ...odd }, 'outbox')).toMatchObject(read)
})

it('reads a page without the messages that can’t be read', () => {
  const read = (outbox: unknown, next_cursor: unknown = null) =>
    normalizeCommunicationPage({ outbox, next_cursor }, 'outbox')
  expect(read([message, { ...message, id: id(2) }], 'x').records).toHaveLength(2)
  // A repeated message counts as left out, just like one that can't be read: two rows, one record,
  // so leftOut is 1.
  for (const odd of [message, {}, null])
    expect(read([message, odd])).toMatchObject({ records: [{ id: id(1) }], leftOut: 1 })
  // 51 rows are one more than a page may hold, and the page is refused, not cut.
  for (const rows of [Array(51).fill(message), null]) expect(() => read(rows)).toThrow(COMMUNICATION_INVALID)
  // The end of the list is a null cursor. An empty one, or none at all as on the next line, is a
  // fault.
  expect(() => read([], '')).toThrow(COMMUNICATION_INVALID)
  expect(() => normalizeCommunicationPage({ outbox: [] }, 'outbox')).toThrow(COMMUNICATION_INVALID)
})

describe('mail accounts', () => {
  const account = { account_key: 'a', label: '', address: 'a@b', provider: 'imap', source: 'x', status: 'ok' }
  // An object is laid over a valid account; anything else stands as the whole row, which is how
  // the bare 'a@b' below gets in.
  const read = (more: unknown, native?: unknown) =>
    normalizeCommunicationAccountsResult({
      accounts: [typeof more === 'object' ? { ...account, permissions: { send: true }, ...more } : more],
      native,
    })

  it('are those with an address, and may do what is said', () => {
    expect(read({}, { available: false, code: 'DISABLED' })).toEqual({
      accounts: [
        {
          ...{ key: 'a', label: '', address: 'a@b', provider: 'imap', source: 'x', status: 'ok' },
          ...{ canSend: true, canRead: false, capabilities: [] },
        },
      ],
      native: { available: false, code: 'DISABLED', reason: null },
    })
    // The empty address drops the mailbox before its other fields are read, and a native status
    // that wasn't sent becomes null.
    expect(read({ address: '' })).toEqual({ accounts: [], native: null })
  })

  it.each([
    'a@b',
    { permissions: { send: true, read: 'yes' } },
    { permissions: {} },
    { capabilities: ['Send'] },
    { capabilities: Array(13).fill('send') },
  ])('with %j fail', more => {
    // No row is skipped here. Thirteen capabilities are one too many, and an empty permissions
    // object fails because send has no default.
    expect(() => read(more)).toThrow(COMMUNICATION_INVALID)
  })
})
