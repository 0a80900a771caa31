/*
 * Checks how the three notices are read from incomplete, unknown or overlong input: what falls
 * back, what is left out, and what refuses the notice as a whole. Comparisons are strict, so a key
 * that should be missing may not be there as undefined either.
 */
import { expect, it } from 'vitest'
import { normalizeVynAiAdmissionNotice, normalizeVynAiMessageFailure, normalizeVynAiRecoveryNotice } from './notices.ts'

/**
 * What a step label alone is read as. The cases below name only what differs from it.
 */
const failure = {
  schema_version: 1,
  code: 'unspecified',
  category: 'system',
  step_label: 'Submit',
  public_reason: '',
  documents: [],
  confirmed_state: '',
  next_action: null,
  attempt: 1,
}
const invoice = { doctype: 'Sales Invoice', name: 'A-1' }

// Limits count after cleaning: 'a', a line break and 298 letters make 300. An emoji takes two
// units, so after 199 letters it would cross the limit of 200 and is dropped whole, not halved. Of
// seven documents five are read, and one of these has no name, which leaves four. An `attempt` of
// 0 is a count, 2.5 isn't and becomes 1.
it.each<[object, object]>([
  [{}, {}],
  [{ schema_version: 2, code: 'new_code', category: 7, attempt: 2.5 }, {}],
  [
    { code: 'tool_error', attempt: 0 },
    { code: 'tool_error', attempt: 0 },
  ],
  [{ public_reason: ` a\u202e\n${'b'.repeat(400)}` }, { public_reason: `a\n${'b'.repeat(298)}` }],
  [{ confirmed_state: `${'b'.repeat(199)}😀` }, { confirmed_state: 'b'.repeat(199) }],
  // The first five are read, whatever they are.
  [{ documents: [invoice, { doctype: 'x' }, ...Array(5).fill(invoice)] }, { documents: Array(4).fill(invoice) }],
  [{ documents: [{ ...invoice, docstatus: 2 }] }, { documents: [{ ...invoice, docstatus: 2 }] }],
  [{ documents: [{ ...invoice, docstatus: '1' }] }, { documents: [invoice] }],
  [
    { next_action: { kind: 'approval', text: 'Ask' } },
    { next_action: { kind: 'approval', text: 'Ask', approval: { approvers: [] } } },
  ],
  [
    { next_action: { kind: 'approval', text: 'Ask', approval: { approvers: ['Ann', ' ', 7, 'Bo'] } } },
    { next_action: { kind: 'approval', text: 'Ask', approval: { approvers: ['Ann', 'Bo'] } } },
  ],
  [{ next_action: { kind: 'new', text: 'Ask', approval: {} } }, { next_action: { kind: 'error', text: 'Ask' } }],
  [
    { next_action: { kind: 'permission', text: 'Ask', permission: { doctype: 'Item', perm: 'read', user: ' ' } } },
    { next_action: { kind: 'permission', text: 'Ask' } },
  ],
  [{ next_action: { kind: 'question' } }, {}],
])('reads a failure with %j', (sent, read) => {
  expect(normalizeVynAiMessageFailure({ step_label: 'Submit', ...sent })).toStrictEqual({ ...failure, ...read })
})

// The first has only spaces and a hidden character for a reason, which leaves nothing to show.
it.each([{ public_reason: ' \u202a ' }, null, 'failed'])('takes %j for no failure', sent =>
  expect(normalizeVynAiMessageFailure(sent)).toBeNull(),
)

// An unknown code is terminal even when false is sent with it. A date that can't be read loses its
// key, while null keeps it.
it.each<[object, object | null]>([
  [{ code: 'tenant_busy' }, { code: 'tenant_busy', terminal: false }],
  [
    { code: 'tenant_busy', terminal: true },
    { code: 'tenant_busy', terminal: true },
  ],
  [{ code: 'access_revoked' }, { code: 'access_revoked', terminal: true }],
  [
    { code: 'new_code', terminal: false },
    { code: 'chat_unavailable', terminal: true },
  ],
  [
    { code: 'tenant_busy', retry_at: 'tomorrow' },
    { code: 'tenant_busy', terminal: false },
  ],
  [
    { code: 'tenant_busy', retry_at: null },
    { code: 'tenant_busy', terminal: false, retry_at: null },
  ],
  [{ code: 7 }, null],
])('reads the admission notice %j', (sent, read) => {
  // A refused notice stays null, as the default category is added only to an object.
  expect(normalizeVynAiAdmissionNotice(sent)).toStrictEqual(read && { category: 'unspecified', ...read })
})

it.each<[object, object | null]>([
  [
    { code: 'stalled', detail: ' ' },
    { code: 'stalled', occurred_at: null },
  ],
  [{ code: 'new' }, { code: 'interrupted', occurred_at: null }],
  [{}, null],
])('reads the recovery notice %j', (sent, read) => expect(normalizeVynAiRecoveryNotice(sent)).toStrictEqual(read))
