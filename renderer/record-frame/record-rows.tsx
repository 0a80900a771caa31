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
import { type DrawnRow, drawnRows, restingAt, rowsAround, scrolledTo, type View } from './drawn-rows.ts'
import type { Listed } from './records-query.ts'

const ROW_HEIGHT = 64
/** A list that hasn't been scrolled for so long stands still. */
const REST_MS = 150

const rowsInView = () => Math.ceil(window.innerHeight / ROW_HEIGHT)

/** The row at the top edge of the window. */
const rowAtTop = (group: HTMLElement | null, count: number): number => {
  const hidden = Math.max(0, -(group?.getBoundingClientRect().top ?? 0))
  return Math.floor(Math.min(hidden / ROW_HEIGHT, count))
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
  const count = rows.length
  const [view, setView] = useState<View>({ top: 0, by: 'rest' })
  const [focused, setFocused] = useState<string | null>(null)

  const rest = useCallback(() => {
    const row = rowAtTop(group.current, count)
    setView(before => restingAt(row, before))
  }, [count])
  // biome-ignore lint/correctness/useExhaustiveDependencies: other rows may leave less to scroll
  useLayoutEffect(rest, [rest, rows])
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const follow = () => {
      clearTimeout(timer)
      timer = setTimeout(rest, REST_MS)
      // In the same frame as the scrolling: otherwise a jump would show an empty place first.
      const row = rowAtTop(group.current, count)
      flushSync(() => setView(before => scrolledTo(row, before, rowsInView())))
    }
    const options = { capture: true, passive: true }
    document.addEventListener('scroll', follow, options)
    window.addEventListener('resize', follow)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('scroll', follow, options)
      window.removeEventListener('resize', follow)
    }
  }, [rest, count])

  const move = (event: KeyboardEvent) => {
    const row = event.target instanceof HTMLElement ? event.target.closest<HTMLElement>('[data-index]') : null
    if (!row || event.target !== controlOf(row) || event.altKey || event.ctrlKey || event.metaKey) return
    const from = Number(row.dataset.index)
    const steps: Record<string, number> = { ArrowDown: from + 1, ArrowUp: from - 1, Home: 0, End: count - 1 }
    const to = steps[event.key]
    const next = to === undefined ? undefined : rows[to]
    if (!next) return
    event.preventDefault()
    flushSync(() => setFocused(next.id))
    controlOf(group.current?.querySelector<HTMLElement>(`[data-index="${to}"]`))?.focus()
  }

  const [first, last] = rowsAround(view, count, rowsInView())
  // biome-ignore lint/correctness/useExhaustiveDependencies: only other rows are news
  useEffect(() => onDraw?.(first, last), [first, last])

  /** What stands in the document. */
  const shown = useRef<readonly DrawnRow[]>([])
  const drawn = drawnRows(rows, { view, inView: rowsInView(), focused }, shown.current)
  useLayoutEffect(() => {
    shown.current = drawn
  })

  return (
    <div
      ref={group}
      role="rowgroup"
      style={{ position: 'relative', height: count * ROW_HEIGHT }}
      onKeyDown={move}
      onFocus={({ target }) => {
        const row = rows[Number(target.closest<HTMLElement>('[data-index]')?.dataset.index)]
        if (row) setFocused(row.id)
      }}
    >
      {drawn.map(({ index, element }) => {
        const row = rows[index] as Row
        const place: RowPlace = {
          'data-index': index,
          // The headings are the first.
          'aria-rowindex': index + 2,
          // Nothing in a row moves anything outside it.
          style: { position: 'absolute', top: index * ROW_HEIGHT, height: ROW_HEIGHT, contain: 'strict' },
        }
        return <Fragment key={element}>{draw(row, place)}</Fragment>
      })}
    </div>
  )
}
