// The sales reports as an ERPNext workspace makes them. No change event refreshes them: a report stays as it was read
// until it is asked for again.

import { keepPreviousData, type SkipToken, skipToken, useQuery } from '@tanstack/react-query'
import type { Asks, Gives } from '../../shared/requests/index.ts'
import type { ProductsSoldReport, ReportShiftOptions, SalesPersonReport } from '../../shared/requests/reports.ts'
import { businessQuery, type ReportParams, readBusiness } from '../shell/index.ts'

export type { ProductsSoldReport, ReportParams, ReportShiftOptions, SalesPersonReport }
export type ReportWindow = NonNullable<ProductsSoldReport['window']>
export type SoldProduct = ProductsSoldReport['rows'][number]
export type SalesPerson = SalesPersonReport['rows'][number]
export type ReportShift = ReportShiftOptions['shifts'][number]

export const PAGE_SIZE = 50

export const readProductsSold = (params: ReportParams, page: number, pageSize: number) =>
  readBusiness('products_sold', { ...params, page, page_size: pageSize })

/** Without `params` there is nothing to ask for yet. */
const reportQuery = <E extends 'products_sold' | 'sales_person_performance'>(
  name: string,
  endpoint: E,
  params: Asks<E> | undefined,
): { queryKey: unknown[]; queryFn: (() => Promise<Gives<E>>) | SkipToken } =>
  params ? businessQuery(['report', name], endpoint, params) : { queryKey: ['report', name], queryFn: skipToken }

export const useProductsSold = (params: ReportParams | undefined, page: number) =>
  useQuery({
    ...reportQuery('products-sold', 'products_sold', params && { ...params, page, page_size: PAGE_SIZE }),
    // Only for the number of pages: without it, the button that turned the page would lose the focus.
    placeholderData: keepPreviousData,
  })

export const useSalesPeople = (params: ReportParams | undefined) =>
  useQuery(reportQuery('salespeople', 'sales_person_performance', params))

export const useReportShifts = (company: string | undefined) =>
  useQuery({
    ...businessQuery(['shift-options'], 'shift_options', { company: company ?? '' }),
    enabled: Boolean(company),
    staleTime: 60_000,
  })
