// One page of a project's tasks as the server tells it. A page that is wrong anywhere is refused as a whole.

import { isRecord } from '../../../shared/plain-checks.ts'

/**
 * An answer must name this number as its own page size and may hold at most as many tasks: 50
 * pass, 51 have the page refused.
 */
export const taskPageSize = 50

export interface WorkspaceProject {
  id: string
  name: string
  status?: string
  priority?: string
  startDate?: string
  endDate?: string
  company?: string
  percentComplete?: number | null
  taskCount: number
  completedCount: number
  overdueCount: number
}

export interface TaskMember {
  id: string
  name: string
  /** The address of a picture. */
  avatar?: string
}

export interface ProjectTask {
  id: string
  subject: string
  assignees: TaskMember[]
  status?: string
  priority?: string
  startDate?: string
  endDate?: string
  description?: string
  /** The version; a change of the status sends it back as it is. */
  modified?: string
  progress?: number | null
  canUpdateStatus?: boolean
}

export interface ProjectWorkspacePage {
  selectedProject: WorkspaceProject
  tasks: ProjectTask[]
  /** The account may read the tasks, and see who does them. */
  taskAccess: boolean
  assignmentAccess: boolean
  taskPage: number
  taskPageSize: number
  /** Null when the server doesn't count. */
  taskTotal: number | null
  hasMore: boolean
}

/**
 * Blanks alone still pass; only the empty text and what is no text are refused.
 */
const isId = (value: unknown) => typeof value === 'string' && value !== ''
/**
 * Null doesn't count as missing here: a task whose description is null is refused, and its page
 * with it.
 */
const isOptionalText = (value: unknown) => value === undefined || typeof value === 'string'
/**
 * Number.isFinite converts nothing, so '50' is refused like NaN and Infinity. Unlike the optional
 * texts, null passes. No range is checked: 150 gets through.
 */
const isOptionalNumber = (value: unknown) => value === undefined || value === null || Number.isFinite(value)
/**
 * The cast only quiets the compiler: Number.isInteger has turned away whatever is no number before
 * the comparison runs. 0 passes, -1 and 1.5 don't.
 */
const isCount = (value: unknown) => Number.isInteger(value) && (value as number) >= 0

export const isMember = (value: unknown): value is TaskMember =>
  isRecord(value) && isId(value.id) && typeof value.name === 'string' && isOptionalText(value.avatar)

/**
 * One bad assignee is enough to refuse the task, as every member goes through isMember.
 */
export const isTask = (value: unknown): value is ProjectTask =>
  isRecord(value) &&
  isId(value.id) &&
  typeof value.subject === 'string' &&
  Array.isArray(value.assignees) &&
  value.assignees.every(isMember) &&
  [value.status, value.priority, value.startDate, value.endDate, value.description, value.modified].every(
    isOptionalText,
  ) &&
  isOptionalNumber(value.progress) &&
  (value.canUpdateStatus === undefined || typeof value.canUpdateStatus === 'boolean')

export const isProject = (value: unknown): value is WorkspaceProject =>
  isRecord(value) &&
  isId(value.id) &&
  typeof value.name === 'string' &&
  [value.status, value.priority, value.startDate, value.endDate, value.company].every(isOptionalText) &&
  isOptionalNumber(value.percentComplete) &&
  [value.taskCount, value.completedCount, value.overdueCount].every(isCount)

/**
 * Project and page are compared with what was asked for, so a well-formed answer to another
 * question is refused too. Ids must match to the letter: 'p/1' doesn't answer for 'P/1'. The total
 * has to be there, as a count or as null; undefined fails.
 */
const isAnswerTo = (answer: unknown, project: string, page: number): answer is ProjectWorkspacePage =>
  isRecord(answer) &&
  isProject(answer.selectedProject) &&
  answer.selectedProject.id === project &&
  Array.isArray(answer.tasks) &&
  answer.tasks.length <= taskPageSize &&
  answer.tasks.every(isTask) &&
  [answer.taskAccess, answer.assignmentAccess, answer.hasMore].every(flag => typeof flag === 'boolean') &&
  answer.taskPage === page &&
  answer.taskPageSize === taskPageSize &&
  (answer.taskTotal === null || isCount(answer.taskTotal))

/**
 * Hands back the very object it was given, with any further fields still on it. It throws instead
 * of leaving out bad tasks, so a caller never gets part of a page.
 */
export const projectTaskBoardResponse = (answer: unknown, project: string, page: number): ProjectWorkspacePage => {
  if (!isAnswerTo(answer, project, page)) throw new Error('The Project task board response is invalid.')
  return answer
}
