/*
 * Checks the words of the tasks panel, the panel itself and the hook that decides when it is open.
 * The label functions are run through tables. The panel is drawn over a scripted conversation with
 * a stand-alone `tasks` object, so what it shows depends on the jobs alone. The hook is run
 * without the panel, and there the window's width and sessionStorage decide the outcome.
 */
import { act, cleanup, render, renderHook, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import type { VynAiJob } from '../../../shared/assistant/index.ts'
import { ConversationContext } from '../engine/index.ts'
import { job, openPage } from '../engine/scripted-assistant.ts'
import { checksLabel, countdownLabel } from './task-labels.ts'
import { VynAiTasksPanel } from './tasks-panel.tsx'
import { type Tasks, useTasks } from './tasks-place.ts'

// A closed panel leaves its mark in sessionStorage. Left there, it would keep the panel of a
// following test from opening by itself.
afterEach(() => {
  cleanup()
  sessionStorage.clear()
})

// A started second counts as a whole one: 59_001 ms becomes 60 s and so 1m 00s, where 59_000 stays
// at 59s. Overdue times are held at 0s, and from an hour on the seconds are dropped.
it.each([
  [-5, '0s'],
  [59_000, '59s'],
  [59_001, '1m 00s'],
  [3_599_000, '59m 59s'],
  [3_600_000, '1h 00m'],
  [7_620_000, '2h 07m'],
])('%i milliseconds are %s', (milliseconds, label) => expect(countdownLabel(milliseconds)).toBe(label))

/**
 * Built from local parts, so the expected 14:00 holds in whatever time zone the tests run. Months
 * count from 0, which makes 2 March.
 */
const now = new Date(2026, 2, 12, 14, 5).getTime()
/**
 * Seconds from `now`, negative for the past: at(-300) is five minutes earlier, 14:00.
 */
const at = (seconds: number) => new Date(now + seconds * 1_000).toISOString()
// The patterns accept a 24-hour and a 12-hour clock, as the locale may give either. A check from
// the day before must show its day, the 11th, and one that is due at this very moment reads as
// checking now.
it.each<[Partial<VynAiJob>, RegExp]>([
  [{}, /^Not checked yet · checking now$/],
  [
    { status: 'waiting', checks: 1, last_checked_at: at(-300), next_check_at: at(90) },
    /^Checked 1 time · last (14:00|0?2:00 PM) · next in 1m 30s$/,
  ],
  [
    { status: 'waiting', checks: 2, last_checked_at: at(-86_400), next_check_at: at(0) },
    /^Checked 2 times · last .*11.* · checking now$/,
  ],
  [{ status: 'waiting', kind: 'batch_documents' }, /^Starting on the documents$/],
  [{ status: 'running', kind: 'batch_documents', checks: 3 }, /^Processed 3 documents · checking now$/],
])('tells of %j', (given, label) => expect(checksLabel(job(1, given), now)).toMatch(label))

/**
 * Draws the panel for the given jobs. Without a `chatId` no chat is opened. The jobs go to the
 * scripted assistant first, so that they are there when the conversation asks, and are then
 * applied to the conversation before the panel is drawn.
 */
const open = async (jobs: VynAiJob[], chatId?: number) => {
  const page = await openPage()
  const { conversation, assistant } = page
  assistant.addChat(1)
  assistant.jobs = jobs
  await conversation.refreshChats()
  if (chatId) await conversation.openChat(chatId)
  conversation.applyJobs(jobs)
  // Holds just these two members, and the cast hides that from the compiler: a panel that came to
  // use another one would find it undefined here.
  const tasks = { open: true, close: () => undefined } as unknown as Tasks
  render(
    <ConversationContext value={conversation}>
      <VynAiTasksPanel tasks={tasks} />
    </ConversationContext>,
  )
  return { ...page, user: userEvent.setup() }
}

it('sorts the tasks of this chat and of others', async () => {
  const date = (minute: number) => `2026-03-02T08:0${minute}:00Z`
  // The jobs are given out of order on purpose. Results of 161 and 160 characters lie on both
  // sides of the length at which a result is cut.
  const { user } = await open(
    [
      job(1, { title: 'Second', created_at: date(2) }),
      job(2, { title: 'First', created_at: date(1), status: 'waiting' }),
      job(3, { title: 'Older', status: 'finished', finished_at: date(3), result: `${'a'.repeat(159)} b` }),
      job(4, { title: 'Newer', status: 'failed', updated_at: date(4), result: 'a'.repeat(160) }),
      job(5, { title: 'Away', chat_id: 8, status: 'cancelled', updated_at: date(9) }),
      job(6, { title: 'Away and busy', chat_id: 8 }),
    ],
    1,
  )
  // Jobs 1, 2 and 6: a waiting task counts as running, and so does one of another chat.
  expect(await screen.findByText('3 running')).toBeDefined()
  // Tasks under way stand by their creation, oldest first.
  expect(screen.getAllByRole('article').map(one => one.querySelector('h4')?.textContent)).toEqual(['First', 'Second'])
  const elsewhere = within(screen.getByRole('region', { name: 'Tasks in other chats' })).getAllByRole('button')
  expect(elsewhere.map(({ textContent }) => textContent)).toEqual(['Away and busyChat 8', 'AwayChat 8 · Cancelled'])

  await user.click(screen.getByRole('button', { name: /^Finished/ }))
  // Finished tasks stand the other way round, newest first: minute 4 before minute 3. Job 4 is
  // given no finishing time, only its last update.
  const [newer, older] = screen.getAllByRole('listitem') as [HTMLElement, HTMLElement]
  expect([newer.textContent, within(newer).queryByRole('button')]).toEqual([expect.stringMatching(/^Newer.*a$/), null])
  expect(older.textContent).toMatch(/a…Show more$/)
  await user.click(within(older).getByRole('button', { name: 'Show more' }))
  expect(older.textContent).toMatch(/a bShow less$/)
})

it('cancels a task after a question, and keeps the question when that fails', async () => {
  const { user, assistant } = await open([job(7, { title: 'Watch' })], 1)
  await user.click(screen.getByRole('button', { name: 'Cancel Watch' }))
  const question = screen.getByRole('group', { name: 'Cancel Watch?' })
  // One scripted answer, so only the first Yes fails. The second finds the same question still
  // there and succeeds.
  assistant.instead.set('cancelJob', [() => new Error('')])
  await user.click(within(question).getByRole('button', { name: 'Yes' }))
  expect((await screen.findByRole('alert')).textContent).toBe('Vyn could not cancel this task.')
  await user.click(within(question).getByRole('button', { name: 'Yes' }))
  expect(await screen.findByText('Nothing running in this chat.')).toBeDefined()
})

it.each([
  [1100, true],
  [1099, false],
])('opens by itself at %i pixels: %s, until the user has closed it', (width, opens) => {
  // The two widths are the breakpoint itself and one pixel less.
  vi.stubGlobal('innerWidth', width)
  const { result, unmount } = renderHook(useTasks)
  act(() => result.current.tellStarted())
  expect(result.current.open).toBe(opens)
  act(() => result.current.show())
  // `show` has opened the panel at both widths by now. Escape closes it only in the narrow window,
  // so the expected value is again `opens`.
  act(() => void document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })))
  expect(result.current.open).toBe(opens)
  act(() => result.current.close())
  unmount()

  // A new mount has a new ref, so the dismissal can reach it through sessionStorage only.
  const later = renderHook(useTasks).result
  act(() => later.current.tellStarted())
  expect(later.current.open).toBe(false)
  act(() => later.current.show())
  // Showing the panel again takes the dismissal back by removing the key, not by storing another
  // value.
  expect(sessionStorage.length).toBe(0)
})

it('takes the focus where it lies over the conversation', async () => {
  vi.stubGlobal('innerWidth', 900)
  await open([])
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Close tasks panel' }))
})
