// How the pages of a project's tasks make up its board, and how the board writes what it knows of a task.

import { format } from 'date-fns'
import { dateTimeMs, exactText } from '../../../shared/plain-checks.ts'
import { planDayLabel, type Tone } from '../../kit/index.ts'
import type { ProjectTask, ProjectWorkspacePage, TaskMember } from './project-workspace.ts'

export const columns = [
  { status: 'Open', label: 'To Do', tone: 'slate' },
  { status: 'Working', label: 'In Progress', tone: 'blue' },
  { status: 'Pending Review', label: 'Needs Review', tone: 'orange' },
  { status: 'Completed', label: 'Done', tone: 'green' },
] as const

type BoardStatus = (typeof columns)[number]['status']

/** The only ones that the board ever sends. */
export const mutableBoardStatuses: ReadonlySet<string> = new Set(columns.map(({ status }) => status))

export const isMutableStatus = (status: string): status is BoardStatus => mutableBoardStatuses.has(status)

/** The column of a task; null when it stands in none. */
export const boardStatus = (status: string | undefined): BoardStatus | null =>
  status === 'Overdue' ? 'Working' : (columns.find(column => column.status === status)?.status ?? null)

export const taskStatusLabel = (status: string | undefined): string =>
  status === 'Overdue' ? status : (columns.find(column => column.status === status)?.label ?? 'Status unavailable')

/** Whether the server can tell by it which version of the task was changed. */
export const usableVersion = (modified: string | undefined): modified is string => exactText(modified, 140) !== ''

export const mayMove = (task: ProjectTask): task is ProjectTask & { modified: string } =>
  task.canUpdateStatus === true && usableVersion(task.modified)

export const subjectOf = ({ id, subject }: ProjectTask): string => subject || id

export const shortDate = (value: string | undefined): string => planDayLabel(value?.slice(0, 10), 'No due date')

export const modifiedLabel = (modified = ''): string => {
  const time = dateTimeMs(modified)
  return Number.isNaN(time) ? 'Update time unavailable' : `Updated ${format(time, 'dd/MM/yyyy')}`
}

const priorities: Readonly<Record<string, Tone>> = {
  Low: 'neutral',
  Medium: 'warning',
  High: 'danger',
  Urgent: 'danger',
}

/** Without a tone when it is none of those that are known. */
export const priority = (value = ''): { label: string; tone?: Tone } => {
  const label = value.trim()
  return Object.hasOwn(priorities, label) ? { label, tone: priorities[label] } : { label: 'Priority unavailable' }
}

/** Each once, where it came first and as it came last. */
const mergedById = <T extends { id: string }>(list: readonly T[]): T[] => [
  ...new Map(list.map(one => [one.id, one])).values(),
]

export interface TaskBoard {
  tasks: ProjectTask[]
  members: TaskMember[]
  /** All that match; null when nobody has counted. */
  total: number | null
  taskAccess: boolean
  assignmentAccess: boolean
}

export const boardOf = (pages: readonly ProjectWorkspacePage[]): TaskBoard => {
  const tasks = mergedById(pages.flatMap(page => page.tasks))
  const taskAccess = pages.length > 0 && pages.every(page => page.taskAccess)
  return {
    tasks,
    members: mergedById(tasks.flatMap(task => task.assignees)),
    total: pages.at(-1)?.taskTotal ?? pages[0]?.taskTotal ?? null,
    taskAccess,
    assignmentAccess: taskAccess && pages.every(page => page.assignmentAccess),
  }
}
