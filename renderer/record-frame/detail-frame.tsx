import { ArrowLeft, Expand, PanelRight, X } from 'lucide-react'
import { type MouseEvent, type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { Badge, Button, PageTitle, PlainIconButton, Skeleton, statusTone, tellCutText } from '../kit/index.ts'
import styles from './detail-frame.module.css'

const DIALOGS = 'dialog, [role=dialog], [role=alertdialog]'
const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), summary, [tabindex]:not([tabindex="-1"])'

const focusableIn = (panel: HTMLElement) =>
  [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(one => one.tabIndex >= 0 && !one.closest('[inert]'))

/** The page's own part of the document, or the layer that an element belongs to. */
const partOf = (element: Element): Element => {
  let part = element
  while (part.parentElement && part.parentElement !== document.body) part = part.parentElement
  return part
}

/** The drawer takes the focus, keeps it, and closes on Escape. What opens above it has its own keys. */
const useDrawerKeys = (panel: RefObject<HTMLElement | null>, isDrawer: boolean, onClose: () => void) => {
  const close = useRef(onClose)
  useLayoutEffect(() => {
    close.current = onClose
  })
  useEffect(() => {
    const frame = panel.current
    if (!isDrawer || !frame) return
    const toEdge = (last: boolean) => (focusableIn(frame).at(last ? -1 : 0) ?? frame).focus()
    // The page may come only after somebody has opened a layer above it, and types there.
    if (!document.querySelector('[data-layer]:not([data-ending-style])')) toEdge(false)

    const press = (event: KeyboardEvent) => {
      const { target } = event
      if (event.defaultPrevented || event.isComposing || !(target instanceof Element)) return
      // On the covered page; a button that was disabled while it had the focus leaves it there too.
      const isLost = target === document.body || (!frame.contains(target) && partOf(target) === partOf(frame))
      if (!isLost && target.closest(DIALOGS) !== frame) return
      if (event.key === 'Escape') {
        event.preventDefault()
        event.stopPropagation()
        close.current()
      } else if (event.key === 'Tab') {
        const all = focusableIn(frame)
        const edge = event.shiftKey ? all[0] : all.at(-1)
        if (!isLost && edge && target !== edge && target !== frame) return
        event.preventDefault()
        toEdge(event.shiftKey)
      }
    }
    document.addEventListener('keydown', press)
    return () => document.removeEventListener('keydown', press)
  }, [panel, isDrawer])
}

interface DetailFrameProps {
  /** What kind of record it is. */
  kind: string
  /** How the panel is called for those who can't see it. */
  label: string
  title: string
  id: string
  /** None while the record is being read, null when it can't be. */
  status?: string | null
  note?: string
  /** A page of its own instead of a drawer over the list. */
  fullPage: boolean
  /** Changes between the two, for records that have both. */
  onTurn?: () => void
  /** Something runs that must not be left: the panel neither closes nor turns. */
  locked?: boolean
  onClose: () => void
  children: ReactNode
}

/**
 * One record: over its list, or as a page. Its content stays when one becomes the other. The title stands still while
 * the rest scrolls.
 */
export const DetailFrame = ({
  kind,
  label,
  title,
  id,
  status,
  note,
  fullPage,
  onTurn,
  locked = false,
  onClose,
  children,
}: DetailFrameProps) => {
  const panel = useRef<HTMLElement>(null)
  const close = () => {
    if (!locked) onClose()
  }
  useDrawerKeys(panel, !fullPage, close)
  const beside = ({ target, currentTarget, detail }: MouseEvent) => {
    // The second press of a double click is that of somebody who opened the record by the first.
    if (!fullPage && target === currentTarget && detail < 2) close()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys close the drawer by Escape
    <div className={fullPage ? styles.page : styles.backdrop} onMouseDown={beside}>
      <section
        ref={panel}
        {...(fullPage ? { role: 'region' } : { role: 'dialog', 'aria-modal': true })}
        aria-label={label}
        tabIndex={-1}
        className={styles.panel}
        onPointerOver={tellCutText}
      >
        <header className={styles.head}>
          <div className={styles.heading}>
            <p className={styles.kind}>{kind}</p>
            {fullPage ? <PageTitle>{title}</PageTitle> : <h2>{title}</h2>}
            <p className={styles.id}>{id}</p>
            <div className={styles.state}>
              {status === undefined ? (
                <Skeleton width={180} height={20} />
              ) : (
                status !== null && (
                  <>
                    <Badge tone={statusTone(status)}>{status}</Badge>
                    {note}
                  </>
                )
              )}
            </div>
          </div>
          <nav aria-label="Detail view" className={styles.views}>
            {onTurn && (
              <Button
                variant="ghost"
                size="small"
                icon={fullPage ? PanelRight : Expand}
                disabled={locked}
                onClick={onTurn}
              >
                {fullPage ? 'Quick preview' : 'Open full page'}
              </Button>
            )}
            {fullPage ? (
              <Button size="small" icon={ArrowLeft} disabled={locked} onClick={close}>
                Back to list
              </Button>
            ) : (
              <PlainIconButton label="Close details" icon={X} disabled={locked} onClick={close} />
            )}
          </nav>
        </header>
        <div className={styles.body}>{children}</div>
      </section>
    </div>
  )
}
