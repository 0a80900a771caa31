import { classes } from '../kit/index.ts'
import styles from './status-dot.module.css'

/** How something stands: it works, waits, has failed or is done. Without a name the words beside it say so. */
export const StatusDot = ({
  state,
  name,
  title,
}: {
  state: 'working' | 'waiting' | 'failed' | 'done'
  name?: string
  title?: string
}) => (
  <span
    className={classes(styles.dot, styles[state])}
    title={title}
    {...(name ? { role: 'img', 'aria-label': name } : { 'aria-hidden': true })}
  />
)
