/*
 * Draws one task as a list item, with its priority, dates, progress and members, and a choice of
 * status if the task may be moved. A new status isn't kept here: it goes up through
 * onChangeStatus, and the card shows it only when the parent passes in a changed task. Until then
 * the choice stays on the old value and `locked` disables it.
 */
import { CircleAlert } from 'lucide-react'
import { memo } from 'react'
import { Badge, classes, SelectField, Spinner } from '../../kit/index.ts'
import { MemberStack } from './member-stack.tsx'
import { Progress } from './progress.tsx'
import type { ProjectTask } from './project-workspace.ts'
import { columns, mayMove, priority, shortDate, subjectOf, taskStatusLabel } from './task-board.ts'
import styles from './task-card.module.css'

/**
 * The status is widened to plain text so that Overdue, which is no column, can join the same list
 * below.
 */
const choices = columns.map(({ status, label }) => ({ value: status as string, label }))
/**
 * Without an entry of its own the present value Overdue would match no choice. It is disabled
 * because the board never sends that status.
 */
const choicesWhenOverdue = [{ value: 'Overdue', label: 'Overdue', disabled: true }, ...choices]

/**
 * Compares the props one by one, so a card is skipped only if its task is the same object as
 * before. A move changes `locked` for all cards and draws each of them again.
 */
export const TaskCard = memo(
  ({
    task,
    showMembers,
    locked,
    changing,
    onChangeStatus,
  }: {
    task: ProjectTask
    showMembers: boolean
    /** Some task of the board is being moved. */
    locked: boolean
    /** This task is being moved. */
    changing: boolean
    /**
     * Gets the whole task as it was drawn, so the version sent along belongs to what the user saw.
     */
    onChangeStatus: (task: ProjectTask, status: string) => void
  }) => {
    const isOverdue = task.status === 'Overdue'
    // A missing tone means an unknown priority, which is written as plain text instead of a badge.
    const { label, tone } = priority(task.priority)
    // The board page finds the card by its data-task and the choice in it by the combobox role, to
    // bring back the focus; both have to stay. While the card is being moved, the saving note
    // stands in place of the members.
    return (
      <li className={classes(styles.card, isOverdue && styles.overdue)} data-task={task.id}>
        <div className={styles.badges}>
          {tone ? <Badge tone={tone}>{label}</Badge> : <span className={styles.unknown}>{label}</span>}
          {isOverdue && (
            <Badge tone="danger">
              <CircleAlert size={12} /> Overdue
            </Badge>
          )}
        </div>
        <h4>{subjectOf(task)}</h4>
        <p className={styles.description}>{task.description || 'No description available.'}</p>
        <div className={styles.facts}>
          <Progress value={task.progress} />
          <p className={styles.due}>
            Due date <strong>{shortDate(task.endDate)}</strong>
          </p>
        </div>
        <div className={styles.foot}>
          {changing ? (
            <span role="status" className={styles.changing}>
              <Spinner /> Saving…
            </span>
          ) : (
            showMembers && <MemberStack members={task.assignees} />
          )}
          <div className={styles.status}>
            {mayMove(task) ? (
              <SelectField
                label={`${subjectOf(task)} status`}
                quietLabel
                value={task.status ?? ''}
                choices={isOverdue ? choicesWhenOverdue : choices}
                disabled={locked}
                onChange={status => onChangeStatus(task, status)}
              />
            ) : (
              <span className={styles.fixed}>{taskStatusLabel(task.status)}</span>
            )}
          </div>
        </div>
      </li>
    )
  },
)
