import { AlertDialog } from '@base-ui/react/alert-dialog'
import { Dialog as Base } from '@base-ui/react/dialog'
import { X } from 'lucide-react'
import { type FocusEvent, type ReactNode, type RefObject, useEffect, useRef } from 'react'
import { Button } from './button.tsx'
import { classes } from './classes.ts'
import styles from './dialog.module.css'
import { IconButton } from './icon-button.tsx'
import { closesFront, layerBelow } from './layers.ts'
import { Notice } from './notice.tsx'
import { useUnsaved } from './unsaved.ts'

interface Layer {
  open: boolean
  title: ReactNode
  onClose: () => void
  initialFocus?: RefObject<HTMLElement | null>
}

/**
 * What every layer needs to close when it is in front, and only then. While `busy` nothing closes it; afterwards its
 * way out has the focus, since the button that was pressed lost it by being disabled, and no key would reach the layer.
 */
const useLayer = ({ open, busy = false, onClose }: Pick<Layer, 'open' | 'onClose'> & { busy?: boolean }) => {
  const popup = useRef<HTMLDivElement>(null)
  const wayOut = useRef<HTMLButtonElement>(null)
  // It asks for something that the page behind it needs, or is being filled in.
  useUnsaved(() => open)
  useEffect(() => {
    const focused = document.activeElement
    if (open && !busy && (focused === popup.current || focused === document.body)) wayOut.current?.focus()
  }, [open, busy])
  return {
    popup: { ref: popup, 'data-layer': true },
    wayOut,
    onOpenChange: (next: boolean, { event }: { event: Event }) => {
      if (!next && closesFront(popup.current, event) && !busy) onClose()
    },
  }
}

/**
 * Something to fill in or read before going on. `footer` holds the actions, the confirming one last. While `busy`
 * nothing closes it.
 */
export const Dialog = ({
  open,
  title,
  eyebrow,
  mark,
  onClose,
  closeLabel = 'Close',
  busy = false,
  initialFocus,
  width,
  long = false,
  footer,
  children,
}: Layer & {
  /** A small label above the title. */
  eyebrow?: string
  /** Stands before the title. */
  mark?: ReactNode
  closeLabel?: string
  busy?: boolean
  width?: number
  /** Its fields may scroll between the title and the actions. */
  long?: boolean
  footer?: ReactNode
  children: ReactNode
}) => {
  const { popup, wayOut, onOpenChange } = useLayer({ open, busy, onClose })
  return (
    <Base.Root open={open} onOpenChange={onOpenChange}>
      <Base.Portal>
        <Base.Backdrop forceRender className={styles.backdrop} />
        <Base.Popup {...popup} className={styles.dialog} style={{ width }} initialFocus={initialFocus}>
          <header className={styles.head}>
            {mark}
            <div className={styles.heading}>
              {eyebrow && <p className={styles.eyebrow}>{eyebrow}</p>}
              <Base.Title className={styles.title}>{title}</Base.Title>
            </div>
            <IconButton ref={wayOut} label={closeLabel} icon={X} onClick={onClose} disabled={busy} />
          </header>
          <div className={styles.body}>{children}</div>
          {footer && <footer className={classes(styles.actions, long && styles.ruled)}>{footer}</footer>}
        </Base.Popup>
      </Base.Portal>
    </Base.Root>
  )
}

