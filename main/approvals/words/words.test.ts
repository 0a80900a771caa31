/*
 * Checks the words of a review without any connection: what a spoken sentence decides or confirms,
 * what is read aloud, and what the voice service is told. The tests share one leave request and
 * one pair of actions, and vary them by spreading changes over copies. Many cases sit right at a
 * limit or one step past it.
 */
import { expect, it } from 'vitest'
import type { ApprovalAction, ApprovalDetail } from '../records/records.ts'
import { automaticApprovalAvailable } from './automatic.ts'
import { confirmsApproval, parseApprovalDecision } from './spoken-grammar.ts'
import { nativeApprovalSummary } from './summary.ts'
import { approvalContextDigest, approvalVoiceContext, canonicalApprovalJson } from './voice-context.ts'

/**
 * All actions get the same id, so the tests tell them apart by intent. Members given in more win
 * over the defaults.
 */
const action = (voice_intent: ApprovalAction['voice_intent'], more: Partial<ApprovalAction> = {}): ApprovalAction => ({
  id: 'a'.repeat(64),
  label: `${voice_intent}`,
  available: true,
  unavailable_reason: null,
  voice_intent,
  reason_required: false,
  ...more,
})
/**
 * Only reject needs a reason, which is why "approve" alone decides and "reject" alone does not.
 */
const both = [action('approve'), action('reject', { reason_required: true })]

/**
 * Puts a result into one string: the intent and the reason for a decision, otherwise just the
 * kind.
 */
const said = (text: string, actions = both, final = true): string => {
  const result = parseApprovalDecision(text, final, actions)
  return result.kind === 'decision' ? `${result.action.voice_intent}: ${result.reason}` : result.kind
}

// The last two rows stand on either side of the longest reason: 2,000 letters pass and 2,001 do
// not. "stop review ." is no cancel because a blank comes before the mark, and "cancel the
// request" is none because only the review can be canceled.
it.each([
  ['approve', 'approve: '],
  ['Please approve this request.', 'approve: '],
  ['I reject it because the totals are wrong', 'reject: the totals are wrong'],
  ['approve, because within budget.', 'approve: within budget.'],
  ['Reject the request. Reason: duplicate\nclaim', 'reject: duplicate\nclaim'],
  ['approve because it was approved last week', 'approve: it was approved last week'],
  ['approve because the approval rules allow it', 'manual'],
  ['approve because you should not reject it', 'manual'],
  ['reject', 'manual'],
  ['approve it please', 'manual'],
  ['approved', 'manual'],
  ['do not approve', 'manual'],
  ['approve because', 'manual'],
  ['yes', 'manual'],
  ['Stop.', 'cancel'],
  ['please cancel this review!', 'cancel'],
  ['cancel the request', 'manual'],
  ['stop review .', 'manual'],
  [`approve because ${'a'.repeat(2_000)}`, `approve: ${'a'.repeat(2_000)}`],
  [`approve because ${'a'.repeat(2_001)}`, 'manual'],
])('%j means %j', (text, meaning) => expect(said(text)).toBe(meaning))

it('takes no word that two actions answer to, and none that may still change', () => {
  // With two approve actions that word names neither, yet reject is still the only one of its kind
  // and goes on working.
  const twice = [...both, action('approve')]
  expect(said('approve', twice)).toBe('manual')
  expect(said('reject because late', twice)).toBe('reject: late')
  expect(said('approve', both, false)).toBe('manual')
})

// The last row is refused for its length alone: "confirm approval" has 16 characters, and 85
// blanks make it 101, one over the limit, though the pattern allows blanks at the end.
it.each([
  ['Confirm approval.', 'approve', true],
  ['I confirm rejection', 'reject', true],
  ['please confirm approval!', 'approve', true],
  ['confirm approval', 'reject', false],
  ['confirm', 'approve', false],
  ['confirm approval .', 'approve', false],
  ['yes, confirm approval', 'approve', false],
  [`confirm approval${' '.repeat(85)}`, 'approve', false],
] as const)('%j confirms to %s: %s', (text, intent, confirms) => {
  expect(confirmsApproval(text, true, intent)).toBe(confirms)
})

