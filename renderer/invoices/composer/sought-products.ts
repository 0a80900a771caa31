// The search for products, and those that are looked up before they are added: what a barcode scanner types, and what was
// picked at a price that may have changed.

import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useDebouncedValue } from '../../shell/index.ts'
import { optionsQuery, useInvoiceOptions } from './composer-queries.ts'
import type { ProductOption } from './draft-lines.ts'
import type { InvoiceForm } from './invoice-form.ts'

interface SoughtProduct {
  /** What it is searched for by. */
  text: string
  /** The one that was picked: no other is taken in its place. */
  picked?: ProductOption
  /** Why nothing was added. Stays until somebody has taken note of it. */
  missed?: 'Not found' | 'Several found'
}

/** After that nobody believes that it comes any more. */
const SLOW_MS = 5_000

export type SoughtProducts = ReturnType<typeof useSoughtProducts>

export const soughtAs = ({ sku, itemCode, itemName }: ProductOption): string => (sku ?? itemCode) || itemName

/** Others may have the text in their names, or in longer codes. */
const matches = ({ text, picked }: SoughtProduct, products: readonly ProductOption[]): readonly ProductOption[] => {
  if (picked) return products.filter(({ itemCode }) => itemCode === picked.itemCode)
  const exact = products.filter(one => soughtAs(one) === text)
  return exact.length > 0 ? exact : products
}

/** Each is looked up for itself, in the order in which they came. They wait while the prices' currency isn't known. */
export const useSoughtProducts = ({ company, location }: InvoiceForm, isPriced: boolean) => {
  /** What stands in the search field. */
  const [search, setSearch] = useState('')
  const [all, setAll] = useState<readonly SoughtProduct[]>([])
  const next = all.find(({ missed }) => !missed)
  const request = {
    company: isPriced && next ? company : '',
    location,
    customerQuery: '',
    itemQuery: next?.text ?? '',
  }
  const lookup = useInvoiceOptions(request)
  const client = useQueryClient()
  const isOutdated = lookup.data !== undefined && lookup.isStale && !lookup.isFetching && !lookup.error
  const items = lookup.isStale ? undefined : lookup.data?.items
  const isSlow = useDebouncedValue(next, SLOW_MS) === next
  const isStuck = next !== undefined && (isSlow || lookup.error !== null)

  /** Scanned again, a code doesn't wait for an answer that never came. Where the list waits for the same, it is read anew. */
  const giveUp = () => {
    const query = { queryKey: optionsQuery(request).queryKey, exact: true }
    void client.cancelQueries(query).then(() => client.refetchQueries({ ...query, type: 'active' }))
  }

  const told = all.flatMap(({ missed = isStuck && 'Not looked up yet', text, picked }) =>
    missed ? { missed, name: picked?.itemName ?? text } : [],
  )
  const reasons = [...new Set(told.map(({ missed }) => missed))]
  return {
    search,
    setSearch,
    isAwaited: next !== undefined && !lookup.error,
    /** Something that was typed or scanned. */
    isWordAwaited: !lookup.error && all.some(({ missed, picked }) => !missed && !picked),
    error: lookup.error,
    /** What the next one would find has changed while it was read. Whoever settles it has it read again. */
    readAgain: isOutdated ? lookup.refetch : undefined,
    /** What the next one has found. It is then to be settled. */
    found: next && items && { text: next.text, products: matches(next, items) },
    /** Names those for which nothing was added. */
    note: reasons
      .map(reason => `${reason}: ${told.flatMap(one => (one.missed === reason ? one.name : [])).join(', ')}`)
      .join(' · '),
    lookUp: (text: string, picked?: ProductOption) => {
      setAll(now => [...now, { text, picked }])
      // It would wait behind one that has failed.
      if (lookup.error) void lookup.refetch({ cancelRefetch: false })
    },
    settle: (missed?: SoughtProduct['missed']) =>
      setAll(now => now.flatMap(one => (one !== next ? one : missed ? { ...one, missed } : []))),
    /** What stands in the field was entered, or one of the several that it has found was picked. */
    free: () => {
      setAll(now => now.filter(one => one.missed !== 'Several found' || one.text !== search.trim()))
      setSearch('')
    },
    dismiss: () => {
      setAll(now => now.filter(({ missed }) => !missed && !isStuck))
      if (isStuck) giveUp()
    },
    clear: () => {
      setAll([])
      giveUp()
    },
  }
}
