/*
 * Draws the button that shows and hides the tasks panel, with the number of running tasks on it.
 * Open state, click handler and ref all come from useTasks, whose `close` uses that ref to bring
 * the focus back here.
 */
import { ListChecks } from 'lucide-react'
import { isActiveVynAiJob } from '../../../shared/assistant/index.ts'
import { Button, classes } from '../../kit/index.ts'
import { useConversationState } from '../engine/index.ts'
import type { Tasks } from './tasks-place.ts'
import styles from './tasks-toggle.module.css'

/** Shows and hides the tasks, and counts those that run in all chats. */
export const TasksToggle = ({ tasks: { open, toggle, flip } }: { tasks: Tasks }) => {
  // Not filtered by chat. At zero both the badge and the number in the spoken label are left out.
  const running = useConversationState(({ jobs }) => jobs.filter(isActiveVynAiJob).length)
  return (
    <Button
      ref={toggle}
      variant="ghost"
      size="small"
      icon={ListChecks}
      aria-label={running > 0 ? `Tasks ${running} running` : 'Tasks'}
      aria-expanded={open}
      aria-controls="vyn-ai-tasks"
      className={classes(styles.toggle, open && styles.open)}
      onClick={flip}
    >
      <span className={styles.name}>Tasks</span>
      {running > 0 && <span className={styles.count}>{running}</span>}
    </Button>
  )
}
