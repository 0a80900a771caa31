/*
 * Sums up a project above its tasks. The finished and total counts and the percentage come from
 * the project itself, while the other figures are taken from the tasks loaded so far and can
 * change as more arrive.
 */
import styles from './board-summary.module.css'
import { MemberStack } from './member-stack.tsx'
import { Progress } from './progress.tsx'
import type { WorkspaceProject } from './project-workspace.ts'
import { boardStatus, modifiedLabel, subjectOf, type TaskBoard } from './task-board.ts'

/** The project as a whole, and what is known of its tasks so far. */
export const BoardSummary = ({ project, board }: { project: WorkspaceProject; board: TaskBoard }) => {
  const { tasks, members, assignmentAccess } = board
  // Compares the column that `boardStatus` gives, not the raw status, so the figures agree with
  // that mapping.
  const count = (column: string) => tasks.filter(({ status }) => boardStatus(status) === column).length
  // Without access to assignments the team block is left out, rather than showing nobody. The
  // activity takes the first three tasks in the board's order; nothing is sorted here.
  return (
    <dl className={styles.summary}>
      <div>
        <dt>Task progress</dt>
        <dd>
          <strong>
            {project.completedCount}/{project.taskCount}
          </strong>
        </dd>
        <dd className={styles.bar}>
          <Progress bare value={project.percentComplete} />
        </dd>
      </div>
      <div>
        <dt>Loaded in progress</dt>
        <dd>
          <strong>{count('Working')}</strong> {count('Pending Review')} awaiting review
        </dd>
      </div>
      {assignmentAccess && (
        <div>
          <dt>Loaded team members</dt>
          <dd>
            <strong>{members.length}</strong> <MemberStack members={members} />
          </dd>
        </div>
      )}
      <div className={styles.activity}>
        <dt>Recent loaded activity</dt>
        {tasks.slice(0, 3).map(task => (
          <dd key={task.id}>
            <span title={subjectOf(task)}>{subjectOf(task)}</span> {modifiedLabel(task.modified)}
          </dd>
        ))}
      </div>
    </dl>
  )
}
