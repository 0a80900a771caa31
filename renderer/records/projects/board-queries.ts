// What the task board reads and writes. A change of projects or settings makes it stale.

import { useInfiniteQuery, useQueryClient } from '@tanstack/react-query'
import { useCallback, useState } from 'react'
import { failureKind, messageOf, useOneRun } from '../../kit/index.ts'
import { readBusiness, refreshAfter, writeBusiness } from '../../shell/index.ts'
import {
  type ProjectTask,
  type ProjectWorkspacePage,
  projectTaskBoardResponse,
  taskPageSize,
} from './project-workspace.ts'
import { boardOf, isMutableStatus, mayMove } from './task-board.ts'

const BOARD = 'project-workspace'

const UNCONFIRMED =
  'The task status result could not be confirmed because the board did not refresh. Refresh the board before trying again.'

export const useTaskBoard = (project: string) =>
  useInfiniteQuery({
    queryKey: [BOARD, project],
    queryFn: async ({ pageParam: page }) =>
      projectTaskBoardResponse(
        await readBusiness('project_workspace', { project, page, page_size: taskPageSize }),
        project,
        page,
      ),
    initialPageParam: 1,
    getNextPageParam: ({ hasMore, taskPage }) => (hasMore ? taskPage + 1 : undefined),
  })

/** What a failed move has come to, by the task as the board has it now. A move whose answer got lost is one. */
const problemAfter = (failure: string, task: ProjectTask, status: string, now: ProjectTask | undefined): string => {
  if (now?.status === status) return ''
  if (!now || now.modified === task.modified) return failure
  return 'Somebody else has changed this task. The board shows it as it is now; move it again if you still want to.'
}

interface Move {
  task: ProjectTask
  status: string
  /** Empty when the server has made it. */
  failure: string
}

const outcomeOf = ({ task, status, failure }: Move, pages: readonly ProjectWorkspacePage[]): string =>
  failure &&
  problemAfter(
    failure,
    task,
    status,
    boardOf(pages).tasks.find(({ id }) => id === task.id),
  )

/**
 * Moves one task at a time to another column. The board shows what the server says: nothing moves before its tasks have
 * been read again.
 */
export const useStatusChange = (
  project: string,
  { refetch, data, dataUpdatedAt }: Pick<ReturnType<typeof useTaskBoard>, 'refetch' | 'data' | 'dataUpdatedAt'>,
) => {
  const client = useQueryClient()
  const { running, run } = useOneRun('')
  const [changingTask, setChangingTask] = useState('')
  const [problem, setProblem] = useState('')
  /** A move that the board couldn't be read after, and what it showed then. */
  const [open, setOpen] = useState<Move & { readAt: number; pages: number }>()
  const pages = data?.pages ?? []
  if (open && dataUpdatedAt !== open.readAt) {
    // A further page of tasks doesn't tell what became of the move: only reading the known pages again does.
    const isRead = pages.length <= open.pages
    setOpen(isRead ? undefined : { ...open, readAt: dataUpdatedAt, pages: pages.length })
    if (isRead) setProblem(outcomeOf(open, pages))
  }

  const changeStatus = useCallback(
    (task: ProjectTask, status: string): void => {
      if (!isMutableStatus(status) || status === task.status || !mayMove(task)) return
      void run(async () => {
        setChangingTask(task.id)
        setProblem('')
        setOpen(undefined)
        let failure = ''
        try {
          await writeBusiness('set_project_task_status', { project, name: task.id, status, modified: task.modified })
        } catch (reason) {
          // The sentence for a missing answer speaks of loading data, not of a move.
          const told = failureKind(reason) === 'unavailable' ? null : reason
          failure = messageOf(told, 'The task status could not be updated.')
        }
        const refreshed = refreshAfter(client, 'projects')
        const read = await refetch({ cancelRefetch: false })
        const move = { task, status, failure }
        const known = read.data?.pages ?? []
        if (read.isError) setOpen({ ...move, readAt: read.dataUpdatedAt, pages: known.length })
        else setProblem(outcomeOf(move, known))
        await refreshed
      })
    },
    [client, project, refetch, run],
  )
  return {
    changing: running ? changingTask : null,
    /** Nobody knows yet what became of the last move. */
    isOpen: open !== undefined,
    problem: open ? UNCONFIRMED : problem,
    changeStatus,
  }
}
export type StatusChange = ReturnType<typeof useStatusChange>
