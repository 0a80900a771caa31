/*
 * Reads a whole list from the service by following its cursors. `nativePage` fetches one page and
 * turns loose JSON into a fixed shape; `collect` chains such pages until the service says there
 * are no more. A chain that stands still or turns back is an error, and one that grows too long is
 * refused with advice on how to narrow it. Nothing is kept between calls.
 */
import { type Fields, fields } from '../../../shared/checks.ts'
import type { VynList } from '../../core/index.ts'
import { VynCapabilityError, VynRequestError } from '../errors.ts'
import { items, text } from './readers.ts'

/**
 * At full pages both limits meet: 100 pages of 100 are 10,000 records. The one on pages also ends
 * a chain of short or empty pages, the one on records a chain of oversized ones.
 */
const MAX_CURSOR_PAGES = 100
const MAX_CURSOR_RECORDS = 10_000
const PAGE_SIZE = 100

export type Params = Record<string, string | number | undefined>

/** Whoever speaks to the service. */
export interface ListSource {
  send(method: 'GET', path: VynList, options: { params: Params }): Promise<unknown>
}

export interface NativeList {
  items: Fields[]
  currency: string
}

interface CursorPage extends NativeList {
  hasMore: boolean
  /**
   * The cursor of the page itself if the service gave no usable one.
   */
  nextCursor: number
}

/**
 * `satisfies` has the compiler check the paths, while the set stays one of plain strings.
 */
const searchedByName = new Set<string>(['/products', '/customers', '/suppliers', '/projects'] satisfies VynList[])

export class ListTooLongError extends VynCapabilityError {
  constructor(
    path: VynList,
    params: Params | undefined,
    /** Where the last page began that was read. */
    readonly cursor: number,
  ) {
    // The parent class wants the name of an operation; its message is replaced below.
    super('this record listing')
    // A period comes first: a list that has both is told to shorten it.
    const wayOut = params?.from ? ' Choose a shorter period.' : searchedByName.has(path) ? ' Search for a name.' : ''
    this.message = `More than 10,000 records match, too many to be listed.${wayOut}`
  }
}

export const nativePage = async (
  vyn: ListSource,
  path: VynList,
  cursor: number,
  params: Params = {},
): Promise<CursorPage> => {
  // `cursor` and `limit` come last, so the caller's params can't replace them.
  const data = fields(await vyn.send('GET', path, { params: { ...params, cursor, limit: PAGE_SIZE } }))
  const { next_cursor, has_more } = fields(data.page)
  const next = text(next_cursor)
  // Takes digits alone, and no number too large to be exact. Anything else falls back to the
  // current cursor, which `collect` reports as invalid if more pages are promised.
  const nextCursor = /^\d+$/.test(next) && Number.isSafeInteger(Number(next)) ? Number(next) : cursor
  return { items: items(data.items).map(fields), currency: text(data.currency), hasMore: has_more === true, nextCursor }
}

/** Every record of a list. One that is too long is refused rather than cut short: its totals would be wrong. */
export const collect = async (vyn: ListSource, path: VynList, params?: Params): Promise<NativeList> => {
  const records: Fields[] = []
  const seen = new Set<number>()
  let currency = ''
  let cursor = 0
  let last = 0
  while (seen.size < MAX_CURSOR_PAGES) {
    // Checked before the request: with 0, 100, 0 the third page is never asked for.
    if (seen.has(cursor)) throw new VynRequestError('Vyn returned a repeated pagination cursor.')
    seen.add(cursor)
    last = cursor
    const page = await nativePage(vyn, path, cursor, params)
    for (const record of page.items) records.push(record)
    // The first page that names a currency decides it for the list.
    currency ||= page.currency
    // Stands before the check for the end, so a last page that goes over the limit is refused as
    // well. Exactly 10,000 records pass.
    if (records.length > MAX_CURSOR_RECORDS) throw new ListTooLongError(path, params, cursor)
    if (!page.hasMore) return { items: records, currency }
    // Reached just when more is promised; on the last page a missing cursor is normal.
    if (page.nextCursor === cursor) throw new VynRequestError('Vyn returned an invalid pagination cursor.')
    cursor = page.nextCursor
  }
  // A hundred pages were read and the last one still promised more. `last` is where it began, not
  // the cursor after it.
  throw new ListTooLongError(path, params, last)
}
