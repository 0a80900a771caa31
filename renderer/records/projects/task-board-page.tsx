/*
 * Shows one project's tasks in columns by status, lets a card change its status and loads further
 * pages on demand. The pages come from useTaskBoard, useStatusChange works on that same source,
 * and boardOf merges the pages into the one board that the header, columns and footer draw from.
 * Drawing runs on a deferred copy of the pages and the moving task's id, so the cards may lag
 * behind the data for a while. The focus goes back to a moved card only when that copy has caught
 * up. Loading, failure and a missing project are settled, in this order, before any board is
 * drawn.
 */
import { ArrowLeft, ListChecks, LockKeyhole } from 'lucide-react'
import { type RefObject, useDeferredValue, useLayoutEffect, useMemo, useRef } from 'react'
import {
  Button,
  ErrorState,
  isFocusLost,
  Notice,
  type Reading,
  ReadNotice,
  RetryButton,
  Spinner,
  StateView,
  useFocusKept,
  useNextPageRun,
  useReading,
} from '../../kit/index.ts'
import { navigate, pathSegment } from '../../shell/index.ts'
import { type StatusChange, useStatusChange, useTaskBoard } from './board-queries.ts'
import { BoardSummary } from './board-summary.tsx'
import type { ProjectTask, WorkspaceProject } from './project-workspace.ts'
import { boardOf, boardStatus, columns, shortDate, subjectOf, type TaskBoard } from './task-board.ts'
import styles from './task-board-page.module.css'
import { TaskCard } from './task-card.tsx'

type TaskSource = ReturnType<typeof useTaskBoard>

/** The tasks of one project by their status, which is all that can be changed here. */
export const ProjectTaskBoardPage = ({ id }: { id: string }) => {
  const source = useTaskBoard(id)
  // Given the same source as the board, so that a move and the reading that confirms it concern
  // the same pages.
  const change = useStatusChange(id, source)
  const reading = useReading(source)
  // Hundreds of cards are drawn bit by bit, while the page answers.
  const newest = source.data?.pages
  // Pages and moving task travel in one object, so a card never shows the one without the other.
  // The memo keeps its identity while neither changes; an object made at each render could not be
  // compared with the deferred one below.
  const now = useMemo(() => ({ pages: newest, changing: change.changing }), [newest, change.changing])
  const shown = useDeferredValue(now)
  const { pages, changing } = shown
  // Gets the live change but is told whether the drawn board has caught up with it, as the card
  // may still stand in its old column.
  const cards = useFocusOnMovedCard(change, shown === now)
  const board = useMemo(() => boardOf(pages ?? []), [pages])

  // The second half covers the moment when pages have arrived but the deferred copy has none yet.
  // Without it the page would claim that the project is unavailable.
  if (reading.loading || (newest && !pages)) {
    return (
      <p role="status" className={styles.loading}>
        <Spinner /> Loading task board…
      </p>
    )
  }
  if (reading.error) return <ErrorState message={reading.error.message} retry={reading.retry} />
  // The page that was read last knows the project best.
  const project = pages?.at(-1)?.selectedProject
  if (!project) {
    return (
      <StateView title="Project unavailable">This project is missing or is not available to your account.</StateView>
    )
  }
  // Only a total of exactly 0 hides the columns. A total of null, when nobody has counted, keeps
  // them even if no task is loaded.
  return (
    <div className={styles.page}>
      <Header project={project} board={board} />
      {board.taskAccess && board.total !== 0 ? (
        <Board
          project={project}
          board={board}
          changing={changing}
          change={change}
          cards={cards}
          source={source}
          reading={reading}
        />
      ) : (
        <NoTasks isReadable={board.taskAccess} />
      )}
    </div>
  )
}

const Header = ({ project, board }: { project: WorkspaceProject; board: TaskBoard }) => {
  // The id passes through pathSegment on its way into the route: P/1 leads to /projects/P%2F1, not
  // to a path one level deeper.
  const { id, name, company, endDate } = project
  // Without a total the number of tasks loaded so far stands in, and it grows with each page.
  const tasks = board.taskAccess ? `${board.total ?? board.tasks.length} readable tasks` : 'Task access unavailable'
  return (
    <header className={styles.header}>
      <div>
        <p className={styles.eyebrow}>Task Manager</p>
        <h2>{name}</h2>
        <p>{[company, tasks, `Due ${shortDate(endDate)}`].filter(Boolean).join(' · ')}</p>
      </div>
      <Button icon={ArrowLeft} onClick={() => navigate(`/projects/${pathSegment(id)}`)}>
        Back to project
      </Button>
    </header>
  )
}

const NoTasks = ({ isReadable }: { isReadable: boolean }) =>
  isReadable ? (
    <StateView icon={ListChecks} heading="h3" title="No readable tasks">
      No tasks are currently available to your account for this project.
    </StateView>
  ) : (
    <StateView icon={LockKeyhole} heading="h3" title="Task access unavailable">
      Your account can read this project but does not have permission to read its tasks.
    </StateView>
  )

