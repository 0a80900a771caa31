import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { classes, IconButton } from '../kit/index.ts'
import styles from './side-panel.module.css'

/** A column beside the conversation. It stays mounted while it is closed, and keeps what was opened in it. */
export const SidePanel = ({
  id,
  label,
  side,
  open,
  title,
  text,
  closeLabel,
  onClose,
  children,
}: {
  id?: string
  label: string
  side: 'left' | 'right'
  open: boolean
  title: string
  text: string
  closeLabel: string
  onClose: () => void
  children: ReactNode
}) => (
  <aside
    id={id}
    aria-label={label}
    inert={!open}
    className={classes(styles.panel, side === 'left' ? styles.left : styles.right, !open && styles.closed)}
  >
    <header className={styles.heading}>
      <div>
        <h2>{title}</h2>
        <p>{text}</p>
      </div>
      <IconButton label={closeLabel} icon={X} onClick={onClose} />
    </header>
    {children}
  </aside>
)
