// The sales reports as an ERPNext workspace makes them. No change event refreshes them: a report stays as it was read
// until it is asked for again.

import { keepPreviousData, skipToken, useQuery } from '@tanstack/react-query'
import { readBusiness, releaseCapabilitiesForBackend, useAppStore } from '../shell/index.ts'

/** The window that the server applied. */
export type ReportWindow =
  { mode: 'shift'; shift: string; start: string; end: string } | { mode: 'range'; from: string; to: string }

interface Report {
  currency: string
  window: ReportWindow
  /** How many invoices had no time of their own. */
  untimedInvoices: number
}

export interface SoldProduct {
  itemCode: string
  itemName: string
  uom: string
  qtySold: number
  revenue: number
}

export interface ProductsSoldReport extends Report {
  rows: SoldProduct[]
  /** Of the whole window, as `totals` too. */
  total: number
  page: number
  pageSize: number
  totals: { distinctItems: number; qtySold: number; revenue: number }
}

export interface SalesPerson {
  rank: number
  personId: string
  personName: string
  /** "owner": nobody was named on the invoices, so they count for whoever recorded them. */
  source: string
  totalSales: number
  totalAmount: number
  avgSale: number
  sharePercent: number
}

export interface SalesPersonReport extends Report {
  rows: SalesPerson[]
  totals: { people: number; totalSales: number; totalAmount: number }
}

export interface ReportShift {
  id: string
  name: string
  startTime: string
  endTime: string
  spansMidnight: boolean
  currentBusinessDate: string
}

export interface ReportShiftOptions {
  available: boolean
  shifts: ReportShift[]
  defaultShift: string | null
}

export type ReportParams = Record<string, string>

export const PAGE_SIZE = 50

export const readProductsSold = (params: ReportParams, page: number, pageSize: number) =>
  readBusiness<ProductsSoldReport>('products_sold', { ...params, page, page_size: pageSize })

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
    queryFn: params ? () => readBusiness<SalesPersonReport>('sales_person_performance', params) : skipToken,
  })

export const useReportShifts = (company: string | undefined) => {
  const { shiftFilter } = releaseCapabilitiesForBackend(useAppStore(state => state.session?.backend))
  return useQuery({
    queryKey: ['shift-options', company ?? ''],
    queryFn: () => readBusiness<ReportShiftOptions>('shift_options', { company }),
    enabled: shiftFilter && Boolean(company),
    staleTime: 60_000,
  })
}
