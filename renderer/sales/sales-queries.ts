// The lists of invoices and payments and the totals above them. A change event makes all of them stale; so does a saved
// or deleted draft.

import { useQuery } from '@tanstack/react-query'
import { useEndlessRecords, useNumberedRecords } from '../record-frame/index.ts'
import {
  dashboardFiltersForBackend,
  dashboardNeedsCompany,
  filterParams,
  isVynShiftId,
  readBusiness,
  useAppStore,
  type WorkspaceFilters,
  walletFilterParams,
} from '../shell/index.ts'

export type InvoiceView = 'paid' | 'not_yet_due' | 'due' | 'all'

/** Purchases have neither a customer nor a shift: filtered by them, none would be left. */
export const purchaseFilters = ({ customer, shift, ...filters }: WorkspaceFilters): WorkspaceFilters => filters

export const useInvoices = (domain: 'sales' | 'purchases', filters: WorkspaceFilters, view: InvoiceView) =>
  useEndlessRecords({
    queryKey: ['module', domain, filters, '', view],
    params: { domain, ...filterParams(filters), invoice_view: view },
  })

/** Not asked for while amounts of several currencies would have to be added up. */
export const useSalesSummary = (filters: WorkspaceFilters) => {
  const session = useAppStore(state => state.session)
  return useQuery({
    queryKey: ['sales-invoices-summary', filters],
    queryFn: () => readBusiness('dashboard', filterParams(dashboardFiltersForBackend(filters, session?.backend))),
    enabled: !dashboardNeedsCompany(filters, session),
  })
}

export const usePurchaseSummary = (filters: WorkspaceFilters) => {
  const session = useAppStore(state => state.session)
  return useQuery({
    queryKey: ['purchase-invoices-summary', filters],
    queryFn: () => readBusiness('purchase_invoice_summary', filterParams(filters)),
    enabled: !dashboardNeedsCompany(filters, session),
  })
}

export const usePayments = (filters: WorkspaceFilters, search: string) => {
  const { preset, from, to, company = '', shift } = filters
  const byShift = isVynShiftId(shift) && { shift_id: shift }
  return useNumberedRecords({
    queryKey: ['module', 'wallet', preset, from, to, company, shift ?? '', search],
    params: { domain: 'wallet', ...walletFilterParams(filters), ...byShift, search },
  })
}
