import { keepPreviousData, useQuery } from '@tanstack/react-query'
import type { RecordPage } from '../../../shared/records.ts'
import { readBusiness } from '../../shell/index.ts'

export const COMPANIES_PER_PAGE = 20

export const useCompanies = (search: string, page: number) =>
  useQuery({
    queryKey: ['module', 'settings', search, page],
    queryFn: () =>
      readBusiness<RecordPage>('list_records', { domain: 'settings', search, page, page_size: COMPANIES_PER_PAGE }),
    // Only for the number of pages: without it, the button that turned the page would lose the focus.
    placeholderData: keepPreviousData,
  })
