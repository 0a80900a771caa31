// How a list reads its records: page after page while somebody scrolls, or one numbered page at a time.

import { type InfiniteData, useInfiniteQuery, useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { fields } from '../../shared/plain-checks.ts'
import type { RecordPage, RecordSummary } from '../../shared/records.ts'
import type { Asks, Gives } from '../../shared/requests/index.ts'
import { type NumberedPages, type Reading, type useNextPageSentinel, usePageNumber, useReading } from '../kit/index.ts'
import { businessPagesQuery, businessQuery, type Unpaged } from '../shell/index.ts'
import { pageAfter, pageCount } from './page-numbers.ts'

const PAGE_SIZE = 20

export interface Listed {
  id: string
}

type ListEndpoint = 'list_records' | 'contact_list' | 'dashboard_activity'

interface RecordsRequest<E extends ListEndpoint> {
  endpoint?: E
  params: Unpaged<Asks<E>>
  pageSize?: number
}

/** What the frame draws, whichever way the records are read. */
export interface Records<Row extends Listed, Page = RecordPage<Row>> extends Reading {
  /** Each once, in the server's order. */
  rows: readonly Row[]
  /** All that match, or those that are known when nobody has counted them; 0 until there is an answer. */
  total: number
  /** The total as people read it: "40+" while more may follow than are known. */
  count: string
  /** The first answer, for what it tells besides its rows. */
  answer?: Page
  /** Of a list that goes on as it is scrolled: its paged query. */
  next?: Parameters<typeof useNextPageSentinel>[0]
  /** Hears which rows are drawn or soon will be, the last one excluded. */
  onDraw?: (first: number, last: number) => void
  pages?: NumberedPages
}

/** As the table of cache scopes names the lists. */
const scopeOf = ({ endpoint, params }: RecordsRequest<ListEndpoint>): string[] => {
  if (endpoint === 'contact_list') return ['contact-list']
  return 'domain' in params ? ['module', params.domain] : ['dashboard-activity']
}

/** A page that was left as it was when the list was read anew. */
type Kept<Page> = Page & { behind?: true }

/** The rows of all pages, and how many there are up to the end of each page. */
const merged = <Row extends Listed, Page>(pages: readonly Kept<Page>[], rowsOf: (page: Page) => readonly Row[]) => {
  // What is entered while the list is read pushes others on to the next page, where they come a second time.
  const rows = new Map<string, Row>()
  // A page that was read anew knows better where a record stands than one that was not.
  const known = new Set(pages.flatMap(page => (page.behind ? [] : rowsOf(page).map(({ id }) => id))))
  const ends = pages.map(page => {
    for (const row of rowsOf(page)) if (!page.behind || !known.has(row.id)) rows.set(row.id, row)
    return rows.size
  })
  return { rows: [...rows.values()], ends }
}

const countText = (total: number, mayGoOn: boolean): string => `${total}${mayGoOn ? '+' : ''}`

const recordsOf = <Row>({ records }: RecordPage<Row>) => records

/**
 * A list that loads its next page when its end comes near. When it is read anew, that is its first page, which has the
 * total, and those in view; each of the others follows by itself when it comes into view. So a change costs the same however far
 * somebody has scrolled. `rowsOf` is for records that have no id of their own; keep it outside the component.
 */
export const useEndlessRecords = <
  E extends ListEndpoint = 'list_records',
  Row extends Listed = Gives<E>['records'][number],
>(
  request: RecordsRequest<E>,
  rowsOf: (page: Gives<E>) => readonly Row[] = recordsOf as (page: RecordPage<unknown>) => Row[],
): Records<Row, Gives<E>> => {
  type Page = Gives<E>
  const { endpoint = 'list_records' as E, params, pageSize = PAGE_SIZE } = request
  const pages = businessPagesQuery(scopeOf(request), endpoint, params, pageSize)
  const drawn = useRef({ first: 0, last: 0 })
  const ends = useRef<readonly number[]>([])
  const isInView = (page: number) =>
    (ends.current[page - 1] ?? 0) > drawn.current.first && (ends.current[page - 2] ?? 0) < drawn.current.last

  const catchingUp = useRef(false)

  const query = useInfiniteQuery({
    queryKey: pages.queryKey,
    queryFn: async ({ client, queryKey, pageParam: page }): Promise<Kept<Page>> => {
      const { data, isInvalidated } = client.getQueryState<InfiniteData<Kept<Page>>>(queryKey) ?? {}
      const known = data?.pages[page - 1]
      if (known && catchingUp.current && !isInvalidated && !known.behind) return known
      if (known && page > 1 && !isInView(page)) return { ...known, behind: true }
      return (await pages.queryFn({ pageParam: page })) as Kept<Page>
    },
    initialPageParam: 1,
    getNextPageParam: (_, all, page) => pageAfter(all, { page, size: pageSize }),
  })
  const { data, error, isFetching, refetch } = query
  const list = useMemo(() => merged(data?.pages ?? [], rowsOf), [data, rowsOf])

  const catchUp = useEffectEvent(() => {
    ends.current = list.ends
    const isBehind = data?.pages.some(({ behind }, index) => behind && isInView(index + 1))
    if (!isBehind || error || isFetching) return
    catchingUp.current = true
    void refetch().finally(() => {
      catchingUp.current = false
    })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was scrolled into view during a read comes after it
  useEffect(() => catchUp(), [data, isFetching])
  const onDraw = (first: number, last: number) => {
    drawn.current = { first, last }
    catchUp()
  }

  const answer = data?.pages[0]
  const total = answer?.total ?? list.rows.length
  return {
    ...useReading(query),
    rows: list.rows,
    total,
    count: countText(total, answer?.total === undefined && query.hasNextPage),
    answer,
    next: query,
    onDraw,
  }
}

/** One page at a time, with its number below the list. Another selection begins at its first page. */
export const useNumberedRecords = (params: Unpaged<Asks<'list_records'>>): Records<RecordSummary> => {
  const selection = JSON.stringify(params)
  const [current, turnTo] = usePageNumber(selection)
  const query = useQuery({
    ...businessQuery(scopeOf({ params }), 'list_records', { ...params, page: current, page_size: PAGE_SIZE }),
    // Only for the number of pages: without it, the button that turned the page would lose the focus. Another selection
    // has another number.
    placeholderData: (shown, last) => {
      const asked = { ...fields(last?.queryKey.at(-1)), page: undefined, page_size: undefined }
      return JSON.stringify(asked) === selection ? shown : undefined
    },
  })
  const { data, isPlaceholderData } = query
  const { records = [], full = false } = data ?? {}
  const known = isPlaceholderData ? 0 : (current - 1) * PAGE_SIZE
  const total = data?.total ?? known + records.length
  const count = pageCount(data ?? { total }, { current, rows: records.length, size: PAGE_SIZE })
  // The list has become shorter than the page that is shown.
  if (data && !isPlaceholderData && current > count) turnTo(count)

  return {
    ...useReading(query),
    rows: isPlaceholderData ? [] : records,
    total,
    count: countText(total, data?.total === undefined && full),
    answer: data,
    pages: { current, count, turnTo },
  }
}