/**
 * Has just the members that these tests read, hence the cast. is_paid is 0 and not left out, so
 * the summary says "Not marked paid."
 */
const detail = {
  request_id: 'leave:L-1',
  request_revision: '1',
  request_digest: 'b',
  revision: '1',
  document_digest: 'c',
  policy_digest: 'd',
  identity: { site: 'acme.test', actor: 'a', device: 'd', binding_digest: 'b' },
  scope: { site: 'acme.test', company: 'Acme' },
  summary: {
    doctype: 'Leave Application',
    name: 'L-1',
    requester: 'tomas@acme.test',
    employee_name: 'Tomas',
    leave_type: 'Annual Leave',
    from_date: '2026-03-02',
    to_date: '2026-03-04',
    total_leave_days: 2.5,
    is_paid: 0,
  },
  actions: both,
} as unknown as ApprovalDetail

it('says what a request is about', () => {
  expect(nativeApprovalSummary(detail)).toBe(
    'Leave Application L-1. Requested by Tomas. Site: acme.test. Company: Acme. Not marked paid. Leave type: Annual Leave. From 2026-03-02 to 2026-03-04. 2.5 leave days.',
  )
  // Only the number of changes is spoken, so any two entries will do.
  const change = { action: 'edit_draft', changes: [1, 2] }
  // The employee's name is still there, but with a document action the requester is named instead.
  // The total is a string, and so keeps its closing zero.
  const summary = { ...detail.summary, grand_total: '11467.810', currency: 'AED', document_action: change }
  const proposed = { ...detail, summary } as unknown as ApprovalDetail
  expect(nativeApprovalSummary(proposed)).toMatch(
    /Requested by tomas@acme.test.*Current total: 11467.810 AED.*Change draft. 2 proposed field changes\./,
  )
  expect(() => approvalVoiceContext(proposed, 'https://acme.test')).toThrow('complete on-screen review')
})

it('tells the voice service only of a plain site and a short request', () => {
  const context = approvalVoiceContext(detail, 'https://acme.test/')
  // The empty object matches whatever the second action holds; the test asks only that there are
  // two.
  expect(context).toMatchObject({ source_origin: 'https://acme.test', actions: [{ voice_intent: 'approve' }, {}] })
  // The same members in reverse order must give the same digest.
  const reversed = Object.fromEntries(Object.entries(context).reverse()) as typeof context
  expect(approvalContextDigest(reversed)).toBe(approvalContextDigest(context))
  expect(canonicalApprovalJson({ b: [1, 'é'], a: null })).toBe('{"a":null,"b":[1,"é"]}')
  for (const site of ['http://acme.test', 'https://acme.test/a', 'https://acme.test?', 'https://a@acme.test', ''])
    expect(() => approvalVoiceContext(detail, site)).toThrow('source is invalid')
  // Each é takes two bytes in UTF-8, so the name alone fills all 2,200, and the words around it go
  // over. Counted in characters it would pass.
  const long = { ...detail, summary: { ...detail.summary, name: 'é'.repeat(1_100) } }
  expect(() => approvalVoiceContext(long, 'https://acme.test')).toThrow('too long for spoken review')
})

// The action out of reach is left out of both counts, 2 and 2. With two of a kind, three are
// available but only reject can be said. With none both counts are 0 and equal, so the separate
// check for at least one is what refuses.
it.each<[string, ApprovalAction[], boolean]>([
  ['one of each', both, true],
  ['one that no word stands for', [...both, action(null)], false],
  ['it out of reach', [...both, action(null, { available: false })], true],
  ['two of a kind', [...both, action('approve')], false],
  ['none', [], false],
])('is read aloud by itself with %s: %s', (_, actions, offered) => {
  expect(automaticApprovalAvailable({ ...detail, actions })).toBe(offered)
})
