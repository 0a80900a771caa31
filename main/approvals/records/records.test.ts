/*
 * Drives the readers of approval answers with valid samples and small deviations from them. The
 * helpers build on one another: `change` makes one field change, `unlink` and `link` collect
 * changes into payment proposals, and `proposal` wraps an action into a request derived from
 * `plain`. `reads` turns acceptance into a boolean for the tables, while the other tests look at
 * parsed values or messages. Samples are spread into new objects and not altered, so the tests
 * don't depend on their order.
 */
import { expect, it } from 'vitest'
import {
  approvalCapabilities,
  approvalChallenge,
  approvalDetail,
  approvalInbox,
  approvalReceipt,
  approvalRequest,
} from './records.ts'
import { matchesApprovalReceipt, nativeApprovalReceiptId, sameApprovalRequest } from './same.ts'

const NOT_VERIFIED = 'could not be verified'
const digest = 'a'.repeat(64)
const identity = { site: 'acme.test', actor: 'ada@acme.test', device: 'd', binding_digest: digest }

/**
 * Without `after` the field counts as unchanged, and naming a row turns the change into an item
 * change with index 1.
 */
const change = (field: string, before: string | null, after = before, row?: string) => ({
  section: row ? 'item' : 'document',
  field,
  label: field,
  row_name: row ?? null,
  row_index: row ? 1 : null,
  before,
  after,
})

/**
 * A complete request that isn't a proposal. The member `more` in its summary is unknown to the
 * schema and has to vanish when the request is read.
 */
const plain = {
  request_id: 'expense:EXP-1',
  request_revision: '1',
  request_digest: digest,
  revision: '1',
  document_digest: digest,
  policy_digest: digest,
  scope: { site: 'acme.test', company: null },
  summary: { doctype: 'Expense Claim', name: 'EXP-1', requester: 'tomas', total_claimed_amount: 12.5, more: 1 },
  actions: [
    {
      id: digest,
      label: 'Approve',
      available: true,
      unavailable_reason: null,
      voice_intent: 'approve',
      reason_required: false,
    },
  ],
}

type Proposal = { action: string; creates_draft?: boolean; changes: unknown[]; [more: string]: unknown }

/**
 * The action is spread last, so a case can override the defaults, for example with `creates_draft:
 * true`.
 */
const proposal = (doctype: string, action: Proposal, currency = 'AED') => ({
  ...plain,
  request_id: `ai_action:${digest}`,
  summary: {
    doctype,
    name: 'A-1',
    requester: 'ada',
    currency,
    document_action: { reason: null, creates_draft: false, dependencies: [], ...action },
  },
})

const reads = (value: unknown): boolean => {
  try {
    approvalRequest(value)
    return true
  } catch (failure) {
    // A refusal counts only with the expected message; an error of another kind fails the test
    // instead of passing as false.
    expect((failure as Error).message).toContain(NOT_VERIFIED)
    return false
  }
}

it('keeps what it knows and refuses the rest of a broken answer', () => {
  expect(approvalRequest(plain)).toEqual({
    ...plain,
    summary: { doctype: 'Expense Claim', name: 'EXP-1', requester: 'tomas', total_claimed_amount: 12.5 },
  })
  // Takes one required digest out of an otherwise valid request.
  const { policy_digest: _, ...incomplete } = plain
  expect(reads(incomplete)).toBe(false)
})

// Each row replaces members of `plain`. The emoji cases show that length is counted in whole
// characters: 200 of them pass although they take 400 UTF-16 units. A tab is accepted within a
// text, the delete character is not.
it.each<[object, boolean]>([
  [{ request_id: 'workflow:' }, false],
  [{ request_id: 'expense:\n' }, false],
  [{ request_id: `ai_action:${digest.slice(1)}` }, false],
  [{ request_revision: '🙂'.repeat(200) }, true],
  [{ request_revision: '🙂'.repeat(201) }, false],
  [{ request_revision: 'a\tb' }, true],
  [{ request_revision: 'a\u007f' }, false],
  [{ request_digest: digest.toUpperCase() }, false],
  [{ summary: { ...plain.summary, grand_total: '-12.5' } }, true],
  [{ summary: { ...plain.summary, grand_total: '1e3' } }, false],
  [{ summary: { ...plain.summary, is_paid: 2 } }, false],
  [{ summary: { ...plain.summary, document_action: null } }, false],
  [{ actions: [...plain.actions, ...plain.actions] }, false],
  [{ actions: [{ ...plain.actions[0], available: 1 }] }, false],
])('a request with %j: %s', (changed, accepted) => {
  expect(reads({ ...plain, ...changed })).toBe(accepted)
})

