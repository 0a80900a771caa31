// What follows a page of a list. Not every server counts the records; then a full page tells that more may follow.

import type { RecordPage } from '../../shared/records.ts'

type Numbers = Omit<RecordPage, 'records'>

/** The number of the page after the last one of these; none at the end. `asked` is the number and size of the last one. */
export const pageAfter = (
  pages: readonly RecordPage<{ id: string }>[],
  asked: { page: number; size: number },
): number | undefined => {
  const [last, before] = pages.toReversed()
  if (!last) return undefined
  const { records, total, full = false, page = asked.page, pageSize = asked.size } = last
  // An empty page ends the list, whatever the total promises. A full one may hold nothing that can be shown.
  if (records.length === 0 && !full) return undefined
  // A server that knows no pages gives the same one again.
  const isNews = records.length === 0 || records[0]?.id !== before?.records[0]?.id
  const goesOn = total === undefined ? full && isNews : page * pageSize < total
  return goesOn ? page + 1 : undefined
}

/** How many pages there are to choose from while `current` is shown, which has so many `rows`. */
export const pageCount = (
  { total, full, pageSize }: Numbers,
  { current, rows, size }: { current: number; rows: number; size: number },
): number => {
  if (total !== undefined) return Math.max(1, Math.ceil(total / (pageSize || size)))
  return rows === 0 && !full ? Math.max(1, current - 1) : current + (full ? 1 : 0)
}
