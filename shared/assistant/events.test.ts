/*
 * Feeds pushed events and replay snapshots to their four normalizers and compares what comes back.
 * Each group starts from one good value and lays a change over it; the expected result is then the
 * cleaned event, or null for a refusal. The tables draw the line between members whose bad value
 * is merely left out and members whose bad value refuses everything. Ids and versions that appear
 * twice under different names must agree, which many of the refused rows test.
 */
import { describe, expect, it } from 'vitest'
import { normalizeVynAiRealtimeEvent } from './chat-events.ts'
import { normalizeVynAiConnectionRealtimeEvent } from './connection-events.ts'
import { normalizeVynAiControlPlaneRealtimeEvent } from './control-plane-events.ts'
import { normalizeReplaySnapshot } from './replay-snapshot.ts'

/**
 * Written with a capital so that the change to small letters can be seen in the results.
 */
const uuid = 'A0000000-0000-4000-8000-000000000001'
const time = '2026-01-02T09:00:00Z'

/**
 * Sits on the edge in two ways: progress is at its highest, 100, and the null members are ones
 * that may be null but must be there. The id and version matter to the rows below that send
 * event_id and sequence.
 */
const event = {
  schema_version: 1,
  id: 'e-8',
  version: 8,
  type: 'progress',
  chat_id: 5,
  conversation_id: 5,
  message_id: null,
  execution_id: null,
  state: null,
  status: 'working',
  progress: 100,
  occurred_at: null,
}
/**
 * Has no chat_id, so each test says which chat the job belongs to.
 */
const job = {
  id: 1,
  title: 'Wait',
  status: 'waiting',
  checks: 0,
  interval_seconds: 1,
  created_at: time,
  updated_at: time,
}

describe('an event of a chat', () => {
  // The second object holds only what differs from the event that was sent, apart from activity,
  // which is filled in as null. A bad failure_code or a blank title is left out without harm to
  // the event. A job survives neither on a progress event nor when it names chat 6 in an event of
  // chat 5; in the second case the event itself still passes.
  it.each<[object, object]>([
    [{}, {}],
    [{ activity: ' Reading ' }, { activity: 'Reading' }],
    [
      { attempt: 0, reason: null },
      { attempt: 0, reason: null },
    ],
    [{ failure_code: 'No-Code', title: ' ', last_heartbeat_at: null, fenced: 1 }, {}],
    [{ unknown: 1, job: { ...job, chat_id: 5 } }, {}],
    [{ type: 'job', job: { ...job, chat_id: 6 } }, { type: 'job' }],
  ])('is read with %j', (changed, read) => {
    expect(normalizeVynAiRealtimeEvent({ ...event, ...changed })).toStrictEqual({ ...event, activity: null, ...read })
  })

  it('carries its own job', () => {
    const read = normalizeVynAiRealtimeEvent({ ...event, type: 'job', job: { ...job, chat_id: 5 } })
    expect(read?.job).toMatchObject({ id: 1, chat_id: 5 })
  })

  // Several rows contradict the event or themselves: event_id differs from e-8, sequence from
  // version 8, and the user and tenant ids from their partners. Such a mismatch refuses the event,
  // where a bad title would only be dropped.
  it.each([
    { conversation_id: undefined },
    { conversation_id: 6 },
    { progress: 101 },
    { progress: 50.5 },
    { available_at: null },
    { reason: 'x'.repeat(1_001) },
    { event_id: 'e-9' },
    { sequence: 9 },
    { user_id: 7, owner_user_id: 8 },
    { tenant_id: 3, business_id: 4 },
    { recovered_during_rollout: 1 },
    { type: 'paused' },
  ])('is refused with %j', changed => expect(normalizeVynAiRealtimeEvent({ ...event, ...changed })).toBeNull())

  it.each(['message_id', 'execution_id', 'state', 'progress', 'occurred_at'])('is refused without %s', key => {
    // Takes the member out altogether, because four of these five are null in the event and pass
    // that way.
    const { [key]: _, ...rest } = event as Record<string, unknown>
    expect(normalizeVynAiRealtimeEvent(rest)).toBeNull()
  })
})

