// How a list reads its records: page after page while somebody scrolls, or one numbered page at a time.

import { keepPreviousData, useInfiniteQuery, useQuery } from '@tanstack/react-query'
import { useMemo, useState } from 'react'
import type { GetEndpoint } from '../../shared/endpoint-policy.ts'
import type { RecordPage, RecordSummary } from '../../shared/records.ts'
import { type Reading, type useNextPageSentinel, useReading } from '../kit/index.ts'
import { readBusiness } from '../shell/index.ts'

const PAGE_SIZE = 20

export interface Listed {
  id: string
}

export interface RecordsRequest {
  /** Names what is selected, without the page. It begins as the table of cache scopes says. */
  queryKey: readonly unknown[]
  endpoint?: GetEndpoint
  /** Without the page. */
  params: Record<string, unknown>
  pageSize?: number
}

/** What the frame draws, whichever way the records are read. */
export interface Records<Row extends Listed, Page extends RecordPage<Row> = RecordPage<Row>> extends Reading {
  /** Each once, in the server's order. */
  rows: readonly Row[]
  /** All that match; 0 until they have been counted. */
  total: number
  /** The first answer, for what it tells besides its rows. */
  answer?: Page
  /** Of a list that goes on as it is scrolled: its paged query. */
  next?: Parameters<typeof useNextPageSentinel>[0]
  /** Of a list in numbered pages. */
  pages?: { current: number; count: number; turnTo: (page: number) => void }
}

const read = <Page>({ endpoint = 'list_records', params, pageSize = PAGE_SIZE }: RecordsRequest, page: number) =>
  readBusiness<Page>(endpoint, { ...params, page, page_size: pageSize })

/** A list that loads its next page when its end comes near. */
export const useEndlessRecords = <Row extends Listed = RecordSummary, Page extends RecordPage<Row> = RecordPage<Row>>(
  request: RecordsRequest,
): Records<Row, Page> => {
  const query = useInfiniteQuery({
    queryKey: request.queryKey,
    queryFn: ({ pageParam }) => read<Page>(request, pageParam),
    initialPageParam: 1,
    // An empty page ends the list, whatever the total promises.
    getNextPageParam: ({ page, pageSize, total, records }) =>
      records.length > 0 && page * pageSize < total ? page + 1 : undefined,
  })
  const { data } = query
  // What is entered while the list is read pushes others on to the next page, where they come a second time.
  const rows = useMemo(
    () => [...new Map(data?.pages.flatMap(({ records }) => records.map(row => [row.id, row] as const))).values()],
    [data],
  )
  return { ...useReading(query), rows, total: data?.pages[0]?.total ?? 0, answer: data?.pages[0], next: query }
}

/** One page at a time, with its number below the list. Another selection begins at its first page. */
export const useNumberedRecords = <Row extends Listed = RecordSummary, Page extends RecordPage<Row> = RecordPage<Row>>(
  request: RecordsRequest,
): Records<Row, Page> => {
  const selection = JSON.stringify(request.queryKey)
  const [chosen, setChosen] = useState({ selection, page: 1 })
  const current = chosen.selection === selection ? chosen.page : 1
  const query = useQuery({
    queryKey: [...request.queryKey, current],
    queryFn: () => read<Page>(request, current),
    // Only for the number of pages: without it, the button that turned the page would lose the focus.
    placeholderData: keepPreviousData,
  })
  const { data, isPlaceholderData } = query
  const total = data?.total ?? 0
  const count = Math.max(1, Math.ceil(total / (data?.pageSize || PAGE_SIZE)))
  const turnTo = (page: number) => setChosen({ selection, page })
  // The list has become shorter than the page that is shown.
  if (data && !isPlaceholderData && current > count) turnTo(count)

  return {
    ...useReading(query),
    rows: data && !isPlaceholderData ? data.records : [],
    total,
    answer: data,
    pages: { current, count, turnTo },
  }
}
