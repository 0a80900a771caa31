/*
 * Serves a project's workspace, a page of its tasks beside its summary, and changes the status of
 * one task. Both requests check the projects permission before looking the project up by name, so
 * every task is reached through its project. The status change answers with the same task shape as
 * the listing.
 */
import type { Book } from '../../business/book.ts'
import type { Task } from '../../business/records.ts'
import { setTaskStatus } from '../../business/writes/index.ts'
import { siteNotFound } from '../../contract.ts'
import { type Call, method, need } from './common.ts'
import { projectSummary } from './record-lists.ts'
import { projectNamed } from './visible-records.ts'

/**
 * A status missing here counts as 0 in taskView, while 'Pending Review' gives 90.
 */
const PROGRESS: Record<string, number> = { Open: 0, Working: 40, 'Pending Review': 90, Completed: 100 }

const taskView = (book: Book, task: Task) => ({
  id: task.key,
  subject: task.subject,
  status: task.status,
  priority: task.priority,
  startDate: task.start,
  endDate: task.end,
  description: task.description,
  modified: task.modified,
  progress: PROGRESS[task.status] ?? 0,
  canUpdateStatus: true,
  assignees: book.staff
    .filter(one => task.assigneeIds.includes(one.id))
    .map(one => ({ id: one.email, name: one.name })),
})

const workspace = (call: Call) => {
  const { book, args, account } = call
  need(account, 'projects')
  const project = projectNamed(call, args.needed('project'))
  const page = args.number('page', 1)
  const pageSize = args.number('page_size', 1, 50)
  // Filtered before slicing, so the total covers the whole project: with 45 tasks and a page size
  // of 20, page 3 holds 5 and hasMore is false, since 60 < 45 fails.
  const tasks = book.tasks.filter(one => one.projectId === project.id)
  return {
    selectedProject: projectSummary(book, project),
    tasks: tasks.slice((page - 1) * pageSize, page * pageSize).map(one => taskView(book, one)),
    taskAccess: true,
    assignmentAccess: true,
    taskPage: page,
    taskPageSize: pageSize,
    taskTotal: tasks.length,
    hasMore: page * pageSize < tasks.length,
  }
}

export const projectMethods = (book: Book) => ({
  project_workspace: method(book, 'GET', workspace),
  set_project_task_status: method(book, 'POST', call => {
    const { args, account } = call
    need(account, 'projects')
    const project = projectNamed(call, args.needed('project'))
    // The key must match within the named project, so a task of another project is answered as not
    // found.
    const task = book.tasks.find(one => one.projectId === project.id && one.key === args.needed('name'))
    if (!task) throw siteNotFound(`Task ${args.text('name')} not found`)
    return taskView(book, setTaskStatus(book, task, args.needed('status'), args.needed('modified')))
  }),
})
