/*
 * Sets a task's status to one of four, provided the caller's `modified` still equals the task's;
 * staleness is checked before the status.
 */
import type { Book } from '../book.ts'
import type { Task } from '../records.ts'
import { invalid, Refusal } from './common.ts'

export const setTaskStatus = (book: Book, task: Task, status: string, modified: string): Task => {
  if (task.modified !== modified) throw new Refusal('stale', 'The task was changed by someone else.')
  if (!['Open', 'Working', 'Pending Review', 'Completed'].includes(status))
    throw invalid('status', 'This status is not known.')
  task.status = status
  book.touch(task)
  return task
}