const Board = ({
  project,
  board,
  changing,
  change: { problem, changeStatus },
  cards,
  source,
  reading,
}: {
  project: WorkspaceProject
  board: TaskBoard
  /** The task that is being moved. */
  changing: string | null
  change: StatusChange
  cards: RefObject<HTMLDivElement | null>
  source: TaskSource
  reading: Reading
}) => {
  const { tasks, assignmentAccess } = board
  // Tasks such as cancelled ones, which fit no column, are named in a warning above the columns;
  // otherwise they would be counted as loaded but be nowhere on the page.
  const unclassified = tasks.filter(({ status }) => boardStatus(status) === null)
  // One move locks the choices on all cards, while only the card being moved shows that it is
  // saving.
  const card = (task: ProjectTask) => (
    <TaskCard
      key={task.id}
      task={task}
      showMembers={assignmentAccess}
      locked={changing !== null}
      changing={changing === task.id}
      onChangeStatus={changeStatus}
    />
  )
  // The problem of a move takes the place of the notice about a failed reading, so the two never
  // stand together. Its retry button appears only when the reading failed too, and it repeats that
  // reading, not the move.
  return (
    <>
      {problem ? (
        <div className={styles.problem}>
          <Notice tone="danger" action={reading.problem && <RetryButton {...reading.problem} />}>
            {problem}
          </Notice>
        </div>
      ) : (
        <ReadNotice problem={reading.problem} />
      )}
      <BoardSummary project={project} board={board} />
      {unclassified.length > 0 && (
        <Notice tone="warning">
          <strong>Status unavailable</strong> {unclassified.map(subjectOf).join(', ')}
        </Notice>
      )}
      <div ref={cards} className={styles.columns}>
        {columns.map(({ status, label, tone }) => {
          // Compared through boardStatus, not by the raw status, which is what brings overdue
          // tasks into the Working column.
          const own = tasks.filter(task => boardStatus(task.status) === status)
          return (
            <section key={status} aria-label={label} data-tone={tone} className={styles.column}>
              <header>
                <h3>{label}</h3>
                <span>{own.length}</span>
              </header>
              {own.length > 0 ? <ul>{own.map(card)}</ul> : <p>No readable tasks</p>}
            </section>
          )
        })}
      </div>
      <Footer board={board} source={source} problem={reading.nextProblem} />
    </>
  )
}

/**
 * Whoever moves a task by the keyboard goes on from its card, wherever that is once the board is `drawn` again: also when
 * it has to be read once more for that.
 */
const useFocusOnMovedCard = ({ changing, isOpen }: StatusChange, drawn: boolean) => {
  const cards = useRef<HTMLDivElement>(null)
  // A ref, because the id has to outlive the move: `changing` is null again by the time the focus
  // is due. Noting it draws nothing anew.
  const moved = useRef<string>(null)
  // Runs once the new cards are in the document and before they are painted, so the search below
  // finds the card in its new place.
  useLayoutEffect(() => {
    if (changing !== null) moved.current = changing
    const id = moved.current
    // Waits while a move runs or the drawn board is behind, and does nothing when no task was
    // moved.
    if (changing !== null || id === null || !drawn) return
    // As long as `isOpen` holds, the id is kept, so a later drawing of the board can bring the
    // focus back once more.
    if (!isOpen) moved.current = null
    // A choice that stays in its place is switched on again only after the card was drawn.
    queueMicrotask(() => {
      // Whoever has gone on to another control in the meantime keeps the focus there.
      if (!isFocusLost()) return
      const all = [...(cards.current?.querySelectorAll<HTMLElement>('[data-task]') ?? [])]
      // Ids are compared as values instead of being put into the selector, where a quote or
      // bracket in one would break it. A card that offers no choice has no combobox, and then
      // nothing is focused.
      const control = all.find(card => card.dataset.task === id)?.querySelector<HTMLElement>('[role="combobox"]')
      control?.focus({ preventScroll: true })
      // The page stays where it is for those who use the mouse.
      if (control?.matches(':focus-visible')) control.scrollIntoView({ block: 'nearest' })
    })
  }, [changing, isOpen, drawn])
  return cards
}

const Footer = ({
  board: { tasks, total },
  source,
  problem,
}: {
  board: TaskBoard
  source: TaskSource
  problem: Reading['nextProblem']
}) => {
  // `running` disables the button and changes its text, so a second click can't ask for another
  // page.
  const { running, loadMore } = useNextPageRun(source)
  useFocusKept(running)
  return (
    <footer className={styles.footer}>
      <span>{total === null ? `${tasks.length} tasks loaded` : `Showing ${tasks.length} of ${total} tasks`}</span>
      {problem ? (
        <>
          <span role="alert" className={styles.failed}>
            {problem.message || 'More tasks could not be loaded.'}
          </span>
          <Button loading={problem.busy} onClick={problem.retry}>
            Retry loading tasks
          </Button>
        </>
      ) : (
        source.hasNextPage && (
          <Button disabled={running} aria-busy={running || undefined} onClick={loadMore}>
            {running && <Spinner />}
            {running ? 'Loading…' : 'Load more tasks'}
          </Button>
        )
      )}
    </footer>
  )
}
