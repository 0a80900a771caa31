import { Progress } from '@base-ui/react/progress'
import { classes } from './classes.ts'
import styles from './progress.module.css'

/** A part of a whole, 0 to 100; null while the whole isn't known. The value stands in words beside it. */
export const ProgressBar = ({
  value,
  label,
  thin = false,
}: {
  value: number | null
  label: string
  thin?: boolean
}) => (
  <Progress.Root value={value === null ? null : Math.min(100, Math.max(0, value))} aria-label={label}>
    <Progress.Track className={classes(styles.track, thin && styles.thin)}>
      <Progress.Indicator className={styles.part} />
    </Progress.Track>
  </Progress.Root>
)
