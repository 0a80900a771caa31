import type { ReactNode } from 'react'
import { classes } from '../../kit/index.ts'
import { VynMark } from '../page/vyn-mark.tsx'
import styles from './rows.module.css'

/** The assistant speaks: its mark and name, and beside the mark what it says. */
export const VynSpeech = ({
  time,
  label,
  quiet = false,
  className,
  children,
}: {
  time?: ReactNode
  label?: string
  /** Not announced as it changes. */
  quiet?: boolean
  className?: string
  children: ReactNode
}) => (
  <article aria-label={label} aria-live={quiet ? 'off' : undefined} className={classes(styles.reply, className)}>
    <VynMark />
    <header className={styles.author}>
      <strong>Vyn AI</strong>
      {time}
    </header>
    <div className={styles.speech}>{children}</div>
  </article>
)
