// Reads the mail that the assistant's service keeps. One sentence stands for every fault. Whoever writes to the business
// decides what its mail looks like: what is too long is cut, and a message that can't be read costs only itself.

import { beginning, type Fields, isRecord, isUuid, positiveId, read, UUID_PATTERN, z } from '../checks.ts'
import {
  type CommunicationAccount,
  type CommunicationAccounts,
  type CommunicationAttachment,
  type CommunicationKind,
  type CommunicationPage,
  type CommunicationRecord,
  type NativeMailStatus,
  outboxStates,
} from '../communications.ts'
import { accept, acceptEach, anything, count, later, orNull, text, textOrNothing } from './fields.ts'
import { MAX_ATTACHMENT_BYTES } from './limits.ts'

export const COMMUNICATION_INVALID = 'The communication record returned by the server is invalid.'
/**
 * A longer page is refused as a whole, since cutting it would lose messages without a trace in
 * leftOut.
 */
const MAX_PAGE = 50
const MAX_ACCOUNTS = 200

/**
 * Throws where accept gives null. Use it for what the caller can't do without, and accept for
 * parts that may be dropped.
 */
const check = <S extends z.ZodType>(schema: S, value: unknown): z.output<S> =>
  read(schema, value, COMMUNICATION_INVALID)

/**
 * Hands back the very object it was given, so the raw values stay at hand for later comparison.
 */
export const communicationObject = (value: unknown): Fields => {
  if (!isRecord(value)) throw new Error(COMMUNICATION_INVALID)
  return value
}

/** The id of a message or an attachment, in the letters in which it came. */
export const communicationId = (value: unknown): string => {
  if (!isUuid(value)) throw new Error(COMMUNICATION_INVALID)
  return value
}

/**
 * The pattern only tests the text and changes nothing in it.
 */
const id = later(() => z.string().regex(UUID_PATTERN))

const nullableText = (maximum: number) => orNull(textOrNothing(maximum))
/**
 * Length never fails a value here: 1001 characters with a maximum of 1000 come back as 1000.
 * Something that isn't a string still does.
 */
const shortened = (maximum: number) => z.string().transform(value => beginning(value, maximum))
const shortenedOrNull = (maximum: number) => orNull(shortened(maximum))
/**
 * Stricter than readableOf below: one bad entry or one too many fails the list, and with it the
 * record that holds it. Null and a missing list both give an empty one.
 */
const listOf = <S extends z.ZodType>(schema: S, maximum: number) =>
  z
    .array(schema)
    .max(maximum)
    .nullish()
    .transform(values => values ?? [])
/** The first ones, without those that can't be read. */
const readableOf = <S extends z.ZodType>(schema: S, maximum: number) =>
  orNull(z.array(z.unknown())).transform(values =>
    acceptEach(values?.slice(0, maximum), value => accept(schema, value) as z.output<S> | null),
  )
/** As it was written, even in a form that nobody can read. */
const date = () => shortenedOrNull(99)

/**
 * One bad field fails the attachment. Within a message that only removes it from the list; read by
 * itself, it throws.
 */
const attachment = later(() =>
  z
    .object({
      uuid: id(),
      name: text(255),
      mime_type: text(120),
      size: count.max(MAX_ATTACHMENT_BYTES),
      checksum: z.string().regex(/^[0-9a-f]{64}$/),
    })
    .transform(
      ({ uuid, name, mime_type, size, checksum }): CommunicationAttachment => ({
        id: uuid,
        name,
        mimeType: mime_type,
        size,
        sha256: checksum,
      }),
    ),
)

/**
 * Keeps the service's field names, because normalizeCommunication compares the result with the raw
 * message key by key before it renames anything. The id, account, status, direction and role must
 * be valid; the long texts and the lists give way instead.
 */
const message = later(() => {
  // One schema serves all four address lists. An entry needs an email to be kept, so a sender
  // given only as a name disappears, and entries after the first 200 aren't looked at.
  const addresses = readableOf(z.object({ name: shortenedOrNull(500), email: text(320) }), 200)
  return z.object({
    id: id(),
    account_key: text(190),
    subject: shortenedOrNull(1_000),
    body_text: shortenedOrNull(204_800),
    status: text(80),
    direction: z.enum(['incoming', 'outgoing']),
    assistant_role: z.enum(['sales', 'accounting']),
    from: addresses,
    to: addresses,
    cc: addresses,
    bcc: addresses,
    attachments: readableOf(attachment(), 20),
    created_at: date(),
    sent_at: date(),
    failed_at: date(),
    cancelled_at: date(),
    provider_message_id: shortenedOrNull(2_000),
    message_id_header: shortenedOrNull(1_000),
    sent_copy_status: nullableText(100),
    attempt_count: orNull(count),
    native_reference: orNull(z.object({ doctype: text(140), name: text(140), site: text(255) })),
    entity_type: nullableText(20),
    entity_id: orNull(positiveId),
    transaction_type: nullableText(20),
  })
})

/** What the service itself prepares can only go out. */
const outboxMessage = later(() =>
  message().extend({ status: z.enum(outboxStates), direction: anything.transform(() => 'outgoing' as const) }),
)

/** What a user would miss if it were cut. */
const wanted = ['subject', 'body_text', 'from', 'to', 'cc', 'bcc', 'attachments'] as const

/**
 * Checks the raw message against the schema of its kind, then builds the record under the names
 * that the program uses. Throws when a required field is bad. What was cut or dropped shows only
 * in isWhole, so a caller that displays or reuses the text should look at it.
 */
