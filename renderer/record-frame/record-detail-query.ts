// A record's details: one cache entry for the panel that shows them and for whatever asks what may be done with them.

import { CancelledError, type QueryClient, queryOptions } from '@tanstack/react-query'
import { useState } from 'react'
import type { ContactKind } from '../../shared/contact-access.ts'
import type { RecordDomain } from '../../shared/records.ts'
import { readBusiness, refreshAfter } from '../shell/index.ts'

export interface RecordTarget {
  domain: RecordDomain
  /** Of contacts only. */
  contactKind?: ContactKind
  id: string
}

export const recordDetailKey = ({ domain, contactKind, id }: RecordTarget) =>
  domain === 'contacts' ? ['record-detail', domain, contactKind, id] : ['record-detail', domain, id]

/** Past the cache. */
export const readRecordDetail = ({ domain, contactKind, id: name }: RecordTarget) =>
  readBusiness('record_detail', { domain, name, ...(contactKind && { contact_kind: contactKind }) })

export const recordDetailQuery = (target: RecordTarget) =>
  queryOptions({ queryKey: recordDetailKey(target), queryFn: () => readRecordDetail(target) })

/** Past the cache. */
export const readProductForm = (id: string) => readBusiness('product_form', { name: id })

/** What may be written of a product. It is never fresh: what may be done rests on it. */
export const productFormQuery = (id: string) =>
  queryOptions({ queryKey: ['product-form', id], queryFn: () => readProductForm(id), staleTime: 0 })

/**
 * After a record was saved: its panel opens next, and is to show nothing of what was true before. It may be open already,
 * so the record is read anew where it's shown.
 */
export const refreshAfterSave = (client: QueryClient, target: RecordTarget): void => {
  void client.resetQueries({ queryKey: recordDetailKey(target), exact: true })
  void refreshAfter(client, target.domain)
}

interface Read {
  isSuccess: boolean
  isFetching: boolean
  dataUpdatedAt: number
}

/**
 * What may be done rests on what was read since a panel opened, never on what the cache had kept. `since`: that has
 * arrived; `settled`: and it isn't being read again. The panel shows one record all its life.
 */
export const useReadSinceOpened = ({ isSuccess, isFetching, dataUpdatedAt }: Read) => {
  // The number of reads would not do: an emptied cache begins the count anew.
  const [before] = useState(dataUpdatedAt)
  const since = isSuccess && dataUpdatedAt !== before
  return { since, settled: since && !isFetching }
}

/**
 * Reads once more what a decision rests on; fails with the read's own failure. Fewer rights drop what is being read,
 * which tells nothing of the record: then it is read anew.
 */
export const readAgain = async <Data>(query: {
  refetch: (options: { throwOnError: true }) => Promise<{ data?: Data }>
}): Promise<Data | undefined> => {
  try {
    // Once the page is left, the result itself tells of no failure.
    return (await query.refetch({ throwOnError: true })).data
  } catch (failure) {
    if (failure instanceof CancelledError) return readAgain(query)
    throw failure
  }
}
