// The composer's reads and writes.
//
// A change of sales makes the draft and the options stale, one of products or customers the options.

import { CancelledError, queryOptions, useQuery, useQueryClient } from '@tanstack/react-query'
import { compact } from '../../../shared/plain-checks.ts'
import type { ChangedInvoicePayload, InvoicePayload } from '../../../shared/requests/invoices.ts'
import { recordDetailQuery, useReadSinceOpened } from '../../record-frame/index.ts'
import { businessQuery, readBusiness, writeBusiness } from '../../shell/index.ts'
import type { SalesInvoiceOptions } from './invoice-form.ts'

export interface OptionsRequest {
  company: string
  location: string
  /** What customers are searched for; empty for all of them. */
  customerQuery: string
  /** What products are searched for; empty for all of them. */
  itemQuery: string
}

export const optionsQuery = ({ company, location, customerQuery, itemQuery }: OptionsRequest) => {
  const params = compact({
    company,
    warehouse: location || undefined,
    customer_query: customerQuery || undefined,
    item_query: itemQuery || undefined,
  })
  const { queryKey, queryFn: read } = businessQuery(['sales-invoice-options'], 'sales_invoice_options', params)
  return queryOptions({
    queryKey,
    queryFn: async (): Promise<SalesInvoiceOptions> => ({
      ...(await read()),
      requestedWarehouse: location,
      requestedCustomers: customerQuery,
      requestedItems: itemQuery,
    }),
  })
}

export const useInvoiceOptions = (request: OptionsRequest) =>
  useQuery({ ...optionsQuery(request), enabled: request.company !== '' })

/**
 * Reads the options past the cache, and past a read that began earlier. Fewer rights drop what is being read: then it is
 * read anew.
 */
export const useFreshOptions = () => {
  const client = useQueryClient()
  const read = async (request: OptionsRequest): Promise<SalesInvoiceOptions> => {
    const query = optionsQuery(request)
    await client.cancelQueries({ queryKey: query.queryKey, exact: true })
    try {
      return await client.query({ ...query, staleTime: 0 })
    } catch (failure) {
      if (failure instanceof CancelledError) return read(request)
      throw failure
    }
  }
  return read
}

/** Past the cache, and once: whoever asks waits for it. */
export const readInvoiceDraft = (id: string) => readBusiness('sales_invoice_draft', { name: id })

/** Never fresh: what may be done with a draft rests on it. */
export const invoiceDraftQuery = (id: string) =>
  queryOptions({
    queryKey: ['sales-invoice-draft', id],
    queryFn: () => readInvoiceDraft(id),
    staleTime: 0,
  })

/** `since`: what is there was read since the page opened; `settled`: and it isn't being read again. */
export const useInvoiceDraft = (id: string | undefined) => {
  const query = useQuery({ ...invoiceDraftQuery(id ?? ''), enabled: id !== undefined, refetchOnMount: 'always' })
  const { since, settled } = useReadSinceOpened(query)
  const { data: draft, error, isFetching, refetch } = query
  return { draft, error, since, settled, isFetching, refetch }
}

/**
 * A draft that was begun in the workspace may have its customer's currency. Only its record tells, which may be on its way
 * or fail.
 */
export const useDraftCurrency = (id: string | undefined) => {
  const record = useQuery({ ...recordDetailQuery({ domain: 'sales', id: id ?? '' }), enabled: id !== undefined })
  const isUnknown = id !== undefined && record.data === undefined
  return { currency: record.data?.currency, isUnknown, isAwaited: record.isLoading }
}

export const createInvoice = (payload: InvoicePayload, formKey: string) =>
  writeBusiness('create_sales_invoice', { payload, submit: 0 }, formKey)

/** `modified` names the version that was changed; the server refuses it when there is a newer one. */
export const updateInvoice = (name: string, modified: string, payload: ChangedInvoicePayload) =>
  writeBusiness('update_sales_invoice', { name, modified, payload, submit: 0 })
