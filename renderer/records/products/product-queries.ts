// What the screens of products read. Nothing of it is ever fresh but the list: what may be done rests on it. A change of
// the inventory makes all of it stale.

import { type QueryClient, queryOptions } from '@tanstack/react-query'
import { recordDetailKey, refreshAfter } from '../../record-frame/index.ts'
import { readBusiness } from '../../shell/index.ts'
import type { ProductComposerOptions, ProductFormRecord } from './product-record.ts'

export const productOptionsQuery = queryOptions({
  queryKey: ['product-options'],
  queryFn: () => readBusiness<ProductComposerOptions>('product_options', {}),
  staleTime: 0,
})

/** The record's panel shares it. */
export const productFormQuery = (id: string) =>
  queryOptions({
    queryKey: ['product-form', id],
    queryFn: () => readBusiness<ProductFormRecord>('product_form', { name: id }),
    staleTime: 0,
  })

/** Both hold what was true before a change. */
export const productKeys = (id: string) => [recordDetailKey({ domain: 'inventory', id }), ['product-form', id]]

/** What shows products or their prices, wherever it is. */
export const productLists = [
  ['module', 'inventory'],
  ['global-search'],
  ['dashboard'],
  ['dashboard-activity'],
  ['sales-invoice-options'],
]

/** After a product was archived, restored or deleted. */
export const refreshProductQueries = (client: QueryClient, id: string): void =>
  refreshAfter(client, { gone: productKeys(id), stale: productLists })
