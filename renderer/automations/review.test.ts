/*
 * Tests the review store and the decision rules without a page or a backend. A scripted service
 * records every request and leaves it open until the test answers or refuses it, so answers can be
 * made to come late, out of order or not at all. Most store tests first bring up a page with one
 * record selected, then start loads or a decision, hand out the answers and look at the state. The
 * two tables in between check the pure functions from decisions.ts, which say what may be decided
 * and whether a record shows a decision as done.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { VynAiCustomization } from '../../shared/assistant/index.ts'
import {
  scriptedChecksum,
  scriptedCustomization,
  scriptedExecution,
  scriptedId,
} from '../../shared/assistant/scripted-automations.ts'
import { bindingFor, type DecisionKind, decisionAvailability, decisionSatisfied } from './decisions.ts'
import { AutomationReview, type AutomationService } from './review.ts'

const { revision, approval } = scriptedCustomization()
// Besides failing early, this narrows both to non-null, which the spreads further down rely on.
if (!revision || !approval) throw new Error('There is nothing to decide on')
const other = scriptedCustomization({ id: scriptedId(21), title: 'Other' })
const pending = scriptedCustomization()
const approved = scriptedCustomization({ state: 'approved', approval: { ...approval, status: 'approved' } })
/**
 * The active automation points to the deployment beside it: both carry scriptedId(4).
 */
const deployed = scriptedCustomization({
  state: 'deployed',
  approval: { ...approval, status: 'consumed' },
  deployment: { id: scriptedId(4), state: 'verified', deployed_at: null, rolled_back_at: null },
  active_automation: {
    ...{ id: scriptedId(5), deployment_id: scriptedId(4), status: 'active', version: 1 },
    definition_checksum: scriptedChecksum,
  },
})

interface Asked {
  name: string
  input: Record<string, unknown>
  answer: (value: unknown) => void
  refuse: (why: string) => void
}

/** Each request waits until the test answers or refuses it. */
const open = () => {
  const asked: Asked[] = []
  // Whatever property is read becomes a function that records its call, so no method has to be
  // listed here and a request the test didn't expect shows up in asked as well.
  const service = new Proxy({} as AutomationService, {
    get: (_, name: string) => (input: Record<string, unknown>) =>
      new Promise((answer, reject) => asked.push({ name, input, answer, refuse: why => reject(new Error(why)) })),
  })
  const review = new AutomationReview(service)
  // Removes the oldest request of that name, so two calls of the same kind are taken in the order
  // they were sent. What is left in asked is what no test step has dealt with, which is why an
  // empty array can prove that nothing more was sent.
  const take = (name: string): Asked => {
    const at = asked.findIndex(one => one.name === name)
    const [request] = at < 0 ? [] : asked.splice(at, 1)
    if (!request) throw new Error(`Nobody asked for ${name}`)
    return request
  }
  // Advancing by zero moves no clock but lets waiting promise callbacks run, so the store has
  // handled an answer before the test looks.
  const settled = () => vi.advanceTimersByTimeAsync(0)
  /** A page that shows the record, with nothing under way. */
  const showing = async (customization: VynAiCustomization) => {
    review.start({ onVynAiControlPlaneEvent: () => () => undefined })
    take('customizations').answer({ customizations: [customization, other] })
    await settled()
    take('customization').answer({ customization })
    take('customizationExecutions').answer({ executions: [scriptedExecution()] })
    await settled()
  }
  return { review, asked, take, settled, showing, state: review.get }
}

beforeEach(() => {
  // The function returned here runs after each test and gives the real timers back.
  vi.useFakeTimers()
  return () => vi.useRealTimers()
})

