import { classes, ProgressBar } from '../../kit/index.ts'
import styles from './progress.module.css'

/** 0 to 100; null for what is no number. */
const partOf = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(100, Math.max(0, value)) : null

/** A project of which nothing is known has not begun. */
export const projectProgress = (value: unknown): number => partOf(value) ?? 0

/** A part of a hundred, as a bar below its value. `bare`: the value stands elsewhere, unless it is unknown. */
export const Progress = ({
  label = 'Task progress',
  value,
  bare = false,
}: {
  label?: string
  value: unknown
  bare?: boolean
}) => {
  const part = partOf(value)
  return (
    <span className={classes(styles.progress, part === null && styles.unavailable)}>
      {(!bare || part === null) && (
        <span className={styles.words}>
          {label} <strong>{part === null ? 'Unavailable' : `${Math.round(part)}%`}</strong>
        </span>
      )}
      {part === null ? <span className={styles.empty} /> : <ProgressBar thin={!bare} label={label} value={part} />}
    </span>
  )
}