/**
 * Used twice in one proposal below, it repeats the same section, row and field.
 */
const due = change('due_date', '2026-01-01', '2026-02-01')

// The first two rows sit on both sides of the limit of 1,013 changes, with distinct field names so
// that uniqueness doesn't interfere. The last one fails because a payment action needs a payment
// document, before any amount is looked at.
it.each<[string, Proposal, boolean]>([
  [
    '1,013 changes',
    { action: 'submit', changes: Array.from({ length: 1_013 }, (_, at) => change(`f${at}`, '')) },
    true,
  ],
  ['1,014', { action: 'submit', changes: Array.from({ length: 1_014 }, (_, at) => change(`f${at}`, '')) }, false],
  ['a draft that nobody amends', { action: 'submit', creates_draft: true, changes: [] }, false],
  ['an amendment without a draft', { action: 'amend', changes: [] }, false],
  ['one field twice', { action: 'edit_draft', changes: [due, due] }, false],
  [
    'it in two rows',
    { action: 'edit_draft', changes: [change('qty', '1', '2', 'a'), change('qty', '1', '2', 'b')] },
    true,
  ],
  ['a further member', { action: 'edit_draft', changes: [{ ...due, more: 1 }] }, false],
  ['a payment of an invoice', { action: 'reconcile_payment', changes: [] }, false],
])('a proposal with %s: %s', (_, action, accepted) => {
  expect(reads(proposal('Sales Invoice', action))).toBe(accepted)
})

it('says when the changes are too many to be shown', () => {
  // `after` repeats `before`, so the two texts alone take 524,000 bytes against a limit of
  // 262,144. `reads` can't serve here, since it expects the other message.
  const changes = [change('remarks', 'é'.repeat(131_000))]
  expect(() => approvalRequest(proposal('Sales Invoice', { action: 'submit', changes }))).toThrow(
    'desktop review limit',
  )
})

/**
 * Frees an allocated amount. Each entry of `parts` becomes an item row falling to 0, and the
 * defaults suit parts that add up to 100. "Customer" stands in every unchanged field because
 * `party_type` accepts only that or "Supplier".
 */
const unlink = (parts: string[], allocated = '100', available = ['0', '100'], row: string | null = null) => ({
  action: 'unreconcile_payment',
  changes: [
    ...['party_type', 'party', 'receivable_payable_account', 'invoice'].map(name => change(name, 'Customer')),
    change('currency', 'AED'),
    change('payment_row', row),
    change('allocated_amount', allocated, '0'),
    change('available_amount', available[0] ?? '', available[1]),
    ...parts.map((part, at) => change('allocated_amount', part, '0', `row${at}`)),
  ],
})
/**
 * Reuses the unchanged fields of `unlink` and swaps in an allocation from 0 to 100, matched by the
 * available amount going from 250.5 to 150.50. `row` is what `payment_row` names, and `rows` are
 * the item changes to be compared with it.
 */
const link = (rows: unknown[], row: string | null) => ({
  action: 'reconcile_payment',
  changes: [
    ...unlink([], '0', ['250.5', '150.50'], row).changes.filter(one => one.field !== 'allocated_amount'),
    change('allocated_amount', '0', '100'),
    ...rows,
  ],
})

it.each<[string, string, Proposal, boolean]>([
  ['parts that add up', 'Payment Entry', unlink(['60', '40.00']), true],
  ['parts that do not', 'Payment Entry', unlink(['60', '30']), false],
  // As floating point numbers both sums would be the same.
  ['a part too much', 'Payment Entry', unlink(['90071992547409930.1', '0.1'], '90071992547409930.1'), false],
  ['an exponent', 'Payment Entry', unlink(['1e2']), false],
  ['more made free than was bound', 'Payment Entry', unlink(['100'], '100', ['0', '101']), false],
  ['another currency', 'Payment Entry', { ...unlink(['100']), changes: unlink(['100']).changes.slice(1) }, false],
  ['a link of a payment', 'Payment Entry', link([], null), true],
  ['a link with a row of a payment', 'Payment Entry', link([change('allocated_amount', '0', '100', 'r')], null), false],
  ['a link of an entry', 'Journal Entry', link([change('allocated_amount', '0', '100', 'r')], 'r'), true],
  ['a link in another row', 'Journal Entry', link([change('allocated_amount', '0', '100', 's')], 'r'), false],
])('%s of a %s: %s', (_, doctype, action, accepted) => {
  expect(reads(proposal(doctype, action))).toBe(accepted)
})