describe('what is read', () => {
  it('shows the first automation, then whichever is selected, from its entry at once', async () => {
    const { review, take, settled, showing, state, asked } = open()
    await showing(pending)
    expect(state()).toMatchObject({ selectedId: pending.id, loadingList: false, executions: [{}] })
    // Selecting what is already selected sends nothing.
    review.select(pending.id)
    expect(asked).toEqual([])
    review.select(other.id)
    // No answer has come yet: the title is from the list entry, and the executions of the previous
    // record are gone.
    expect(state()).toMatchObject({ detail: { title: 'Other' }, executions: [] })
    // With an empty message the store's own fallback text is expected, and the list entry stays on
    // the page.
    take('customization').refuse('')
    await settled()
    expect(state()).toMatchObject({ detailError: 'This customization could not be loaded.', detail: other })
  })

  it('ignores older answers, and those for what is no longer selected', async () => {
    const { review, take, settled, showing, state } = open()
    await showing(pending)
    void review.loadList()
    void review.loadList()
    // The first load of the page had number 1, so these two are 2 and 3. Number 3 is answered
    // first; the empty list of number 2 comes after it and must not clear anything.
    const first = take('customizations')
    take('customizations').answer({ customizations: [pending] })
    first.answer({ customizations: [] })
    await settled()
    expect(state().customizations).toEqual([pending])

    void review.loadExecutions(pending.id)
    void review.loadDetail(pending.id)
    // Selecting nothing starts no load, so both numbers are still the latest. It is the comparison
    // with the selected id that drops these answers.
    review.select(null)
    take('customization').answer({ customization: approved })
    take('customizationExecutions').answer({ executions: [scriptedExecution()] })
    await settled()
    expect(state()).toMatchObject({ detail: null, executions: [], loadingDetail: false })
  })

  it('moves on when the selected automation has gone', async () => {
    const { review, take, settled, showing, state } = open()
    await showing(pending)
    void review.loadList()
    take('customizations').answer({ customizations: [other] })
    await settled()
    // The new list lacks the selected record, so its first entry takes over. The empty list below
    // leaves nothing to select.
    expect(state().selectedId).toBe(other.id)
    void review.loadList()
    take('customizations').answer({ customizations: [] })
    await settled()
    expect(state()).toMatchObject({ selectedId: null, detail: null, executions: [] })
  })

  it('is read again once after a burst of events, and when the connection comes back', async () => {
    const { review, asked, settled } = open()
    let tell = () => {}
    const stop = review.start({
      onVynAiControlPlaneEvent: listener => {
        tell = () => listener({} as never)
        return () => {}
      },
    })
    // Forgets the list request that start sends at once, so only what the events cause is counted.
    asked.length = 0
    tell()
    await vi.advanceTimersByTimeAsync(50)
    // The second event at 50 ms starts the wait of 80 ms anew: nothing at 129 ms, one request at
    // 130 ms. Only the list is asked for, because the record is read after the list has been
    // answered.
    tell()
    await vi.advanceTimersByTimeAsync(79)
    expect(asked).toEqual([])
    await vi.advanceTimersByTimeAsync(1)
    expect(asked.map(({ name }) => name)).toEqual(['customizations'])

    // None of these steps is a return: the first status has nothing before it, the second changes
    // nothing and the third is the loss itself. Only the step from reconnecting to live reads
    // again.
    for (const connection of ['live', 'live', 'reconnecting'] as const) review.setConnection(connection)
    await settled()
    expect(asked).toHaveLength(1)
    review.setConnection('live')
    expect(asked).toHaveLength(2)
    // The event sets the timer and stop clears it, so nothing is sent although 100 ms is longer
    // than the delay.
    tell()
    stop()
    await vi.advanceTimersByTimeAsync(100)
    expect(asked).toHaveLength(2)
  })
})

const expired = (status: 'pending' | 'approved' | 'rejected') => ({ ...approval, status, expires_at: '2026-01-01' })
const unsafe = { ...revision, security: { ...revision.security, deployable: false } }
const withAi = { ...revision, definition: { ...revision.definition, requires_ai: true } }

// Each row is laid over the scripted record. The order of the expected kinds counts too, since
// arrays are compared entry by entry.
it.each<[string, Partial<VynAiCustomization>, DecisionKind[]]>([
  ['pending', pending, ['reject', 'approve']],
  ['pending but expired', { approval: expired('pending') }, ['reissue']],
  ['rejected', { approval: { ...approval, status: 'rejected' } }, ['reissue']],
  ['approved', approved, ['reject', 'deploy']],
  ['approved, its verification failed', { ...approved, state: 'verification_failed' }, ['reject', 'deploy']],
  ['approved, but not deployable', { ...approved, revision: unsafe }, ['reject']],
  ['approved, but in need of AI', { ...approved, revision: withAi }, ['reject']],
  ['deployed', deployed, ['rollback']],
  ['deployed, without its approval', { ...deployed, approval: null }, []],
  ['a draft', { revision: null }, []],
])('%s: offers the right decisions', (_, more, kinds) => {
  expect(decisionAvailability(scriptedCustomization(more))).toEqual(kinds)
})

