import type { LucideIcon } from 'lucide-react'
import type { ButtonHTMLAttributes } from 'react'
import { classes, Spinner } from '../../kit/index.ts'
import styles from './row-action.module.css'

/** What can be done with a message stands below it, in small words. */
export const RowAction = ({
  icon: Icon,
  busy = false,
  className,
  children,
  ...rest
}: ButtonHTMLAttributes<HTMLButtonElement> & { icon?: LucideIcon; busy?: boolean }) => (
  <button type="button" {...rest} aria-busy={busy || undefined} className={classes(styles.action, className)}>
    {busy ? <Spinner size={14} /> : Icon && <Icon size={14} />}
    {children}
  </button>
)
