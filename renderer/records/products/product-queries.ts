// What the screens of products read. Nothing of it is ever fresh but the list: what may be done rests on it. A change of
// the inventory makes all of it stale.

import { queryOptions } from '@tanstack/react-query'
import { readBusiness } from '../../shell/index.ts'

export const productOptionsQuery = queryOptions({
  queryKey: ['product-options'],
  queryFn: () => readBusiness('product_options', {}),
  staleTime: 0,
})
