import { X } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { classes, IconButton } from '../kit/index.ts'
import { isNarrow } from './page/rail-place.ts'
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
}) => {
  const wayOut = useRef<HTMLButtonElement>(null)
  // In a narrow window the panel lies over the conversation, in which the keys would go on unseen.
  useEffect(() => {
    if (open && isNarrow()) wayOut.current?.focus()
  }, [open])
  return (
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
        <IconButton ref={wayOut} label={closeLabel} icon={X} onClick={onClose} />
      </header>
      {children}
    </aside>
  )
}
