import { ArrowLeft } from 'lucide-react'
import styles from './back-link.module.css'
import { Link } from './hash-router.tsx'

/** Stands above a page that another one leads to, and names that one. */
export const BackLink = ({ to, children }: { to: string; children: string }) => (
  <Link to={to} className={styles.back}>
    <ArrowLeft />
    {children}
  </Link>
)
