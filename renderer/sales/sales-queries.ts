// The lists of invoices and payments and the totals above them. A change event makes all of them stale; so does a saved
// or deleted draft.

import { useQuery } from '@tanstack/react-query'
import { useEndlessRecords, useNumberedRecords } from '../record-frame/index.ts'
import {
  businessQuery,
  dashboardFiltersForBackend,
  dashboardNeedsCompany,
  filterParams,
  isVynShiftId,
  useAppStore,
  type WorkspaceFilters,
  walletFilterParams,
} from '../shell/index.ts'

export type InvoiceView = 'paid' | 'not_yet_due' | 'due' | 'all'

/** Purchases have neither a customer nor a shift: filtered by them, none would be left. */
export const purchaseFilters = ({ customer, shift, ...filters }: WorkspaceFilters): WorkspaceFilters => filters

export const useInvoices = (domain: 'sales' | 'purchases', filters: WorkspaceFilters, view: InvoiceView) =>
  useEndlessRecords({
    params: { domain, ...filterParams(filters), invoice_view: view },
  })

/** Not asked for while amounts of several currencies would have to be added up. */
export const useSalesSummary = (filters: WorkspaceFilters) => {
  const session = useAppStore(state => state.session)
  const params = filterParams(dashboardFiltersForBackend(filters, session?.backend))
  return useQuery({
    ...businessQuery(['sales-invoices-summary'], 'dashboard', params),
    enabled: !dashboardNeedsCompany(filters, session),
  })
}

export const usePurchaseSummary = (filters: WorkspaceFilters) => {
  const session = useAppStore(state => state.session)
  return useQuery({
    ...businessQuery(['purchase-invoices-summary'], 'purchase_invoice_summary', filterParams(filters)),
    enabled: !dashboardNeedsCompany(filters, session),
  })
}

export const usePayments = (filters: WorkspaceFilters, search: string) => {
  const byShift = isVynShiftId(filters.shift) && { shift_id: filters.shift }
  return useNumberedRecords({ domain: 'wallet', ...walletFilterParams(filters), ...byShift, search })
}
