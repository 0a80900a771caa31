// Choices that look like tabs without being any. The first screen has one, and needs nothing that is still to be loaded.

import type { ReactNode } from 'react'
import { classes } from './classes.ts'
import styles from './tabs.module.css'

interface Segment<T extends string> {
  value: T
  label: ReactNode
}

/** Pages that show one list from different sides, such as its archive. Looks like tabs that are segments. */
export const ViewSwitch = <T extends string>({
  label,
  views,
  value,
  onChange,
}: {
  label: string
  views: readonly Segment<T>[]
  value: T
  onChange: (value: T) => void
}) => (
  <nav aria-label={label} className={classes(styles.strip, styles.segments)}>
    {views.map(({ value: key, label: text }) => (
      <button
        key={key}
        type="button"
        aria-current={key === value ? 'page' : undefined}
        className={styles.tab}
        onClick={() => onChange(key)}
      >
        {text}
      </button>
    ))}
  </nav>
)

/** One of a few, for what stands below. Looks like tabs that are segments. */
export const ToggleGroup = <T extends string>({
  label,
  choices,
  value,
  onChange,
}: {
  label: string
  choices: readonly Segment<T>[]
  value: T
  onChange: (value: T) => void
}) => (
  <div role="group" aria-label={label} className={classes(styles.strip, styles.segments)}>
    {choices.map(({ value: key, label: text }) => (
      <button key={key} type="button" aria-pressed={key === value} className={styles.tab} onClick={() => onChange(key)}>
        {text}
      </button>
    ))}
  </div>
)
