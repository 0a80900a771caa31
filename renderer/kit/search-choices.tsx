import { Search } from 'lucide-react'
import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useId,
  useLayoutEffect,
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
  items: found,
  keyOf,
  row,
  emptyText,
  waiting = false,
  stale = false,
  onAwait,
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
  /** The items still belong to an earlier text. Enter picks none of them, but the only one that is found for this text. */
  waiting?: boolean
  /** The items are being read again and may have changed. What is picked of them is taken as it is then. */
  stale?: boolean
  /**
   * Takes one after another, as a barcode scanner types them: also when it was left meanwhile. Is told whether any is still
   * to be taken.
   */
  onAwait?: (isAwaited: boolean) => void
  onText: (text: string) => void
  /** The field was entered, or asked for its list. */
  onOpen: () => void
  onClose: () => void
  onPick: (item: Item) => void
  ref?: Ref<HTMLInputElement>
}) => {
  const list = useId()
  const isBeginning = useRef(autoFocus)
  /** To be taken once the items were read: one that was picked, or '' for the only match, as a barcode scanner means it. */
  const [awaited, setAwaited] = useState<string>()
  /** What was typed since then, with its Enters. */
  const [behind, setBehind] = useState('')
  /** What was to be taken before, and wasn't the only match. */
  const [missed, setMissed] = useState('')
  const [isComposing, setComposing] = useState(false)
  const shown = (missed + text + behind).replaceAll('\n', ' ')
  const search = (next: string) => onText(next.slice(0, limits?.maximum))
  /** Nothing is taken by itself any more. */
  const edit = (next: string) => {
    setAwaited(undefined)
    setBehind('')
    setMissed('')
    search(next)
  }
  const items = awaited ? [] : found
  const [marked, setMarked] = useState<string>()
  const markedNow = items.findIndex(item => keyOf(item) === marked)
  const active = open ? Math.max(markedNow, Math.min(0, items.length - 1)) : -1
  const activeItem = items[active]
  // It stays the marked one when others come in before it, also where it is only the first.
  const kept = activeItem && keyOf(activeItem)
  if (!waiting && kept !== marked) setMarked(kept)

  const press = (event: KeyboardEvent) => {
    // While a word is being composed, the keys belong to the input method.
    if (event.nativeEvent.isComposing) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step !== undefined) {
      event.preventDefault()
      if (open && items.length > 0) moveTo((active + step + items.length) % items.length)
      else onOpen()
    } else if (event.key === 'Escape' && open) {
      event.preventDefault()
      event.stopPropagation()
      edit(shown)
      onClose()
    } else if (event.key === 'Enter') {
      event.preventDefault()
      if (onAwait && awaited !== undefined) setBehind(now => now.replace(/(?<=[^\n])$/, '\n'))
      else if (waiting) setAwaited(open && text.trim() !== '' ? '' : undefined)
      else if (activeItem !== undefined) pick(activeItem)
    }
  }
  const moveTo = (next: number) => {
    setMarked(items.map(keyOf)[next])
    document.getElementById(`${list}-${next}`)?.scrollIntoView({ block: 'nearest' })
  }
  const pick = (item: Item) => {
    if (stale) return setAwaited(keyOf(item))
    setMarked(undefined)
    onPick(item)
  }

  const isRead = !waiting && !stale
  // Before the next key is heard.
  useLayoutEffect(() => {
    if (!isRead || awaited === undefined || isComposing) return
    const [item, ...others] = found.filter(one => (awaited === '' ? text.trim() !== '' : keyOf(one) === awaited))
    const isTaken = (open || onAwait !== undefined) && item !== undefined && others.length === 0
    if (isTaken) pick(item)
    const [next = '', ...later] = behind.split('\n')
    const isLast = later.length === 0
    const left = isTaken ? missed : missed + text + (isLast ? '' : ' ')
    if (missed + behind !== '') {
      search(isLast ? left + next : next)
      if (!open) onClose()
    }
    setAwaited(isLast ? undefined : '')
    setBehind(later.join('\n'))
    setMissed(isLast ? '' : left)
  })
  useEffect(() => onAwait?.(awaited !== undefined), [awaited, onAwait])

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
        value={shown}
        limits={awaited === undefined ? limits : undefined}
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
        // Another text would end the composing of a word, and have it twice.
        onCompositionStart={() => setComposing(true)}
        onCompositionEnd={() => setComposing(false)}
        onChange={({ target: { value } }) => {
          setMarked(undefined)
          const before = missed + text
          if (!onAwait || awaited === undefined || !value.startsWith(before)) return edit(value)
          // Its Enters are shown as blanks.
          setBehind(value.slice(before.length).replace(/ /g, (blank, at) => (behind[at] === '\n' ? '\n' : blank)))
        }}
      />
      {open && items.length === 0 && (
        <p ref={float} role="status" className={classes(styles.layer, styles.empty)} style={place}>
          {waiting || awaited ? (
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
          aria-busy={!isRead || undefined}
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
                onMouseMove={() => index === active || setMarked(keyOf(item))}
                onClick={() => pick(item)}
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
