/*
 * Reads a proposed document action from unknown input into a strictly checked record. The size of
 * the whole input is measured first, so that an oversized proposal gets its own message; only then
 * does the schema look at the members. Strict objects refuse a member they don't know instead of
 * dropping it.
 */
import { type ApprovalDocumentAction, nativeDocumentActionLabels } from '../../../shared/approvals.ts'
import { allDifferent, boundedPositiveInteger, z } from '../../../shared/checks.ts'
import { digest, readApproval, text, textOrEmpty } from './texts.ts'

const MAX_DOCUMENT_APPROVAL_PREVIEW_BYTES = 262_144
const MAX_CHANGES = 1_013
const MAX_DEPENDENCIES = 50

const value = textOrEmpty(MAX_DOCUMENT_APPROVAL_PREVIEW_BYTES).nullable()
const changed = {
  field: text(140).regex(/^[a-z][a-z0-9_]*$/),
  label: text(240),
  before: value,
  after: value,
}
/**
 * `section` picks the shape: a document change must carry null for both row members, an item
 * change needs a real row.
 */
const change = z.discriminatedUnion('section', [
  z.strictObject({ section: z.literal('document'), ...changed, row_name: z.null(), row_index: z.null() }),
  z.strictObject({
    section: z.literal('item'),
    ...changed,
    row_name: text(),
    row_index: z.number().refine(index => boundedPositiveInteger(index) !== 0),
  }),
])

/**
 * One field may change in two rows but not twice in the same one. `creates_draft` must be true for
 * `amend` and false for the rest.
 */
const documentActionRecord = z
  .strictObject({
    action: z.enum(Object.keys(nativeDocumentActionLabels) as (keyof typeof nativeDocumentActionLabels)[]),
    reason: textOrEmpty(2_000).nullable(),
    creates_draft: z.boolean(),
    changes: z
      .array(change)
      .max(MAX_CHANGES)
      .refine(changes =>
        allDifferent(changes.map(({ section, row_name, field }) => JSON.stringify([section, row_name, field]))),
      ),
    dependencies: z
      .array(z.strictObject({ request_id: digest, receipt_digest: digest }))
      .max(MAX_DEPENDENCIES)
      .refine(dependencies => allDifferent(dependencies.map(({ request_id }) => request_id))),
  })
  .refine(({ action, creates_draft }) => creates_draft === (action === 'amend'))

export const documentAction = (given: unknown): ApprovalDocumentAction => {
  // Counts UTF-8 bytes, so an "é" weighs two.
  if (Buffer.byteLength(JSON.stringify(given) ?? '') > MAX_DOCUMENT_APPROVAL_PREVIEW_BYTES)
    throw new Error(
      'The complete document changes exceed the desktop review limit. Review this request in the native application.',
    )
  return readApproval(documentActionRecord, given)
}
