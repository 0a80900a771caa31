/*
 * Draws the task board page over a scripted bridge and checks what a user would see, from merged
 * pages to moves that fail. Each case sets `pages`, which answers the readings, and may set
 * `change`, which answers a move; beforeEach routes the requests to them and gathers the bodies of
 * moves in `sent`. Both are looked up anew at every request, so a case can swap them halfway to
 * let the server's state change. The two table-driven groups on versions and refused answers cover
 * the rules that keep a task or a page from being used.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { pathname, useAppStore } from '../../shell/index.ts'
import { erpnextSession } from '../../shell/sessions.fixture.ts'
import type { ProjectTask, ProjectWorkspacePage } from './project-workspace.ts'
import { ProjectTaskBoardPage } from './task-board-page.tsx'

/**
 * Movable as it stands, having both the right and a version; cases take one of them away to lose
 * the choice.
 */
const task = (id: string, changes: Partial<ProjectTask> = {}): ProjectTask => ({
  id,
  subject: `Task ${id}`,
  status: 'Open',
  assignees: [],
  modified: '2026-01-05 10:00:00.123456',
  canUpdateStatus: true,
  ...changes,
})
/**
 * The total isn't worked out from the tasks, so a case that changes the one has to state the other
 * where it matters.
 */
const page = (changes: Partial<ProjectWorkspacePage> = {}): ProjectWorkspacePage => ({
  selectedProject: { id: 'P/1', name: 'Refit', taskCount: 4, completedCount: 1, overdueCount: 0 },
  tasks: [task('1')],
  taskAccess: true,
  assignmentAccess: true,
  taskPage: 1,
  taskPageSize: 50,
  taskTotal: 1,
  hasMore: false,
  ...changes,
})

/**
 * Called at each reading with the page number that was asked for; it may return, throw or give a
 * promise.
 */
let pages: (number: number) => unknown
let change: () => Promise<unknown>
let sent: unknown[]
// Store, session and `sent` start afresh for each case. `pages` doesn't, so every case has to set
// its own before it draws.
beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  useAppStore.getState().setSession(erpnextSession())
  sent = []
  change = async () => ({})
  scriptBridge().bridge.api.mockImplementation(async request => {
    // Whatever isn't a GET counts as a move: its body is noted before `change` decides how it
    // ends, so failed moves are in `sent` too.
    if (request.method === 'GET') return pages(Number(request.params?.page))
    sent.push(request.body)
    return change()
  })
})
afterEach(cleanup)

const show = () => {
  // With retries a failed reading would be repeated before its error shows, and the cases that
  // wait for the error would run out of time.
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  render(
    <QueryClientProvider client={client}>
      <ProjectTaskBoardPage id="P/1" />
    </QueryClientProvider>,
  )
  return client
}
const column = (name: string) => screen.getByRole('region', { name })
const status = (id: string) => screen.findByRole<HTMLButtonElement>('combobox', { name: `Task ${id} status` })
const choose = async (id: string, option: string) => {
  const user = userEvent.setup()
  await user.click(await status(id))
  await user.click(await screen.findByRole('option', { name: option }))
}

