/*
 * Checks where the steps of a turn are placed among the messages, and what the activity block then
 * renders for them. Small builders supply complete entries, snapshots and messages, so a test
 * spells out just the values it is about. The placement test works on the returned map without
 * rendering; the others render the component and read the DOM.
 */
import { cleanup, render, screen, within } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import type { VynAiActivitySnapshot, VynAiMessage, VynAiObservedActivity } from '../../../shared/assistant/index.ts'
import { VynAiActivity } from './activity.tsx'
import { messageActivitySnapshots } from './message-activity.ts'

// Without the unmount, queries on the whole screen would also match what earlier tests rendered,
// and the count of status roles would be off.
afterEach(cleanup)

const entry = (id: string, more: Partial<VynAiObservedActivity> = {}): VynAiObservedActivity => ({
  id,
  kind: 'records',
  status: 'completed',
  label: `Step ${id}`,
  facts: [],
  occurred_at: '2026-03-12T14:05:48Z',
  ...more,
})
/**
 * Owner and claimed_at together identify a turn. As the time has a default, two snapshots for the
 * same owner count as one turn unless a test passes another time.
 */
const steps = (owner: number, entries = [entry('a')], claimed_at = '2026-03-12T14:05:00Z'): VynAiActivitySnapshot => ({
  schema_version: 1,
  owner_message_id: owner,
  claimed_at,
  entries,
  truncated: false,
})
const message = (id: number, role: VynAiMessage['role'], activity_snapshot?: VynAiActivitySnapshot): VynAiMessage => ({
  id,
  role,
  body: '',
  requires_owner_action: false,
  created_at: null,
  ...(activity_snapshot && { activity_snapshot }),
})

it('shows the steps of a turn with its reply, else with the question, and never beside the reply in progress', () => {
  const asked = message(5, 'owner', steps(5))
  const live = steps(5, [entry('b')])
  // Reduces the map to pairs of message id and entry ids, in the map's own order: replies were
  // added first, owner messages after them.
  const rows = (messages: VynAiMessage[], working: boolean, observed: VynAiActivitySnapshot | null = null) =>
    [...messageActivitySnapshots(messages, observed, working)].map(([id, { entries }]) => [id, entries.map(e => e.id)])
  expect(rows([asked], false, live)).toEqual([[5, ['a', 'b']]])
  expect(rows([message(1, 'owner', steps(1)), asked], true, live)).toEqual([[1, ['a']]])
  // The same instant as the default, written with milliseconds and an offset. The reply must still
  // count as the answer to message 5, so the owner's row disappears.
  const sameTurn = steps(5, [entry('c')], '2026-03-12T14:05:00.000+00:00')
  expect(rows([asked, message(6, 'vyn', sameTurn)], false)).toEqual([[6, ['c']]])
  // Same owner message but claimed five minutes earlier, hence another turn: the reply does not
  // hide the question's own steps, and both rows stay.
  const otherTurn = steps(5, [entry('c')], '2026-03-12T14:00:00Z')
  expect(rows([asked, message(6, 'vyn', otherTurn)], false)).toEqual([
    [6, ['c']],
    [5, ['a']],
  ])
  // The live steps belong to message 4 while 5 is the current question, so they are left out
  // instead of being merged.
  expect(rows([asked], false, steps(4, [entry('b')]))).toEqual([[5, ['a']]])
})

const failed = entry('x', { status: 'failed', label: 'Posting' })
// The expected lines run together because textContent joins the title, the outcome and the summary
// without spaces.
it.each([
  ['completed', [failed, entry('a')], false, 'ActivityPosting — step failed, recovered'],
  ['completed', [failed, { ...failed, id: 'y' }], false, 'Activity2 steps failed, recovered'],
  ['failed', [entry('a'), failed], false, 'ActivityIncompletePosting — could not complete'],
  ['expired', [failed, { ...failed, id: 'y' }], false, 'ActivityIncomplete2 steps could not complete'],
  ['cancelled', [entry('a')], false, 'ActivityStoppedStep a'],
  ['working', [failed, entry('a')], true, 'ActivityStep a'],
] as const)('sums up a %s turn', (turnStatus, entries, live, line) => {
  const { container } = render(
    <VynAiActivity snapshot={steps(1, [...entries])} turnStatus={turnStatus} live={live} openByDefault />,
  )
  expect(container.querySelector('summary')?.textContent).toBe(line)
  expect(container.querySelector('details')?.open).toBe(turnStatus === 'failed' || turnStatus === 'expired')
  expect(screen.queryAllByRole('status')).toHaveLength(live ? 1 : 0)
})

it('puts what failed first, with its facts', () => {
  render(
    <VynAiActivity
      snapshot={steps(1, [entry('a'), { ...failed, facts: ['3 customers'] }])}
      turnStatus="failed"
      openByDefault
    />,
  )
  const list = screen.getByRole('list', { name: 'Response activity' })
  // The failed entry comes second in the snapshot and must be listed first. The pattern checks the
  // shape of the time, not its value.
  expect(list.firstElementChild?.textContent).toMatch(/^Posting3 customersNeeds attention\d\d:\d\d:\d\d/)
  expect(within(list).getByRole('list', { name: 'Facts: Posting' })).toBeDefined()
})

it('lists the last 40 steps of a plain text', () => {
  // Mixed line endings, blank lines and leading spaces: 50 real steps remain after the clean-up,
  // and the last 40 are steps 10 to 49.
  const text = Array.from({ length: 50 }, (_, step) => ` step ${step}\r\n\n`).join('')
  const { container } = render(<VynAiActivity text={text} />)
  const items = [...container.querySelectorAll('li')].map(item => item.textContent)
  expect([items.length, items[0], items.at(-1)]).toEqual([40, 'step 10', 'step 49'])
})