describe('an event of an automation', () => {
  // Its type says approved and its state says deploying, which must be accepted.
  const customization = {
    schema_version: 1,
    type: 'customization.approved',
    user_id: 7,
    customization_id: uuid,
    task_id: null,
    execution_id: null,
    state: 'deploying',
    occurred_at: time,
  }
  // A task_id of null is fine, a missing one is not.
  const { task_id: _, ...withoutTask } = customization
  // Lacks state and execution_id on purpose; the tests below add one or both.
  const run = { schema_version: 1, type: 'automation.succeeded', user_id: 7, automation_id: uuid, occurred_at: time }

  // A revision_id may be absent but not null, the reverse of task_id. The run with a state is
  // still refused because it has no execution_id.
  it.each<[object, object | null]>([
    [customization, { ...customization, kind: 'customization', customization_id: uuid.toLowerCase() }],
    [withoutTask, null],
    [{ ...customization, revision_id: null }, null],
    [{ ...customization, occurred_at: 'now' }, null],
    [{ ...run, state: 'succeeded' }, null],
    [{ ...customization, type: 'connection' }, null],
  ])('%j reads as %j', (sent, read) => expect(normalizeVynAiControlPlaneRealtimeEvent(sent)).toStrictEqual(read))

  it('tells of a run', () => {
    // The state queued beside the type automation.succeeded passes, and the unknown task_id is
    // dropped.
    const read = normalizeVynAiControlPlaneRealtimeEvent({ ...run, state: 'queued', execution_id: uuid, task_id: 1 })
    expect(read).toMatchObject({ kind: 'automation', execution_id: uuid.toLowerCase() })
    expect(read).not.toHaveProperty('task_id')
  })
})

describe('an event of a connected account', () => {
  // Sent without a schema_version, which the reader fills in as 1, just as it adds null for the
  // account and the time.
  const sent = { type: 'connection', id: uuid, provider: 'mail_box', status: 'active' }
  const read = {
    ...sent,
    kind: 'connection',
    schema_version: 1,
    id: uuid.toLowerCase(),
    account_email: null,
    occurred_at: null,
  }

  // An empty second object means that the change leaves no trace in the result. The label takes
  // the place of a missing address, trimmed, but one with a tab in it is ignored. A blank
  // account_email, by contrast, refuses the event, as does a connection_id that differs from id.
  it.each<[object, object | null]>([
    [{}, {}],
    [{ connection_id: uuid.toLowerCase(), occurred_at: null }, {}],
    [{ connection_id: uuid.replace('1', '2') }, null],
    [{ schema_version: 2 }, null],
    [{ status: 'lost' }, null],
    [{ provider: '1mail' }, null],
    [{ account_email: ' ' }, null],
    [{ account_email: null, account_label: ' Ann ' }, { account_email: 'Ann' }],
    [{ account_label: 'a\tb' }, {}],
    [{ user_id: 0 }, null],
  ])('is read with %j', (changed, expected) => {
    const found = normalizeVynAiConnectionRealtimeEvent({ ...sent, ...changed })
    // Null stays null here, while an empty object counts as true and gives the whole expected
    // event.
    expect(found).toStrictEqual(expected && { ...read, ...expected })
  })
})

describe('a snapshot in place of events', () => {
  // Splits on any run of white space, so the line break and the indent inside the text don't end
  // up in a key.
  const nothing = Object.fromEntries(
    `cancelled_at last_activity_at work_state claimed_at elapsed_seconds execution_id execution_state execution_queued_at
    execution_started_at execution_first_output_at execution_last_progress_at`
      .split(/\s+/)
      .map(key => [key, null]),
  )
  // The paired ids and the two versions hold equal values, and the rows below break one pair at a
  // time. The members from nothing are null but present.
  const snapshot = {
    ...{ schema_version: 1, tenant_id: 2, business_id: 2, user_id: 7, owner_user_id: 7 },
    ...{ task_id: 5, chat_id: 5, conversation_id: 5, version: 8, event_version: 8 },
    ...{ status: 'done', progress: 0, owner_message_pending: false, working: false },
    ...nothing,
  }
  // Leaves the key out entirely, since null is an accepted work state.
  const { work_state: _, ...withoutWorkState } = snapshot as Record<string, unknown>

  // The calls ask for chat 5 at version 8. A snapshot whose event_version is 7 fails although its
  // version is still 8, and business 3 fails beside tenant 2.
  it.each<[string, object, boolean]>([
    ['whole', snapshot, true],
    ['without a work state', withoutWorkState, false],
    ['with a blank work state', { ...snapshot, work_state: ' ' }, false],
    ['with too much progress', { ...snapshot, progress: 101 }, false],
    ['with an unreadable time', { ...snapshot, claimed_at: 'now' }, false],
    ['at another version', { ...snapshot, event_version: 7 }, false],
    ['of another business', { ...snapshot, business_id: 3 }, false],
  ])('%s', (_, sent, passes) => expect(normalizeReplaySnapshot(sent, 5, 8) !== null).toBe(passes))
})
