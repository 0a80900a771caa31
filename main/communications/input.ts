// Reads what the screens ask of the mail. What doesn't make sense fails with a sentence, before anything is sent.

import { communicationId } from '../../shared/assistant/index.ts'
import {
  compact,
  exactObject,
  exactText,
  hasControlCharacters,
  hasOnlyKeys,
  isNonBlankText,
  isRecord,
} from '../../shared/checks.ts'
import {
  type CommunicationHistoryQuery,
  type CommunicationTarget,
  type DocumentEmailDraftRequest,
  documentEmailLimits,
} from '../../shared/communications.ts'
import { contactKinds } from '../../shared/contact-access.ts'
import { VYN_AI_IDEMPOTENCY_KEY } from '../assistant/index.ts'
import { documentPdfInput, readInvoiceTarget } from '../gateway/index.ts'

/**
 * Its type is `never`, so it can stand behind `??` or in a conditional without widening the type
 * of the result.
 */
export const fail = (sentence: string): never => {
  throw new Error(sentence)
}

const HISTORY_INVALID = 'This communication history filter is invalid.'
const LONGEST_CURSOR = 512

const domains = ['contacts', 'inventory', 'sales', 'purchases'] as const
const kinds = ['communications', 'outbox'] as const
const roles = ['sales', 'accounting'] as const

/**
 * Gives back the listed value rather than the input, which narrows the type without a cast;
 * anything else becomes undefined.
 */
const oneOf = <T extends string>(values: readonly T[], value: unknown): T | undefined =>
  values.find(one => one === value)

const readTarget = (value: unknown): CommunicationTarget => {
  const target = exactObject(value, ['domain', 'name', 'contactKind'], HISTORY_INVALID)
  const domain = oneOf(domains, target.domain)
  const name = exactText(target.name, 140)
  const contactKind = oneOf(contactKinds, target.contactKind)
  // A contact needs a known kind, and other domains must have none. The second half looks at the
  // raw value: an unknown kind has already become undefined in `contactKind` and would slip
  // through for a sales record.
  const hasKind = domain === 'contacts' ? contactKind !== undefined : target.contactKind === undefined
  return domain && name !== '' && hasKind ? compact({ domain, name, contactKind }) : fail(HISTORY_INVALID)
}

export const readHistoryQuery = (value: unknown): CommunicationHistoryQuery => {
  const { kind, target, assistantRole, cursor } = exactObject(
    value,
    ['kind', 'target', 'assistantRole', 'cursor'],
    HISTORY_INVALID,
  )
  // A cursor may be left out, but an empty one is refused. 512 characters pass and 513 don't.
  const isPlace = typeof cursor === 'string' && cursor !== '' && cursor.length <= LONGEST_CURSOR
  return compact({
    kind: oneOf(kinds, kind) ?? fail('Choose communication history or Outbox.'),
    assistantRole:
      assistantRole === undefined ? undefined : (oneOf(roles, assistantRole) ?? fail('Choose a valid assistant role.')),
    cursor: cursor === undefined || isPlace ? cursor : fail('This history cursor is invalid.'),
    target: target ? readTarget(target) : undefined,
  })
}

const INCOMPLETE = 'Complete the recipient, subject and message before saving the draft.'
const RECIPIENT = /^[^\s<>@]+@[^\s<>@]+\.[^\s<>@]+$/
const LONGEST_KEY = 120

/**
 * A field outside this list, such as `cc`, refuses the whole draft, so nobody believes that it was
 * honoured.
 */
const draftKeys = [
  ...['doctype', 'name', 'previewId', 'accountKey'],
  ...['recipient', 'subject', 'message', 'idempotencyKey'],
]

/** A text of 1 to `maximum` UTF-16 units. */
const isText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value !== '' && value.length <= maximum

/**
 * Checks the field names first, then the invoice, the texts and last the preview. A draft that
 * lacks several things therefore gets the sentence for the earliest of them.
 */
export const readDraft = (value: unknown): DocumentEmailDraftRequest => {
  if (!isRecord(value) || !hasOnlyKeys(value, draftKeys)) return fail('This email draft is invalid.')
  const { doctype, name } = readInvoiceTarget(value, INCOMPLETE)
  const { accountKey, recipient, subject, message, idempotencyKey } = value
  // Kept in a constant so that TypeScript carries the checks over to the destructured values,
  // which are strings after the return below. The subject may hold no control characters, not even
  // a tab; the message is not held to that.
  const isComplete =
    isText(accountKey, 190) &&
    isText(recipient, documentEmailLimits.recipient) &&
    RECIPIENT.test(recipient) &&
    isNonBlankText(subject, documentEmailLimits.subject) &&
    !hasControlCharacters(subject) &&
    isNonBlankText(message, documentEmailLimits.message) &&
    isText(idempotencyKey, LONGEST_KEY) &&
    VYN_AI_IDEMPOTENCY_KEY.test(idempotencyKey)
  if (!isComplete) return fail(INCOMPLETE)
  const { previewId } = documentPdfInput({ doctype, name, previewId: value.previewId })
  return {
    doctype,
    name,
    previewId: previewId ?? fail('Preview the PDF before creating an email draft.'),
    accountKey,
    recipient: recipient.toLowerCase(),
    subject: subject.trim(),
    message: message.trim(),
    idempotencyKey,
  }
}

export const readOutboxAttachment = (value: unknown) => {
  const input = exactObject(value, ['messageId', 'attachmentId'], 'This attachment request is invalid.')
  return { messageId: communicationId(input.messageId), attachmentId: communicationId(input.attachmentId) }
}

/**
 * Even an empty object is refused; the request has to come without any input.
 */
export const readNothing = (value: unknown): void => {
  if (value !== undefined) fail('This account request is invalid.')
}
