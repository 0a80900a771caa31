/*
 * Small stateless pieces that the rail's parts are built from: a note, a loading line, a problem
 * with its button, and a part that folds. Whether a part is open is the caller's to keep, and a
 * click only reports through `onToggle`. A closed part takes its children out of the tree, so
 * state held inside them is lost.
 */
import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, Spinner } from '../../kit/index.ts'
import styles from './rail.module.css'

export const RailNote = ({ children }: { children: ReactNode }) => <p className={styles.note}>{children}</p>

export const RailLoading = ({ children }: { children: ReactNode }) => (
  <p className={styles.note} role="status">
    <Spinner size={14} /> {children}
  </p>
)

/** What went wrong, and what to do about it. */
export const RailProblem = ({
  role = 'status',
  action = 'Retry',
  onAction,
  children,
}: {
  role?: 'status' | 'alert'
  action?: string
  onAction: () => void
  children: string
}) => (
  <p className={styles.problem} role={role}>
    {children}{' '}
    <Button variant="text" onClick={onAction}>
      {action}
    </Button>
  </p>
)

/** A part of the rail that opens and closes. */
export const RailSection = ({
  label,
  title,
  count,
  open,
  onToggle,
  action,
  children,
}: {
  /** Of the whole part, for assistive technology. */
  label: string
  title: string
  /**
   * Shown from 1 up; at 0 the title stands alone.
   */
  count: number
  open: boolean
  onToggle: () => void
  /**
   * Placed beside the toggle, since a button may not hold another, and shown while closed too.
   */
  action?: ReactNode
  children: ReactNode
}) => (
  <section aria-label={label} className={styles.section}>
    <div className={styles.head}>
      <button type="button" aria-expanded={open} className={styles.toggle} onClick={onToggle}>
        <ChevronRight className={styles.arrow} />
        {title}
        {count > 0 && <small>{count}</small>}
      </button>
      {action}
    </div>
    {open && children}
  </section>
)
