import type { ReactNode } from 'react'
import { classes } from '../../kit/index.ts'
import { VynMark } from '../page/vyn-mark.tsx'
import styles from './rows.module.css'

/** The assistant speaks: its mark and name, and beside the mark what it says. */
export const VynSpeech = ({
  time,
  label,
  className,
  children,
}: {
  time?: ReactNode
  label?: string
  className?: string
  children: ReactNode
}) => (
  <article aria-label={label} className={classes(styles.reply, className)}>
    <VynMark />
    <header className={styles.author}>
      <strong>Vyn AI</strong>
      {time}
    </header>
    <div className={styles.speech}>{children}</div>
  </article>
)
