/*
 * Checks a requested page against the limits, and cuts that page out of a list already held whole,
 * so the total is the length of the entire list and not of the page.
 */
import type { RecordPage } from '../../../../shared/records.ts'
import { VynCapabilityError } from '../../errors.ts'
import { text } from '../readers.ts'

interface Paging {
  page: number
  pageSize: number
  search?: string
}

export interface PageRequest {
  page: number
  page_size: number
  search?: string
}

export const pageParams = ({ page, page_size: pageSize, ...values }: PageRequest): Paging => {
  const search = text(values.search)
  // Pages count from 1 and hold 1 to 100 rows. Page 0, a size of 101 or a fraction throws instead
  // of being clamped.
  if (!Number.isSafeInteger(page) || page < 1 || !Number.isSafeInteger(pageSize) || pageSize < 1 || pageSize > 100)
    throw new VynCapabilityError('pagination', 'the requested page is outside the mobile API limits')
  return { page, pageSize, ...(search ? { search } : {}) }
}

/** One page of a list that is there whole. Only its own rows are projected. */
export const pageOf = <Source, Row>(
  all: readonly Source[],
  { page, pageSize }: Paging,
  project: (source: Source) => Row,
): RecordPage<Row> => ({
  records: all.slice((page - 1) * pageSize, page * pageSize).map(project),
  total: all.length,
  page,
  pageSize,
})
