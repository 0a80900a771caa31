import { Dialog as Base } from '@base-ui/react/dialog'
import { type LucideIcon, X } from 'lucide-react'
import {
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { TextLimits } from '../../shared/requests/shapes.ts'
import { classes } from './classes.ts'
import { tellCutText } from './cut-text.ts'
import dialog from './dialog.module.css'
import { useFitting } from './fitting.ts'
import { IconButton } from './icon-button.tsx'
import { closesFront } from './layers.ts'
import styles from './pick-dialog.module.css'

const ROW_HEIGHT = 48
/** How many rows the list shows at most, and how many more are kept ready on either side. */
const ROWS_IN_VIEW = 9
const SPARE_ROWS = 4
/** What the list's edge and padding add to its rows. */
const LIST_EDGE = 9

interface PickRow {
  mark: ReactNode
  title: string
  detail?: string
  end?: ReactNode
}

interface PickDialogProps<Item> {
  open: boolean
  label: string
  icon: LucideIcon
  fieldLabel: string
  placeholder: string
  closeLabel: string
  listLabel: string
  text: string
  /** What the text may be; the rest stays out of the field. */
  limits?: TextLimits
  onText: (text: string) => void
  items: readonly Item[]
  keyOf: (item: Item) => string
  row: (item: Item, active: boolean) => PickRow
  /** Other items are on their way: until then the dialog keeps its height. */
  waiting?: boolean
  /** Home and End go to the first and the last row instead of moving within the text. */
  homeAndEnd?: boolean
  onPick: (item: Item) => void
  onClose: () => void
  /** After the last trace has gone from the screen. */
  onClosed?: () => void
  ref?: Ref<{ focus: () => void }>
  /** Stands in place of the list while there is nothing to choose. */
  children: ReactNode
}

/** A field over the list that it narrows down. The keys move through the list while the field keeps the focus. */
export const PickDialog = <Item,>(props: PickDialogProps<Item>) => {
  const { open, label, icon: Icon, fieldLabel, placeholder, closeLabel, listLabel, text, limits, onText } = props
  const { items, waiting = false, homeAndEnd = false, onPick, onClose, onClosed, ref, children } = props
  const id = useId()
  const { note, keepFitting } = useFitting(limits, text)
  const field = useRef<HTMLInputElement>(null)
  const popup = useRef<HTMLDivElement>(null)
  const [position, setPosition] = useState(0)
  const active = Math.min(position, items.length - 1)
  const [room, setRoom] = useState(0)
  const listHeight = items.length && Math.min(items.length * ROW_HEIGHT + LIST_EDGE, ROWS_IN_VIEW * ROW_HEIGHT)
  const wantedRoom = waiting ? room : listHeight
  if (room !== wantedRoom) setRoom(wantedRoom)

  const select = () => {
    field.current?.select()
    return field.current
  }
  useImperativeHandle(ref, () => ({ focus: () => select()?.focus() }))

  const steps: Record<string, number> = {
    ArrowDown: (active + 1) % items.length,
    ArrowUp: (active - 1 + items.length) % items.length,
    ...(homeAndEnd && { Home: 0, End: items.length - 1 }),
  }
  const press = (event: KeyboardEvent) => {
    const item = items[active]
    // While a word is being composed, the keys belong to the input method. A button's Enter is its own.
    if (!item || event.nativeEvent.isComposing || event.target !== field.current) return
    const next = steps[event.key]
    if (next === undefined && event.key !== 'Enter') return
    event.preventDefault()
    if (next !== undefined) setPosition(next)
    else onPick(item)
  }

  return (
    <Base.Root
      open={open}
      onOpenChange={(next, { event }) => !next && closesFront(popup.current, event) && onClose()}
      onOpenChangeComplete={next => {
        if (next) return
        setPosition(0)
        onClosed?.()
      }}
    >
      <Base.Portal>
        <Base.Backdrop className={classes(dialog.backdrop, dialog.atOnce)} />
        <Base.Popup
          ref={popup}
          aria-label={label}
          data-layer
          className={styles.dialog}
          initialFocus={select}
          onKeyDown={press}
        >
          <div className={styles.field}>
            <Icon size={18} />
            <input
              ref={field}
              type="text"
              role="combobox"
              aria-label={fieldLabel}
              aria-expanded={items.length > 0}
              aria-controls={`${id}-list`}
              aria-activedescendant={active >= 0 ? `${id}-${active}` : undefined}
              autoComplete="off"
              spellCheck={false}
              placeholder={placeholder}
              value={text}
              onChange={event => {
                keepFitting(event.target)
                onText(event.target.value)
                setPosition(0)
              }}
            />
            <IconButton label={closeLabel} icon={X} onClick={onClose} />
          </div>
          {note && (
            <p className={styles.limit} role="status">
              {note}
            </p>
          )}
          {items.length > 0 ? (
            <Rows {...props} id={id} label={listLabel} active={active} onActive={setPosition} />
          ) : (
            <div className={styles.notice} style={{ minHeight: room || undefined }} role="status">
              {children}
            </div>
          )}
        </Base.Popup>
      </Base.Portal>
    </Base.Root>
  )
}

/** Draws only what is in view, so that a thousand rows cost no more than ten. */
const Rows = <Item,>({
  id,
  label,
  items,
  keyOf,
  row,
  active,
  onActive,
  onPick,
}: Pick<PickDialogProps<Item>, 'items' | 'keyOf' | 'row' | 'onPick'> & {
  id: string
  label: string
  active: number
  onActive: (position: number) => void
}) => {
  const list = useRef<HTMLDivElement>(null)
  const [top, setTop] = useState(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: other items begin at their own first row
  useLayoutEffect(() => {
    const view = list.current
    // While somebody types, the first row is active and in view: nothing to measure.
    if (!view || (active === 0 && top === 0)) return
    const start = active * ROW_HEIGHT
    if (start < view.scrollTop) view.scrollTop = start
    else if (start + ROW_HEIGHT > view.scrollTop + view.clientHeight) {
      view.scrollTop = start + ROW_HEIGHT - view.clientHeight
    }
  }, [active, items])

  const first = Math.max(0, Math.min(top, items.length - ROWS_IN_VIEW) - SPARE_ROWS)
  const drawn = items.slice(first, top + ROWS_IN_VIEW + SPARE_ROWS)
  return (
    <div
      ref={list}
      id={`${id}-list`}
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      className={styles.list}
      onPointerOver={tellCutText}
      onScroll={event => setTop(Math.floor(event.currentTarget.scrollTop / ROW_HEIGHT))}
    >
      <div role="presentation" className={styles.rows} style={{ height: items.length * ROW_HEIGHT }}>
        {drawn.map((item, index) => {
          const position = first + index
          const chosen = position === active
          const { mark, title, detail, end } = row(item, chosen)
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field above handles the keys
            <div
              key={keyOf(item)}
              id={`${id}-${position}`}
              role="option"
              aria-selected={chosen}
              aria-posinset={position + 1}
              aria-setsize={items.length}
              tabIndex={-1}
              className={classes(styles.row, chosen && styles.active)}
              style={{ top: position * ROW_HEIGHT }}
              onMouseMove={() => chosen || onActive(position)}
              onClick={() => onPick(item)}
            >
              <span className={styles.mark}>{mark}</span>
              <span className={styles.words}>
                <strong>{title}</strong>
                {detail && <small>{detail}</small>}
              </span>
              {end}
            </div>
          )
        })}
      </div>
    </div>
  )
}
