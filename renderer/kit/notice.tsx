/*
 * Draws a message strip whose tone sets its default icon, its style and how urgently it is
 * announced. It holds no state: the caller decides when it appears and goes.
 */
import { CircleAlert, CircleCheck, CloudOff, Info, type LucideIcon, TriangleAlert, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { PlainIconButton } from './button.tsx'
import { classes } from './classes.ts'
import styles from './notice.module.css'

/**
 * The keys double as the type of `tone` and as class names in the stylesheet, so another tone
 * needs both.
 */
const icons = { danger: CircleAlert, warning: TriangleAlert, info: Info, success: CircleCheck, neutral: CloudOff }

/** Stands above what it concerns and pushes it down. Errors are announced at once, the rest politely. */
export const Notice = ({
  tone,
  icon,
  action,
  dismissLabel = 'Dismiss',
  onDismiss,
  children,
}: {
  tone: keyof typeof icons
  icon?: LucideIcon
  action?: ReactNode
  dismissLabel?: string
  /**
   * Without it no dismiss button is drawn.
   */
  onDismiss?: () => void
  children: ReactNode
}) => {
  const Icon = icon ?? icons[tone]
  return (
    <div className={classes(styles.notice, styles[tone])} role={tone === 'danger' ? 'alert' : 'status'}>
      <Icon />
      <div className={styles.text}>{children}</div>
      {action}
      {onDismiss && <PlainIconButton label={dismissLabel} icon={X} onClick={onDismiss} className={styles.dismiss} />}
    </div>
  )
}