it('merges its pages, places every task and sums up what is loaded', async () => {
  // The names lead to 'NEA?+2' below: NE, A and a question mark for the blank name, then the two
  // people left over.
  const people = ['North East Team', 'ada', ' ', 'Bo', 'Cy'].map((name, place) => ({ id: `${place}`, name }))
  // Task 3 stands on both pages. Merged by id, the five entries make four tasks, and the later one
  // wins: it leaves To Do for Done.
  const answers = [
    page({
      tasks: [
        task('1', { status: 'Overdue', priority: ' High ', assignees: people, endDate: '2026-01-05 00:00:00' }),
        task('2', { status: 'Cancelled', modified: '' }),
        task('3', { subject: '', endDate: '2026-02-30', priority: 'high', progress: 12.5 }),
      ],
      taskTotal: null,
      hasMore: true,
    }),
    page({ tasks: [task('3', { status: 'Completed', progress: 150 }), task('4')], taskPage: 2, taskTotal: null }),
  ]
  // The second page fails with an empty message, which makes the footer fall back on its own
  // words.
  let fails = true
  pages = number => {
    if (number === 2 && fails) throw new Error('')
    return answers[number - 1]
  }
  show()
  expect((await screen.findByText('3 tasks loaded')).tagName).toBe('SPAN')
  // Overdue has no column of its own and is shown under In Progress. ' High ' is trimmed before it
  // is looked up.
  const overdue = column('In Progress').textContent
  expect(overdue).toContain('High OverdueTask 1No description available.Task progress Unavailable')
  expect(overdue).toContain('Due date 5 Jan 2026NEA?+2')
  // 'high' in small letters is no known priority, the empty subject gives way to the id 3, and
  // 12.5 is rounded to 13%.
  expect(column('To Do').textContent).toContain('Priority unavailable3No description available.Task progress 13%')
  // 30 February is no day, so it is written like a missing date.
  expect(column('To Do').textContent).toContain('No due date')
  // A cancelled task fits no column and is named in the warning instead.
  expect(screen.getByRole('status').textContent).toBe('Status unavailable Task 2')
  const summary = document.querySelector('dl')?.textContent
  // 1/4 comes from the project's own counts; only three tasks are loaded at this point.
  expect(summary).toContain('1/4Task progress Unavailable')
  expect(summary).toContain('Loaded in progress1 0 awaiting reviewLoaded team members5 ')
  expect(summary).toContain('Task 1 Updated 05/01/2026Task 2 Update time unavailable3 Updated')

  fireEvent.click(screen.getByRole('button', { name: 'Load more tasks' }))
  await screen.findByText('More tasks could not be loaded.')
  fails = false
  fireEvent.click(screen.getByRole('button', { name: 'Retry loading tasks' }))
  await screen.findByText('4 tasks loaded')
  // A progress of 150 is shown as 100%.
  expect(column('Done').textContent).toContain(
    'Done1Priority unavailableTask 3No description available.Task progress 100%',
  )
})

it('loads more tasks once the board, which is being read anew, has been', async () => {
  let answer: () => void = () => {}
  const read: number[] = []
  pages = number => {
    read.push(number)
    const known = page({ tasks: [task(`${number}`)], taskPage: number, hasMore: number === 1, taskTotal: 2 })
    // Only the second reading, the board being read anew, is held back until `answer` is called.
    // The first has to draw the board, and the third is the page that was asked for.
    if (read.length !== 2) return known
    return new Promise(resolve => {
      answer = () => resolve(known)
    })
  }
  const client = show()
  await screen.findByText('Showing 1 of 2 tasks')
  // Not awaited, since it can't end before `answer` is called further down.
  void client.refetchQueries()
  await waitFor(() => expect(read).toEqual([1, 1]))
  const more = await screen.findByRole<HTMLButtonElement>('button', { name: 'Load more tasks' })
  fireEvent.click(more)
  await waitFor(() => expect([more.textContent, more.disabled]).toEqual(['Loading…', true]))
  // The click is remembered but sends nothing yet: page 2 is asked for only after the running
  // reading has ended.
  expect(read).toEqual([1, 1])
  await act(async () => answer())
  await screen.findByText('Showing 2 of 2 tasks')
  expect(read).toEqual([1, 1, 2])
})

it('moves a task only once the server has, and one at a time', async () => {
  let stored = 'Overdue'
  // Reads `stored` at each call, so the board read after the move finds the new status.
  pages = () => page({ tasks: [task('1', { status: stored }), task('2')], taskTotal: 2 })
  let answer: () => void = () => {}
  change = () =>
    new Promise<void>(resolve => {
      answer = resolve
    })
  show()
  fireEvent.click(await status('1'))
  // The choice shows Overdue as the present status, but it can't be picked.
  expect((await screen.findByRole('option', { name: 'Overdue' })).getAttribute('aria-disabled')).toBe('true')
  await userEvent.click(screen.getByRole('option', { name: 'Done' }))
  // While the move is under way the other card is locked, and the moved one keeps its old status.
  expect([(await status('2')).disabled, (await status('1')).textContent]).toEqual([true, 'Overdue'])
  expect(within(column('In Progress')).getByRole('status').textContent).toContain('Saving…')
  // The server's state changes before its answer arrives, so the reading that follows finds the
  // task in its new column.
  stored = 'Completed'
  await act(async () => answer())
  await waitFor(() => expect(column('Done').textContent).toContain('Task 1'))
  await waitFor(async () => expect((await status('2')).disabled).toBe(false))
  // The card now stands in another column, and the focus has followed it there.
  expect(document.activeElement).toBe(await status('1'))
  // Done is sent as Completed, the status behind the label, and the version goes back unchanged to
  // its last digit.
  expect(sent).toEqual([{ project: 'P/1', name: '1', status: 'Completed', modified: '2026-01-05 10:00:00.123456' }])
})

