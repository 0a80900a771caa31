import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import styles from './back-bar.module.css'
import { Link } from './hash-router.tsx'

/** Stands above a page that another one leads to: the way back to that one, and at the right what the page offers. */
export const BackBar = ({
  label,
  to,
  back,
  children,
}: {
  label: string
  to: string
  /** What the way back leads to. */
  back: string
  children?: ReactNode
}) => (
  <nav aria-label={label} className={styles.bar}>
    <Link to={to} className={styles.back}>
      <ArrowLeft />
      {back}
    </Link>
    {children}
  </nav>
)