// The binding is taken from the first record and held against the second. An approval with status
// approved but id scriptedId(9) doesn't settle an approve that was bound to another id, and a
// deployment in state deployed doesn't settle a deploy, while verified does.
it.each<[DecisionKind, VynAiCustomization, Partial<VynAiCustomization>, boolean]>([
  ['approve', pending, approved, true],
  ['approve', pending, { approval: { ...approval, id: scriptedId(9), status: 'approved' } }, false],
  ['approve', pending, { ...approved, revision: { ...revision, checksum: 'b2'.repeat(32) } }, false],
  ['reject', pending, { approval: { ...approval, status: 'rejected' } }, true],
  ['reissue', pending, pending, false],
  ['reissue', pending, { approval: { ...approval, id: scriptedId(9) } }, true],
  ['deploy', approved, deployed, true],
  ['deploy', approved, { ...deployed, deployment: { ...deployed.deployment, state: 'deployed' } as never }, false],
  [
    'rollback',
    deployed,
    { deployment: { ...deployed.deployment, state: 'rolled_back' } as never, revision: null },
    true,
  ],
  ['rollback', deployed, deployed, false],
])('%s is settled by the record alone when it shows as much', (kind, before, after, satisfied) => {
  const binding = bindingFor(before, kind)
  // A missing binding would come through as itself and not as false, so it can't pass for an
  // expected false.
  expect(binding && decisionSatisfied(kind, binding, scriptedCustomization(after))).toBe(satisfied)
})

describe('a decision', () => {
  it('is sent as it was confirmed, under one key for all its attempts', async () => {
    const { review, take, settled, showing, state } = open()
    await showing(pending)
    review.beginDecision('approve')
    // Trimmed, this reason is empty, so the request below must have no reason at all.
    review.changeDecision({ reason: ' \n' })
    void review.runDecision()
    // The first run has set mutating before it waits for anything, so this one returns at once.
    void review.runDecision()
    const first = take('approveCustomization')
    // Has no effect while the request is under way: the question is still there when the refusal
    // comes.
    review.cancelDecision()
    first.refuse('Vyn AI could not be reached.')
    await settled()
    // After a refusal the store reads the record to see whether the decision went through. Here
    // that fails as well, so the first error is the one shown.
    take('customization').refuse('')
    await settled()
    expect(state()).toMatchObject({ pending: { error: 'Vyn AI could not be reached.' }, mutating: false })

    void review.runDecision()
    const second = take('approveCustomization')
    expect(second.input).toEqual(first.input)
    expect(second.input).toEqual({
      ...{ customizationId: pending.id, revisionChecksum: scriptedChecksum },
      idempotencyKey: expect.stringMatching(/^[\w-]{16,}$/),
    })
    second.answer({ customization: approved })
    await settled()
    expect(state()).toMatchObject({ pending: null, detail: { state: 'approved' }, available: ['reject', 'deploy'] })
    // Taking these proves that a settled decision asks for the list and the executions again, as
    // take throws when there is no such request.
    take('customizations')
    take('customizationExecutions')

    review.beginDecision('reject')
    expect(state().pending?.idempotencyKey).not.toBe(first.input.idempotencyKey)
  })

  it('counts as done when only its answer was lost', async () => {
    const { review, take, settled, showing, state } = open()
    await showing(approved)
    review.beginDecision('deploy')
    // The word must match exactly: neither lower case nor a trailing space will do.
    for (const confirmation of ['deploy', 'DEPLOY ']) {
      review.changeDecision({ confirmation })
      await review.runDecision()
    }
    expect(() => take('deployCustomization')).toThrow()
    review.changeDecision({ confirmation: 'DEPLOY' })
    void review.runDecision()
    const { input, refuse } = take('deployCustomization')
    expect(input).toMatchObject({ approvalId: approval.id, confirmation: 'DEPLOY' })
    refuse('Too late')
    await settled()
    // The record already shows the deployment as verified, so the refused request counts as
    // carried out and the question closes.
    take('customization').answer({ customization: deployed })
    await settled()
    expect(state()).toMatchObject({ pending: null, detail: { state: 'deployed' } })
  })

  it.each<[DecisionKind, VynAiCustomization, Partial<VynAiCustomization>]>([
    ['approve', pending, { approval: { ...approval, id: scriptedId(9) } }],
    ['approve', pending, { revision: { ...revision, checksum: 'b2'.repeat(32) } }],
    ['rollback', deployed, { ...deployed, revision: { ...revision, checksum: 'b2'.repeat(32) } }],
    ['rollback', deployed, { ...deployed, active_automation: { ...deployed.active_automation, version: 2 } as never }],
    ['rollback', deployed, { ...deployed, active_automation: null }],
  ])('to %s is not sent when its target has changed meanwhile', async (kind, before, after) => {
    const { review, take, settled, showing, state, asked } = open()
    await showing(before)
    review.beginDecision(kind)
    // The typed word is right, so it can't be the reason why a rollback isn't sent.
    review.changeDecision({ confirmation: 'ROLLBACK' })
    // The changed record arrives through an ordinary read while the question is open. The binding
    // keeps the old values, and the comparison in runDecision stops the request.
    void review.loadDetail(before.id)
    take('customization').answer({ customization: scriptedCustomization(after) })
    await settled()
    await review.runDecision()
    expect(state().pending?.error).toContain('This target changed while the dialog was open.')
    expect(asked).toEqual([])
  })
})
