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
}) => {
  const part = value === null ? undefined : Math.min(100, Math.max(0, value))
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={part}
      className={classes(styles.track, thin && styles.thin)}
    >
      <div
        className={classes(styles.part, part === undefined && styles.passing)}
        style={part === undefined ? undefined : { width: `${part}%` }}
      />
    </div>
  )
}
