/** More than this no export holds. */
export const EXPORT_LIMIT = 5_000
const PAGE_SIZE = 100

interface Page {
  total?: number
  page?: number
  pageSize?: number
}

/**
 * Reads a whole list for an export, one page after another and past the cache. The pages have to add up to what the
 * first one promised; otherwise nothing is given out.
 */
export const readAllPages = async <Answer extends Page, Row>({
  read,
  rowsOf,
  keyOf,
  incomplete,
  tooMany,
}: {
  read: (page: number, pageSize: number) => Promise<Answer>
  rowsOf: (answer: Answer) => readonly Row[]
  /** Tells one row from all others; empty for a row that can't be one. */
  keyOf: (row: Row) => string
  /** What to say when the pages don't add up, and when there are too many rows. */
  incomplete: string
  tooMany: string
}): Promise<{ first: Answer; rows: Row[] }> => {
  const rows = new Map<string, Row>()
  let first: Answer | undefined
  do {
    const page = Math.floor(rows.size / PAGE_SIZE) + 1
    const answer = await read(page, PAGE_SIZE)
    const { total = Number.NaN } = answer
    if (total > EXPORT_LIMIT) throw new Error(tooMany)
    first ??= answer
    const found = rowsOf(answer)
    const isWhole =
      Number.isSafeInteger(total) &&
      total >= 0 &&
      total === first.total &&
      answer.page === page &&
      answer.pageSize === PAGE_SIZE &&
      Array.isArray(found) &&
      found.length === Math.min(PAGE_SIZE, total - rows.size)
    if (!isWhole) throw new Error(incomplete)
    for (const row of found) {
      const key = keyOf(row)
      if (key === '' || rows.has(key)) throw new Error(incomplete)
      rows.set(key, row)
    }
  } while (rows.size < (first.total ?? 0))
  return { first, rows: [...rows.values()] }
}
