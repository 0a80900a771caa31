// Which rows of a long list are drawn, and with which elements.

/** Rows are drawn and given up by so many at a time. */
const STEP = 4

const wholeStep = (row: number) => row - (row % STEP)

export interface View {
  /** The first row in it, or a few before. */
  top: number
  /** How it got there. A leap leaves none of the rows that were drawn. */
  by: 'rest' | 'scrolling' | 'leap'
}

/** The list stands still with this row at the top. */
export const restingAt = (row: number, before: View): View => {
  const top = wholeStep(row)
  return before.by === 'rest' && before.top === top ? before : { top, by: 'rest' }
}

/** The list is on its way, with this row at the top now and so many in view. */
export const scrolledTo = (row: number, before: View, inView: number): View => {
  if (Math.abs(row - before.top) > inView) return { top: row, by: 'leap' }
  const top = wholeStep(row)
  return top === before.top && before.by !== 'leap' ? before : { top, by: 'scrolling' }
}

/** The rows around those in view, the last one excluded. */
export const rowsAround = ({ top }: View, count: number, inView: number): [first: number, last: number] => [
  Math.max(0, wholeStep(top) - STEP),
  Math.min(count, wholeStep(top) + inView + 2 * STEP),
]

/** What is drawn of them: the next leap would leave the rows around those in view unseen. */
const rowsOf = (view: View, count: number, inView: number): [first: number, last: number] =>
  view.by === 'leap' ? [view.top, Math.min(count, view.top + inView + 1)] : rowsAround(view, count, inView)

export interface DrawnRow {
  index: number
  id: string
  /** Which element it has; the row keeps it while it is drawn. */
  element: number
}

/**
 * The rows to draw, in the order of their elements in the document, after those that are drawn now. The row that had the
 * focus last is among them, wherever the list is scrolled.
 *
 * The elements of rows that went out of view are taken again: to write other texts into them costs half of making new
 * ones. To move an element in the document costs as much as a new one, and each row has its place whatever the order;
 * the keyboard needs the right one as soon as the list stands still.
 */
export const drawnRows = (
  rows: readonly { id: string }[],
  { view, inView, focused }: { view: View; inView: number; focused: string | null },
  now: readonly DrawnRow[],
): DrawnRow[] => {
  const [first, last] = rowsOf(view, rows.length, inView)
  const wanted = rows.slice(first, last).map(({ id }, place) => ({ id, index: first + place }))
  const kept = focused === null ? -1 : rows.findIndex(({ id }) => id === focused)
  if (focused !== null && kept >= 0 && kept < first) wanted.unshift({ id: focused, index: kept })
  if (focused !== null && kept >= last) wanted.push({ id: focused, index: kept })

  const elements = new Map(now.map(({ id, element }) => [id, element]))
  // When the row with the focus is gone, the focus must not pass to another record unseen.
  const taken = new Set([...wanted.map(({ id }) => id), focused ?? ''].map(id => elements.get(id)))
  let free = 0
  const drawn = wanted.map(({ id, index }) => {
    const own = elements.get(id)
    if (own !== undefined) return { id, index, element: own }
    while (taken.has(free)) free++
    return { id, index, element: free++ }
  })
  if (view.by === 'rest') return drawn
  const places = new Map(now.map(({ element }, place) => [element, place]))
  const placeOf = ({ element }: DrawnRow) => places.get(element) ?? places.size
  return drawn.sort((one, other) => placeOf(one) - placeOf(other))
}