/** One question with its consequence. A destructive one gives the focus to Cancel first. */
export const ConfirmDialog = ({
  open,
  title,
  onClose,
  confirm,
  danger = false,
  busy = false,
  closesBeside = false,
  closeButton = false,
  error,
  onConfirm,
  children,
}: Omit<Layer, 'initialFocus'> & {
  confirm: string
  danger?: boolean
  busy?: boolean
  /** A press beside it is a no. */
  closesBeside?: boolean
  /** It can also be closed at its upper right. */
  closeButton?: boolean
  /** Why it could not be done; the dialog stays for another try. */
  error?: string | null
  onConfirm: () => void
  children: ReactNode
}) => {
  const confirmButton = useRef<HTMLButtonElement>(null)
  const { popup, wayOut, onOpenChange } = useLayer({ open, busy, onClose })
  const confirmed = useRef(false)
  useEffect(() => {
    if (open) confirmed.current = false
  }, [open])
  /** What had the focus before the question, and gets it back. */
  const asker = useRef<Element | null>(null)
  const remember = ({ relatedTarget, currentTarget }: FocusEvent) => {
    const isOutside = relatedTarget && !currentTarget.contains(relatedTarget)
    if (isOutside && !relatedTarget.matches('[data-base-ui-focus-guard]')) asker.current = relatedTarget
  }
  // What was confirmed often disables the button that asked: then the layer which holds it has the focus. Where it took
  // the button away, the page finds the next place: the focus would go to whatever had it some time before.
  const finalFocus = () => !confirmed.current || (layerBelow(popup.ref.current) ?? asker.current?.isConnected !== false)
  const answer = () => {
    confirmed.current = true
    onConfirm()
  }
  return (
    <AlertDialog.Root open={open} onOpenChange={onOpenChange}>
      <AlertDialog.Portal>
        <AlertDialog.Backdrop
          forceRender
          className={styles.backdrop}
          onClick={() => closesBeside && !busy && onClose()}
        />
        <AlertDialog.Popup
          {...popup}
          className={styles.dialog}
          initialFocus={danger ? wayOut : confirmButton}
          finalFocus={finalFocus}
          onFocus={remember}
        >
          <AlertDialog.Title className={classes(styles.title, styles.question, closeButton && styles.besideClose)}>
            {title}
          </AlertDialog.Title>
          <AlertDialog.Description className={styles.consequence}>{children}</AlertDialog.Description>
          {error && (
            <div className={styles.failure}>
              <Notice tone="danger">{error}</Notice>
            </div>
          )}
          <footer className={styles.actions}>
            <Button ref={wayOut} onClick={onClose} disabled={busy}>
              Cancel
            </Button>
            <Button ref={confirmButton} variant={danger ? 'danger' : 'primary'} onClick={answer} loading={busy}>
              {confirm}
            </Button>
          </footer>
          {closeButton && (
            <IconButton label="Close" icon={X} onClick={onClose} disabled={busy} className={styles.close} />
          )}
        </AlertDialog.Popup>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  )
}

/** One question with answers of its own, the safest first: that one has the focus. Escape means `onClose`. */
export const QuestionDialog = ({
  open,
  title,
  mark,
  question,
  onClose,
  busy = false,
  initialFocus,
  answers,
  lift = 0,
  children,
}: Layer & {
  /** Stands before the title. */
  mark: ReactNode
  question: ReactNode
  busy?: boolean
  answers: ReactNode
  /** So many pixels above its usual place. */
  lift?: number
  /** What the answer is about. */
  children: ReactNode
}) => {
  const { popup, onOpenChange } = useLayer({ open, busy, onClose })
  return (
    <AlertDialog.Root open={open} onOpenChange={onOpenChange}>
      <AlertDialog.Portal>
        <AlertDialog.Backdrop forceRender className={styles.backdrop} />
        <AlertDialog.Popup
          {...popup}
          className={styles.dialog}
          style={{ marginTop: -lift }}
          initialFocus={initialFocus}
        >
          <AlertDialog.Title className={classes(styles.title, styles.question, styles.marked)}>
            {mark}
            {title}
          </AlertDialog.Title>
          <AlertDialog.Description className={styles.consequence}>{question}</AlertDialog.Description>
          <div className={styles.matter}>{children}</div>
          <footer className={styles.actions}>{answers}</footer>
        </AlertDialog.Popup>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  )
}

/** Covers the whole window. It is named and described by what it shows. */
export const WindowLayer = ({
  open,
  labelledBy,
  describedBy,
  initialFocus,
  onClose,
  children,
}: Omit<Layer, 'title'> & { labelledBy: string; describedBy: string; children: ReactNode }) => {
  const { popup, onOpenChange } = useLayer({ open, onClose })
  return (
    <Base.Root open={open} onOpenChange={onOpenChange}>
      <Base.Portal>
        <Base.Popup
          {...popup}
          aria-labelledby={labelledBy}
          aria-describedby={describedBy}
          className={styles.window}
          initialFocus={initialFocus}
          // Whoever takes its content back into the page knows where the focus belongs.
          finalFocus={false}
        >
          {children}
        </Base.Popup>
      </Base.Portal>
    </Base.Root>
  )
}