// Both spellings of 12.5 are valid amounts, but each keeps its own type and so the requests
// differ. Dropping the actions, in contrast, leaves a request the same.
it('never takes a number for a text', () => {
  const one = approvalRequest(plain)
  const other = approvalRequest({ ...plain, summary: { ...plain.summary, total_claimed_amount: '12.5' } })
  expect(sameApprovalRequest(one, approvalRequest({ ...plain, actions: [] }))).toBe(true)
  expect(sameApprovalRequest(one, other)).toBe(false)
})

it('belongs to one site, whatever is answered', () => {
  const foreign = { ...plain, scope: { site: 'other.test', company: '' } }
  // "10000" is the highest cursor allowed, so the page is valid as it stands and each answer below
  // breaks it in one place.
  const page = { identity, items: [plain], next_cursor: '10000', available: true }
  expect(approvalInbox(page).items).toHaveLength(1)
  // A single foreign item refuses the whole page; it isn't filtered out.
  for (const answer of [
    { ...page, items: [foreign] },
    { ...page, next_cursor: '10001' },
    { ...page, next_cursor: '' },
  ])
    expect(() => approvalInbox(answer)).toThrow(NOT_VERIFIED)
  expect(() => approvalDetail({ ...foreign, identity })).toThrow(NOT_VERIFIED)
  // Microseconds and a written-out zero offset are accepted as a UTC time, and an empty reason is
  // kept.
  const challenge = {
    identity,
    challenge_id: '8c5c6c3e-7a58-4b06-9a0e-0d6f3a1a8f10',
    expires_at: '2026-03-02T08:00:00.123456+00:00',
    review_digest: digest,
    request: plain,
    action_id: digest,
    action_label: 'Approve',
    reason: '',
  }
  expect(approvalChallenge(challenge).reason).toBe('')
  // The second fault is a day that doesn't exist, the third a time without an offset.
  for (const fault of [
    { request: foreign },
    { expires_at: '2026-02-30T08:00:00Z' },
    { expires_at: '2026-03-02T08:00:00' },
  ])
    expect(() => approvalChallenge({ ...challenge, ...fault })).toThrow(NOT_VERIFIED)
})

it('knows a receipt by its identity and its key', () => {
  const key = '8c5c6c3e-7a58-4b06-9a0e-0d6f3a1a8f10'
  const attempt = {
    key,
    identity,
    requestId: 'expense:EXP-1',
    challengeId: key,
    actionId: digest,
    actionLabel: 'Approve',
    reason: '',
    expiresAt: '2026-03-02T08:00:00Z',
  }
  // The receipt id is computed from identity and key, as the matching does, so this receipt fits
  // the attempt exactly.
  const receipt = {
    identity,
    outcome: 'completed',
    receipt_id: nativeApprovalReceiptId(identity, key),
    request_id: 'expense:EXP-1',
    action_id: digest,
    action_label: 'Approve',
    reason: '',
    revision: '1',
    native_state: 'Approved',
    docstatus: 1,
  }
  expect(matchesApprovalReceipt(attempt, approvalReceipt(receipt))).toBe(true)
  // The binding digest isn't part of the receipt id, so the id stays equal. The receipt is still
  // refused below, because the full identities are compared too.
  const bound = { ...identity, binding_digest: 'b'.repeat(64) }
  expect(nativeApprovalReceiptId(bound, key)).toBe(receipt.receipt_id)
  // All four variants are well-formed receipts that `approvalReceipt` reads without complaint;
  // only the comparison with the attempt turns them down.
  for (const fault of [{ reason: ' ' }, { receipt_id: digest }, { identity: bound }, { outcome: 'not_found' }])
    expect(matchesApprovalReceipt(attempt, approvalReceipt({ ...receipt, ...fault }))).toBe(false)
})

it('reads what a site offers', () => {
  // `push` is broken on purpose: with `background_push` false it must be left out, not checked.
  // The missing `ai_action` category must read as false.
  const site = {
    schemaVersion: 1,
    identity,
    decisions_available: true,
    categories: { workflow: true, expense: true, leave: false },
    background_push: false,
    push: 'broken',
    reconciliation: ['session'],
    urgency: 'not_available',
    queued_workflows: 'native_review_required',
    custom_transition_tasks: 'native_review_required',
  }
  expect(approvalCapabilities(site)).toMatchObject({ categories: { ai_action: false } })
  expect(approvalCapabilities(site)).not.toHaveProperty('push')
  // Background push also has to be listed under `reconciliation`, which this site doesn't do.
  expect(() => approvalCapabilities({ ...site, background_push: true })).toThrow(NOT_VERIFIED)
})
