import { Search } from 'lucide-react'
import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react'
import type { TextLimits } from '../../shared/requests/shapes.ts'
import { classes } from './classes.ts'
import { tellCutText } from './cut-text.ts'
import { TextField } from './field.tsx'
import styles from './search-choices.module.css'
import { Spinner } from './spinner.tsx'

interface SearchChoice {
  mark?: ReactNode
  title: string
  detail?: string
  end?: ReactNode
}

/** Above everything, since the sections of a form would cut it off. */
const float = (layer: HTMLElement | null): void => {
  if (!layer?.showPopover) return
  layer.popover = 'manual'
  layer.showPopover()
}

/**
 * A search field whose matches float below it. The field keeps the focus while the keys move through them; Escape and
 * leaving it close them.
 */
export const SearchChoices = <Item,>({
  label,
  placeholder,
  text,
  limits,
  disabled,
  autoFocus = false,
  end,
  open,
  items,
  keyOf,
  row,
  emptyText,
  waiting = false,
  onEnter,
  onText,
  onOpen,
  onClose,
  onPick,
  ref,
}: {
  label: string
  placeholder: string
  text: string
  limits?: TextLimits
  disabled?: boolean
  /** Has the focus from the beginning, with its list still closed. */
  autoFocus?: boolean
  /** Stands inside the field at its right. */
  end?: ReactNode
  open: boolean
  items: readonly Item[]
  keyOf: (item: Item) => string
  row: (item: Item) => SearchChoice
  emptyText: string
  /** The items were found for another text than the one in the field. Enter picks none of them. */
  waiting?: boolean
  /**
   * Takes a text of which Enter picks nothing, as a barcode scanner types it. Without it, the only match is picked as soon
   * as it is there.
   */
  onEnter?: (text: string) => void
  onText: (text: string) => void
  /** The field was entered, or asked for its list. */
  onOpen: () => void
  onClose: () => void
  onPick: (item: Item) => void
  ref?: Ref<HTMLInputElement>
}) => {
  const list = useId()
  const isBeginning = useRef(autoFocus)
  /** Enter was pressed before the items for the text were there. */
  const [isAwaited, setAwaited] = useState(false)
  /** Undefined after typing, and while the list is closed: then it is the first. */
  const [marked, setMarked] = useState<string>()
  const [first] = items.map(keyOf)
  // It stays the marked one when others come in before it. When it goes, no other takes its place by itself.
  const kept = open ? (marked ?? (waiting ? undefined : first)) : undefined
  if (kept !== marked) setMarked(kept)
  const active = open ? items.findIndex(item => keyOf(item) === (marked ?? first)) : -1
  const activeItem = items[active]

  const press = (event: KeyboardEvent) => {
    // While a word is being composed, the keys belong to the input method.
    if (event.nativeEvent.isComposing) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step !== undefined) {
      event.preventDefault()
      if (open && items.length > 0) moveTo(active < 0 ? 0 : (active + step + items.length) % items.length)
      else onOpen()
    } else if (event.key === 'Escape' && open) {
      event.preventDefault()
      event.stopPropagation()
      onClose()
    } else if (event.key === 'Enter') {
      event.preventDefault()
      if (activeItem !== undefined && !waiting) onPick(activeItem)
      else if (open && text.trim() !== '') onEnter ? onEnter(text.trim()) : setAwaited(true)
    }
  }
  const moveTo = (next: number) => {
    setMarked(items.map(keyOf)[next])
    document.getElementById(`${list}-${next}`)?.scrollIntoView({ block: 'nearest' })
  }

  useEffect(() => {
    if (!isAwaited || (open && waiting)) return
    setAwaited(false)
    const [item, ...others] = items
    if (open && item !== undefined && others.length === 0) onPick(item)
    // The next Enter takes the first one, which is now seen to be marked.
    else if (active < 0) setMarked(undefined)
  })

  const anchor = `--anchor${list.replace(/\W/g, '')}`
  const place = { positionAnchor: anchor } as CSSProperties
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears that the field was left
    <div
      className={styles.search}
      style={{ anchorName: anchor } as CSSProperties}
      onBlur={({ relatedTarget, currentTarget }) => {
        if (open && !currentTarget.contains(relatedTarget)) onClose()
      }}
    >
      <TextField
        ref={ref}
        label={label}
        quietLabel
        icon={Search}
        unit={end}
        placeholder={placeholder}
        value={text}
        limits={limits}
        disabled={disabled}
        role="combobox"
        aria-expanded={open}
        aria-controls={list}
        aria-activedescendant={active >= 0 ? `${list}-${active}` : undefined}
        autoComplete="off"
        spellCheck={false}
        autoFocus={autoFocus}
        onFocus={() => {
          if (!isBeginning.current) onOpen()
          isBeginning.current = false
        }}
        onClick={onOpen}
        onKeyDown={press}
        onChange={event => {
          setAwaited(false)
          setMarked(undefined)
          onText(event.target.value)
        }}
      />
      {open && items.length === 0 && (
        <p ref={float} role="status" className={classes(styles.layer, styles.empty)} style={place}>
          {waiting ? (
            <>
              <Spinner /> Searching…
            </>
          ) : (
            emptyText
          )}
        </p>
      )}
      {open && items.length > 0 && (
        <div
          ref={float}
          id={list}
          role="listbox"
          aria-label={label}
          aria-busy={waiting || undefined}
          tabIndex={-1}
          className={styles.layer}
          style={place}
          onPointerOver={tellCutText}
          // The field keeps the focus.
          onMouseDown={event => event.preventDefault()}
        >
          {items.map((item, index) => {
            const { mark, title, detail, end } = row(item)
            return (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the field above handles the keys
              <div
                key={keyOf(item)}
                id={`${list}-${index}`}
                role="option"
                aria-selected={index === active}
                tabIndex={-1}
                className={classes(styles.row, index === active && styles.active)}
                onMouseMove={() => marked === undefined || index === active || setMarked(keyOf(item))}
                onClick={() => onPick(item)}
              >
                {mark && <span className={styles.mark}>{mark}</span>}
                <span className={styles.words}>
                  <strong>{title}</strong>
                  {detail && <small>{detail}</small>}
                </span>
                {end}
              </div>
            )
          })}
        </div>
      )}
    </div>
  )
}