export const normalizeCommunication = (value: unknown, kind: CommunicationKind): CommunicationRecord => {
  const sent = communicationObject(value)
  const found = check(kind === 'outbox' ? outboxMessage() : message(), sent)
  // Comparing lengths is enough, since reading these parts can shorten them but not rewrite their
  // text. A body of 204,801 characters is read as 204,800, and the message isn't whole. A missing
  // or null part counts as 0 on both sides, so its absence is no loss.
  const lengthOf = (part: unknown) => (typeof part === 'string' || Array.isArray(part) ? part.length : 0)
  return {
    id: found.id,
    accountKey: found.account_key,
    subject: found.subject ?? '',
    bodyText: found.body_text ?? '',
    status: found.status,
    direction: found.direction,
    assistantRole: found.assistant_role,
    from: found.from,
    to: found.to,
    cc: found.cc,
    bcc: found.bcc,
    attachments: found.attachments,
    createdAt: found.created_at,
    sentAt: found.sent_at,
    failedAt: found.failed_at,
    cancelledAt: found.cancelled_at,
    providerMessageId: found.provider_message_id,
    messageIdHeader: found.message_id_header,
    sentCopyStatus: found.sent_copy_status,
    attemptCount: found.attempt_count,
    nativeReference: found.native_reference,
    entityType: found.entity_type,
    entityId: found.entity_id,
    transactionType: found.transaction_type,
    isWhole: wanted.every(part => lengthOf(found[part]) === lengthOf(sent[part])),
  }
}

/**
 * For an attachment that comes by itself: a fault throws here, while the same fault inside a
 * message only drops the entry.
 */
export const normalizeCommunicationAttachment = (value: unknown): CommunicationAttachment => check(attachment(), value)

/**
 * The rows stay unknown at this point. Checking them here would let one bad message fail the page.
 * The cursor must be there, as null or as text.
 */
const page = later(() => z.object({ rows: z.array(z.unknown()).max(MAX_PAGE), next: text(512).nullable() }))

/**
 * Turns the throw into null, so that the loop over a page can go on to the next row.
 */
const readable = (row: unknown, kind: CommunicationKind): CommunicationRecord | null => {
  try {
    return normalizeCommunication(row, kind)
  } catch {
    return null
  }
}

/** The rows stand under the name of their kind. */
export const normalizeCommunicationPage = (value: unknown, kind: CommunicationKind): CommunicationPage => {
  const answer = communicationObject(value)
  // The kind is also the key of the rows: for 'outbox' they are read from answer.outbox. The
  // cursor is checked in the same step, so a bad one refuses the page before a row is read.
  const { rows, next } = check(page(), { rows: answer[kind], next: answer.next_cursor })
  // Keyed by id, and a Map keeps the order of insertion, so the records stay in the order in which
  // they came.
  const records = new Map<string, CommunicationRecord>()
  for (const row of rows) {
    const record = readable(row, kind)
    // The first of two rows with the same id wins; the later one ends up in leftOut.
    if (record && !records.has(record.id)) records.set(record.id, record)
  }
  // Counts unreadable rows and repeats alike: 50 rows with one bad and one repeated give 48
  // records and a leftOut of 2.
  return { records: [...records.values()], leftOut: rows.length - records.size, nextCursor: next }
}

/**
 * The right to send must be stated. The right to read counts as false when it isn't mentioned, but
 * a value other than true or false is a fault.
 */
const account = later(() =>
  z
    .object({
      account_key: text(190),
      label: textOrNothing(500),
      address: text(320),
      provider: text(100),
      source: text(100),
      status: text(80),
      permissions: z.object({ send: z.boolean(), read: z.boolean().default(false) }),
      capabilities: listOf(z.string().regex(/^[a-z][a-z0-9_.-]{0,59}$/), 12),
    })
    .transform(
      ({ account_key, permissions, capabilities, ...found }): CommunicationAccount => ({
        key: account_key,
        ...found,
        canSend: permissions.send,
        canRead: permissions.read,
        capabilities,
      }),
    ),
)

export const normalizeCommunicationAccount = (row: unknown): CommunicationAccount => check(account(), row)

/**
 * Null stands for no status at all, which differs from a status that says mail isn't available.
 */
const nativeStatus = later(() =>
  orNull(z.object({ available: z.boolean(), code: nullableText(80), reason: nullableText(80) })),
)

export const normalizeNativeMailStatus = (value: unknown): NativeMailStatus | null => check(nativeStatus(), value)

/** Mailboxes without an address can't be used, and are left out. */
export const normalizeCommunicationAccountsResult = (value: unknown): CommunicationAccounts => {
  const { accounts, native } = communicationObject(value)
  // The number of rows is checked first. A row that is no object throws here, before the filter
  // below could pass over it.
  const rows = check(z.array(z.unknown()).max(MAX_ACCOUNTS), accounts).map(communicationObject)
  // The filter runs before the strict reading, so a mailbox without an address can't fail the list
  // through its other fields. Among those that remain, one fault throws for all.
  return {
    accounts: rows
      .filter(({ address }) => typeof address === 'string' && address !== '')
      .map(normalizeCommunicationAccount),
    native: normalizeNativeMailStatus(native),
  }
}

/**
 * Drops the native status from the result, but it has been checked by then: a bad one throws here
 * too.
 */
export const normalizeCommunicationAccounts = (value: unknown): CommunicationAccount[] =>
  normalizeCommunicationAccountsResult(value).accounts
