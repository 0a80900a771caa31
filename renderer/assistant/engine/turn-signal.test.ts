/*
 * Pins down how the facts about a turn become the state, label, actions, severity and guiding text
 * that the owner sees. `NOW` is fixed and passed in, so waits are exact and no real clock plays a
 * part. One table covers everything but the guiding text, which has a table of its own. Both go
 * through `signalOf`, which supplies the facts that a case leaves out.
 */
import { expect, it } from 'vitest'
import type { VynAiAdmissionNotice } from '../../../shared/assistant/index.ts'
import { deriveTurnSignal, type TurnSignalInput } from './turn-signal.ts'

/**
 * 100 minutes in milliseconds, so the longest time used here, 3,600 seconds ago, is still above
 * zero.
 */
const NOW = 100 * 60_000
/**
 * Takes fractions too: `ago(29.999)` falls just short of the 30-second limit.
 */
const ago = (seconds: number) => NOW - seconds * 1_000
const admission = (code: VynAiAdmissionNotice['code'], retry_at?: string): VynAiAdmissionNotice => ({
  code,
  category: 'x',
  terminal: true,
  ...(retry_at && { retry_at }),
})
/**
 * The code picks the reason in the label, "finishing other work" below, while the text is shown as
 * guidance word for word.
 */
const delayed = { code: 'tenant_busy', text: 'Other replies come first.' }
const document = { doctype: 'Sales Invoice', name: 'INV-1' }

/**
 * Each row holds a name, the facts that matter, then state, label, actions in their order, and
 * severity. Several rows sit on either side of a limit: 29.999 and 30 seconds for a wait, 179.999
 * and 180 for silence. Where the service knows of a longer wait, 30 seconds still decide the state
 * while 90 seconds give the label 1:30.
 */
const cases: [string, Partial<TurnSignalInput>, string, string, string[], string][] = [
  ['a new message', { sending: true }, 'sending', 'Sending…', [], 'info'],
  [
    'a message behind a turn',
    { sending: true, status: 'working', startedAt: ago(75) },
    'working',
    'Working · 1:15',
    ['stop'],
    'info',
  ],
  ['a stop', { stopping: true, sending: true, status: 'working' }, 'stopping', 'Stopping…', [], 'info'],
  ['a short wait', { status: 'queued', queuedAt: ago(29.999) }, 'queued', 'Queued', ['stop'], 'info'],
  [
    'a wait',
    { status: ' Queued ', queuedAt: ago(30) },
    'queued_not_started',
    'Queued · 0:30 — Vyn AI has not started yet',
    ['stop', 'check_status'],
    'amber',
  ],
  [
    'a wait that the service knows longer',
    { status: 'queued', queuedAt: ago(30), queuedSince: ago(90) },
    'queued_not_started',
    'Queued · 1:30 — Vyn AI has not started yet',
    ['stop', 'check_status'],
    'amber',
  ],
  [
    'an endless wait',
    { status: 'queued', queuedAt: ago(300) },
    'queued_not_responding',
    'Queued · 5:00 — Vyn AI is not responding',
    ['stop', 'check_status', 'send_again'],
    'red',
  ],
  [
    'an explained wait',
    { status: 'queued_delayed', queuedAt: ago(360), delayed },
    'queued_delayed',
    'Queued · 6:00 — finishing other work',
    ['stop', 'check_status'],
    'amber',
  ],
  [
    'silence',
    { status: 'working', startedAt: ago(3600), lastProgressAt: ago(180) },
    'working_stalled',
    'Working · 60:00 — no progress for 3 min',
    ['stop', 'check_status', 'send_again'],
    'amber',
  ],
  [
    'work',
    { status: 'working', startedAt: ago(3600), lastProgressAt: ago(179.999) },
    'working',
    'Working · 60:00',
    ['stop'],
    'info',
  ],
  [
    'a question',
    { status: 'completed', waitingKind: 'question' },
    'waiting_question',
    'Waiting for your answer',
    [],
    'amber',
  ],
  [
    'an approval',
    { status: 'failed', waitingKind: 'approval', approvalDocument: document },
    'waiting_approval',
    'Waiting for approval',
    ['open_approvals'],
    'amber',
  ],
  [
    'a block with its reason',
    { status: 'failed', blockedReplyAfterOwner: true, replyAfterOwner: true },
    'blocked',
    'Blocked',
    ['retry_with_guidance', 'what_blocked'],
    'red',
  ],
  ['a block without reply', { status: 'expired' }, 'blocked_without_reply', 'Blocked', ['send_again'], 'red'],
  [
    'used up allowance',
    { status: 'failed', admission: admission('allowance_exhausted_daily', '2026-03-03T00:00:00Z') },
    'not_started',
    'Not started',
    ['try_again_after'],
    'red',
  ],
  [
    'an unknown user',
    { status: 'failed', admission: admission('identity_missing') },
    'not_started',
    'Not started',
    ['contact_admin'],
    'red',
  ],
  ['a stopped turn', { status: 'cancelled' }, 'stopped', 'Stopped', ['send_again'], 'info'],
  ['a stop from elsewhere', { status: 'cancelling' }, 'idle', '', [], 'none'],
]

/**
 * The basis is a completed turn with nothing pending, which gives `idle` by itself. `input` is
 * spread last so that a case can override it.
 */
const signalOf = (input: Partial<TurnSignalInput>) =>
  deriveTurnSignal(
    {
      status: 'completed',
      sending: false,
      stopping: false,
      failureReason: null,
      replyAfterOwner: false,
      blockedReplyAfterOwner: false,
      admission: null,
      waitingKind: null,
      approvalDocument: null,
      ...input,
    },
    NOW,
  )

// The first column goes into the test's title, so a failing row can be found by its name.
it.each(cases)('tells of %s', (_, input, state, pill, actions, severity) => {
  expect(signalOf(input)).toMatchObject({ state, pill, actions, severity })
})

// The first two rows show that a reason loses its trailing stops and spaces, and that the colon
// goes when there is no reason. The approval rows keep the status `completed`, so the pending
// approval alone decides. In the last one, 40 seconds are past the 30-second limit, from which the
// delay's own text is shown.
it.each([
  [
    { status: 'failed', failureReason: 'The site is down. . ' },
    'Vyn AI could not finish this request: The site is down. Nothing from it is confirmed. Send it again.',
  ],
  [{ status: 'failed' }, 'Vyn AI could not finish this request. Nothing from it is confirmed. Send it again.'],
  [{ waitingKind: 'approval', approvalDocument: document }, 'Approve Sales Invoice INV-1 in Approvals to continue.'],
  [{ waitingKind: 'approval' }, 'Approve the pending document in Approvals to continue.'],
  [{ status: 'failed', admission: admission('chat_unavailable'), admissionText: ' Not here. ' }, 'Not here.'],
  [{ status: 'queued', queuedAt: ago(40), delayed }, 'Other replies come first.'],
] as const)('guides with %j', (input, meta) => {
  // Compared exactly, so a stray space or a doubled full stop fails the row.
  expect(signalOf(input).meta).toBe(meta)
})
