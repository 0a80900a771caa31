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

export const useTaskBoard = (project: string) =>
  useInfiniteQuery({
    queryKey: ['project-workspace', project],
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

/**
 * Moves one task at a time to another column. The board shows what the server says: nothing moves before its tasks have
 * been read again.
 */
export const useStatusChange = (
  project: string,
  reread: (how: {
    cancelRefetch: boolean
  }) => Promise<{ isError: boolean; data?: { pages: ProjectWorkspacePage[] } | undefined }>,
) => {
  const client = useQueryClient()
  const { running, run } = useOneRun('')
  const [changingTask, setChangingTask] = useState('')
  const [problem, setProblem] = useState('')

  const changeStatus = useCallback(
    (task: ProjectTask, status: string): void => {
      if (!isMutableStatus(status) || status === task.status || !mayMove(task)) return
      void run(async () => {
        setChangingTask(task.id)
        setProblem('')
        let failure = ''
        try {
          await writeBusiness('set_project_task_status', { project, name: task.id, status, modified: task.modified })
        } catch (reason) {
          // Without an answer there are only words about reading.
          const told = failureKind(reason) === 'unavailable' ? null : reason
          failure = messageOf(told, 'The task status could not be updated.')
        }
        const refreshed = refreshAfter(client, 'projects')
        const { isError, data } = await reread({ cancelRefetch: false })
        if (failure && !isError) {
          const now = boardOf(data?.pages ?? []).tasks.find(({ id }) => id === task.id)
          setProblem(problemAfter(failure, task, status, now))
        }
        if (isError) {
          setProblem(
            'The task status result could not be confirmed because the board did not refresh. Refresh the board before trying again.',
          )
        }
        await refreshed
      })
    },
    [client, project, reread, run],
  )
  return { changing: running ? changingTask : null, problem, changeStatus }
}
export type StatusChange = ReturnType<typeof useStatusChange>
