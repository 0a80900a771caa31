// Business documents that the assistant prepares in a workspace, and what the user says to them.

import {
  allDifferent,
  exactLine,
  exactText,
  fields,
  hasControlCharactersInLines,
  isNonBlankText,
  isUuid,
  positiveId,
  z,
} from '../checks.ts'
import { accept, type Described, date, later, uuid } from './fields.ts'

export const VYN_AI_DOCUMENT_WORK_LIMIT = 200
/**
 * The error sentence in assertVynAiDocumentFeedback spells this number out, so the two have to
 * change together.
 */
export const VYN_AI_FEEDBACK_MAX_LENGTH = 8_000
/**
 * The most entries one page may hold; a longer page is refused, not cut.
 */
const MAX_COMPLETIONS = 50

const doctypes = ['Sales Invoice', 'Purchase Invoice', 'Delivery Note', 'Payment Entry', 'Journal Entry'] as const

/**
 * The pattern for modified demands a time down to the second before the text is read as a date, so
 * 2026-01-02 alone is refused. It has no end mark, which leaves room for fractions such as
 * .123456.
 */
const workDocument = later(() =>
  z.object({
    provider: z.literal('erpnext'),
    doctype: z.enum(doctypes),
    name: exactLine(140),
    company: exactLine(140),
    modified: exactLine(80)
      .regex(/^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}:\d{2}/)
      .pipe(date),
  }),
)

/** The documents of one turn. */
const documentWork = later(() =>
  z
    .object({
      iteration_id: uuid,
      state: z.enum(['pending_approval', 'in_progress', 'completed', 'rejected', 'stale']),
      summary: exactLine(2_000),
      documents: z.array(workDocument()).max(VYN_AI_DOCUMENT_WORK_LIMIT),
      can_give_feedback: z.boolean(),
    })
    .refine(({ state, documents }) => state !== 'completed' || documents.length > 0)
    .refine(({ state, can_give_feedback }) => state === 'completed' || !can_give_feedback)
    .refine(({ documents }) => allDifferent(documents.map(({ doctype, name }) => `${doctype} ${name}`))),
)

/** A place in the list of completed work: a whole number that may be larger than the language's own. */
const CURSOR = /^(0|[1-9]\d{0,18})$/
/**
 * At most 19 digits and no leading zeros, so each number has one spelling and equal cursors are
 * equal texts. The completions schema relies on that when it compares next_cursor.
 */
const cursor = later(() => z.string().regex(CURSOR))

/**
 * When next_cursor is given it must be the cursor of the last entry. An empty page has no last
 * entry, so there it can only be null. The order of the cursors isn't checked here, because that
 * needs the cursor that was asked after.
 */
const completions = later(() =>
  z
    .object({
      completions: z
        .array(
          z.object({
            chat_id: positiveId,
            cursor: cursor(),
            document_work: documentWork().refine(({ state }) => state === 'completed'),
          }),
        )
        .max(MAX_COMPLETIONS),
      next_cursor: cursor().nullable(),
    })
    .refine(({ completions, next_cursor }) => next_cursor === null || completions.at(-1)?.cursor === next_cursor),
)

export type VynAiWorkDocument = Described<typeof workDocument>
export type VynAiDocumentWork = Described<typeof documentWork>
export type VynAiDocumentCompletions = Described<typeof completions>

export interface VynAiDocumentTarget {
  chatId: number
  iterationId: string
}

export interface VynAiDocumentFeedback extends VynAiDocumentTarget {
  message: string
  /** The same for each attempt to send this feedback. */
  clientToken: string
}

export const documentWorkUuid = isUuid
/**
 * Also guards the BigInt conversion below, which would throw on a text that isn't a number.
 */
export const documentWorkCursor = (value: unknown): value is string => typeof value === 'string' && CURSOR.test(value)

export const normalizeVynAiDocumentWork = (value: unknown): VynAiDocumentWork | null => accept(documentWork(), value)

/** Null unless every cursor rises from the one that was asked after. */
export const normalizeVynAiDocumentCompletions = (value: unknown, after: string): VynAiDocumentCompletions | null => {
  const page = documentWorkCursor(after) ? accept(completions(), value) : null
  if (!page) return null
  // The cursor that was asked after goes first, so the first entry is held to the same rule as the
  // rest: after 5, the cursors 6 and 7 pass, but 5 or 10 and 7 don't.
  const cursors = [after, ...page.completions.map(completion => completion.cursor)].map(BigInt)
  // Compared as BigInt, since 19 digits exceed what a number holds exactly. From the second place
  // on there is a predecessor, so the fallback only satisfies the type checker. The page keeps its
  // cursors as texts.
  return cursors.every((one, at) => at === 0 || one > (cursors[at - 1] ?? one)) ? page : null
}

/**
 * Throws or returns nothing: the caller goes on with its own value, which is checked but not
 * changed.
 */
export function assertVynAiDocumentTarget(value: unknown): asserts value is VynAiDocumentTarget {
  const { chatId, iterationId } = fields(value)
  if (!positiveId.safeParse(chatId).success || !documentWorkUuid(iterationId))
    throw new Error('That document request is not available. Refresh the chat and try again.')
}

export function assertVynAiDocumentFeedback(value: unknown): asserts value is VynAiDocumentFeedback {
  // Comes first, so that a wrong chat or iteration gets its own sentence even when the message is
  // bad too.
  assertVynAiDocumentTarget(value)
  const { message, clientToken } = fields(value)
  // Line breaks are allowed in a message, and they count towards its length.
  const isMessage = isNonBlankText(message, VYN_AI_FEEDBACK_MAX_LENGTH) && !hasControlCharactersInLines(message)
  if (!isMessage || !documentWorkUuid(clientToken)) throw new Error('Enter feedback of up to 8,000 characters.')
}

/** Where the workspace itself shows the document. */
export const vynAiNativeDocumentUrl = (
  site: string,
  { doctype, name }: Pick<VynAiWorkDocument, 'doctype' | 'name'>,
): string => {
  // Asks canParse first, so an unreadable site ends in the sentence below and not in the error of
  // the URL constructor.
  const address = URL.canParse(site) ? new URL(site) : null
  const isSafe = address?.protocol === 'https:' && address.username === '' && address.password === ''
  // Encoding leaves dots alone, and a browser resolves . and .. as path steps: the name .. would
  // lead from /app/journal-entry/ up to /app/. The doctype is looked up again because its type
  // says nothing at run time.
  const isDocument = doctypes.includes(doctype) && exactText(name, 140) !== '' && name !== '.' && name !== '..'
  if (!isSafe || !isDocument) throw new Error('Open this document from your ERP workspace.')
  // Only the origin is used, so a path or query in site has no effect. Journal Entry with the name
  // A/1 b becomes /app/journal-entry/A%2F1%20b.
  return `${address.origin}/app/${doctype.toLowerCase().replaceAll(' ', '-')}/${encodeURIComponent(name)}`
}
