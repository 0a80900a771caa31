import {
  Fragment,
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import type { Listed } from './records-query.ts'

const ROW_HEIGHT = 64
/** Rows are drawn and given up by so many at a time. */
const STEP = 4
/** A list that hasn't been scrolled for so long stands still. */
const REST_MS = 150

const rowsInView = () => Math.ceil(window.innerHeight / ROW_HEIGHT)
const wholeStep = (row: number) => row - (row % STEP)

interface View {
  /** The first row in it, or a few before. */
  top: number
  /** How it got there. A leap leaves none of the rows that were drawn. */
  by: 'rest' | 'scrolling' | 'leap'
}

const scrolledTo = (row: number, before: View): View => {
  if (Math.abs(row - before.top) > rowsInView()) return { top: row, by: 'leap' }
  const top = wholeStep(row)
  return top === before.top && before.by !== 'leap' ? before : { top, by: 'scrolling' }
}

export interface RowPlace {
  'data-index': number
  'aria-rowindex': number
  style: { position: 'absolute'; top: number; height: number; contain: 'strict' }
}

/** What takes the focus in a row: the row itself, or its first control. */
const controlOf = (row: HTMLElement | null | undefined): HTMLElement | null =>
  row?.matches('button') ? row : (row?.querySelector<HTMLElement>('button, a') ?? null)

/**
 * Gives each drawn row an element that it keeps while it is drawn. Those of rows that went out of view are taken again:
 * to write other texts into them costs half of making new ones.
 */
const elementsFor = (
  ids: readonly string[],
  before: ReadonlyMap<string, number>,
  focused: string | null,
): Map<string, number> => {
  // When the row with the focus is gone, the focus must not pass to another record unseen.
  const taken = new Set([...ids, focused ?? ''].map(id => before.get(id)))
  let free = 0
  return new Map(
    ids.map(id => {
      const kept = before.get(id)
      if (kept !== undefined) return [id, kept]
      while (taken.has(free)) free++
      return [id, free++]
    }),
  )
}

/**
 * Draws only the rows in view and some around them, so that ten thousand cost no more than thirty. The one that had the
 * focus last stays too, wherever the list is scrolled: layers give the focus back to it. Up, Down, Home and End move
 * from row to row.
 */
export const RecordRows = <Row extends Listed>({
  rows,
  onDraw,
  children: draw,
}: {
  rows: readonly Row[]
  /** Hears which rows are drawn or soon will be, the last one excluded. */
  onDraw?: (first: number, last: number) => void
  children: (row: Row, place: RowPlace) => ReactNode
}) => {
  const group = useRef<HTMLDivElement>(null)
  const [{ top, by }, setView] = useState<View>({ top: 0, by: 'rest' })
  const [focused, setFocused] = useState<string | null>(null)
  const elements = useRef<ReadonlyMap<string, number>>(new Map())
  /** The elements in the order in which they stand in the document. */
  const order = useRef<readonly number[]>([])

  const measure = useRef((): number => 0)
  measure.current = () => {
    const hidden = Math.max(0, -(group.current?.getBoundingClientRect().top ?? 0))
    return Math.floor(Math.min(hidden / ROW_HEIGHT, rows.length))
  }
  const rest = useCallback(() => {
    const top = wholeStep(measure.current())
    setView(before => (before.by === 'rest' && before.top === top ? before : { top, by: 'rest' }))
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: other rows may leave less to scroll
  useLayoutEffect(rest, [rows])
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const follow = () => {
      clearTimeout(timer)
      timer = setTimeout(rest, REST_MS)
      // In the same frame as the scrolling: otherwise a jump would show an empty place first.
      const row = measure.current()
      flushSync(() => setView(before => scrolledTo(row, before)))
    }
    const options = { capture: true, passive: true }
    document.addEventListener('scroll', follow, options)
    window.addEventListener('resize', follow)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('scroll', follow, options)
      window.removeEventListener('resize', follow)
    }
  }, [rest])

  const move = (event: KeyboardEvent) => {
    const row = event.target instanceof HTMLElement ? event.target.closest<HTMLElement>('[data-index]') : null
    if (!row || event.target !== controlOf(row) || event.altKey || event.ctrlKey || event.metaKey) return
    const from = Number(row.dataset.index)
    const steps: Record<string, number> = { ArrowDown: from + 1, ArrowUp: from - 1, Home: 0, End: rows.length - 1 }
    const to = steps[event.key]
    const next = to === undefined ? undefined : rows[to]
    if (!next) return
    event.preventDefault()
    flushSync(() => setFocused(next.id))
    controlOf(group.current?.querySelector<HTMLElement>(`[data-index="${to}"]`))?.focus()
  }

  const before = Math.max(0, wholeStep(top) - STEP)
  const after = Math.min(rows.length, wholeStep(top) + rowsInView() + 2 * STEP)
  // biome-ignore lint/correctness/useExhaustiveDependencies: only other rows are news
  useEffect(() => onDraw?.(before, after), [before, after])
  // The next leap would leave the rows around those in view unseen.
  const [first, last] = by === 'leap' ? [top, Math.min(rows.length, top + rowsInView() + 1)] : [before, after]

  const kept = focused === null ? -1 : rows.findIndex(({ id }) => id === focused)
  const drawn = Array.from({ length: Math.max(0, last - first) }, (_, place) => first + place)
  if (kept >= 0 && kept < first) drawn.unshift(kept)
  if (kept >= last) drawn.push(kept)

  elements.current = elementsFor(
    drawn.map(index => (rows[index] as Row).id),
    elements.current,
    focused,
  )
  const elementOf = (index: number) => elements.current.get((rows[index] as Row).id) as number
  if (by !== 'rest') {
    // To move an element in the document costs as much as a new one, and each row has its place whatever the order.
    // The keyboard needs the right one as soon as the list stands still.
    const places = new Map(order.current.map((element, place) => [element, place]))
    const placeOf = (index: number) => places.get(elementOf(index)) ?? places.size
    drawn.sort((one, other) => placeOf(one) - placeOf(other))
  }
  order.current = drawn.map(elementOf)

  return (
    <div
      ref={group}
      role="rowgroup"
      style={{ position: 'relative', height: rows.length * ROW_HEIGHT }}
      onKeyDown={move}
      onFocus={({ target }) => {
        const row = rows[Number(target.closest<HTMLElement>('[data-index]')?.dataset.index)]
        if (row) setFocused(row.id)
      }}
    >
      {drawn.map(index => {
        const row = rows[index] as Row
        const place: RowPlace = {
          'data-index': index,
          // The headings are the first.
          'aria-rowindex': index + 2,
          // Nothing in a row moves anything outside it.
          style: { position: 'absolute', top: index * ROW_HEIGHT, height: ROW_HEIGHT, contain: 'strict' },
        }
        return <Fragment key={elementOf(index)}>{draw(row, place)}</Fragment>
      })}
    </div>
  )
}