it('says why a task was not moved, or that nobody knows', async () => {
  pages = () => page()
  change = () => Promise.reject(new Error('Somebody was faster.'))
  show()
  await choose('1', 'Done')
  await screen.findByText('Somebody was faster.')
  await waitFor(async () => expect((await status('1')).disabled).toBe(false))
  // From here the reading fails as well as the move, so nothing can tell whether the task was
  // moved.
  pages = () => Promise.reject(new Error('The line is cut.'))
  await choose('1', 'Done')
  await screen.findByText(/^The task status result could not be confirmed/)
  // The newer problem takes the place of the older one.
  expect(screen.queryByText('Somebody was faster.')).toBeNull()
  await waitFor(async () => expect((await status('1')).disabled).toBe(false))
  expect(document.activeElement).toBe(await status('1'))
  pages = () => page({ tasks: [task('1', { status: 'Completed' })] })
  const again = screen.getByRole('button', { name: 'Try again' })
  // fireEvent.click moves no focus, so it is set by hand. The button goes away once the reading
  // succeeds, and the focus must then land on the card.
  again.focus()
  fireEvent.click(again)
  await waitFor(() => expect(column('Done').textContent).toContain('Task 1'))
  expect(document.activeElement).toBe(await status('1'))
  expect(screen.queryByRole('alert')).toBeNull()
})

// After a failed move the board is read again and compared. The wanted status counts as success
// although the request failed; another status with a new version means somebody else's change; an
// unchanged task leaves the error's own message.
it.each<[string, Partial<ProjectTask>, string | null]>([
  ['its answer got lost', { status: 'Completed', modified: 'later' }, null],
  ['somebody else was faster', { status: 'Working', modified: 'later' }, 'Somebody else has changed this task.'],
  ['it never arrived', {}, 'The line is cut.'],
])('tells what became of a move when %s', async (_, stored, problem) => {
  pages = () => page()
  change = () => {
    // Swapped only once the move is sent, so the board is first drawn with the task as it was.
    pages = () => page({ tasks: [task('1', stored)] })
    return Promise.reject(new Error('The line is cut.'))
  }
  show()
  await choose('1', 'Done')
  await waitFor(async () => expect((await status('1')).disabled).toBe(false))
  // Looked at only after the card is unlocked; any sooner, the case that expects no alert could
  // pass before the outcome is known.
  const alert = screen.queryByRole('alert')
  if (problem === null) expect(alert).toBeNull()
  else expect(alert?.textContent).toContain(problem)
})

// A version is usable up to 140 characters, so 141 is the first length that fails. Without a
// usable one the status is plain text.
it.each<[string, Partial<ProjectTask>]>([
  ['no right', { canUpdateStatus: undefined }],
  ['no version', { modified: undefined }],
  ['a version too long', { modified: 'x'.repeat(141) }],
  ['blanks around the version', { modified: ' 1' }],
  ['a tab in the version', { modified: '1\t2' }],
])('offers no move with %s', async (_, changes) => {
  pages = () => page({ tasks: [task('1', changes)] })
  show()
  await screen.findByRole('heading', { name: 'Task 1' })
  expect(screen.queryByRole('combobox')).toBeNull()
})

it.each<[string, object]>([
  ['another project', { selectedProject: { ...page().selectedProject, id: 'p/1' } }],
  ['another page', { taskPage: 2 }],
  ['another page size', { taskPageSize: 20 }],
  ['too many tasks', { tasks: Array.from({ length: 51 }, (_, place) => task(`${place}`)) }],
  ['a description of null', { tasks: [{ ...task('1'), description: null }] }],
  ['no total', { taskTotal: undefined }],
])('refuses an answer with %s', async (_, changes) => {
  // The changes are typed as a bare object, which lets a case break the page's type on purpose.
  pages = () => ({ ...page(), ...changes })
  show()
  await screen.findByText('The Project task board response is invalid.')
})

it.each<[string, Partial<ProjectWorkspacePage>, string]>([
  ['nothing to read', { tasks: [], taskTotal: 0 }, 'No readable tasks'],
  ['no right to read', { taskAccess: false }, 'Task access unavailable'],
])('has no columns with %s', async (_, changes, title) => {
  pages = () => page(changes)
  show()
  await screen.findByRole('heading', { name: title })
  expect(screen.queryByRole('region')).toBeNull()
  fireEvent.click(screen.getByRole('button', { name: 'Back to project' }))
  // The slash in the id P/1 is encoded, so it stays one segment of the path.
  expect(pathname()).toBe('/projects/P%2F1')
})
