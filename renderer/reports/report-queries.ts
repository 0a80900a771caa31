// The sales reports as an ERPNext workspace makes them. No change event refreshes them: a report stays as it was read
// until it is asked for again.

import { keepPreviousData, skipToken, useQuery } from '@tanstack/react-query'
import type { ProductsSoldReport, ReportShiftOptions, SalesPersonReport } from '../../shared/requests/reports.ts'
import { type ReportParams, readBusiness } from '../shell/index.ts'

export type { ProductsSoldReport, ReportParams, ReportShiftOptions, SalesPersonReport }
export type ReportWindow = NonNullable<ProductsSoldReport['window']>
export type SoldProduct = ProductsSoldReport['rows'][number]
export type SalesPerson = SalesPersonReport['rows'][number]
export type ReportShift = ReportShiftOptions['shifts'][number]

export const PAGE_SIZE = 50

export const readProductsSold = (params: ReportParams, page: number, pageSize: number) =>
  readBusiness('products_sold', { ...params, page, page_size: pageSize })

export const useProductsSold = (params: ReportParams | undefined, page: number) =>
  useQuery({
    queryKey: ['report', 'products-sold', params, page],
    queryFn: params ? () => readProductsSold(params, page, PAGE_SIZE) : skipToken,
    // Only for the number of pages: without it, the button that turned the page would lose the focus.
    placeholderData: keepPreviousData,
  })

export const useSalesPeople = (params: ReportParams | undefined) =>
  useQuery({
    queryKey: ['report', 'salespeople', params],
    queryFn: params ? () => readBusiness('sales_person_performance', params) : skipToken,
  })

export const useReportShifts = (company: string | undefined) =>
  useQuery({
    queryKey: ['shift-options', company ?? ''],
    queryFn: () => readBusiness('shift_options', { company: company ?? '' }),
    enabled: Boolean(company),
    staleTime: 60_000,
  })
