// Products that are looked up by their codes before they are added: what a barcode scanner types, and what was picked at
// a price that may have changed.

import { useState } from 'react'
import { beginning } from '../../../shared/plain-checks.ts'
import { soughtInInvoices } from '../../../shared/requests/invoices.ts'
import { useInvoiceOptions } from './composer-queries.ts'
import type { ProductOption } from './draft-lines.ts'
import type { InvoiceForm } from './invoice-form.ts'

interface SoughtProduct {
  code: string
  /** Why nothing was added. Stays until somebody has taken note of it. */
  missed?: 'Not found' | 'Several found'
}

export type SoughtProducts = ReturnType<typeof useSoughtProducts>

export const soughtAs = ({ sku, itemCode, itemName }: ProductOption): string => (sku ?? itemCode) || itemName

/** Each is looked up for itself, in the order in which they came. They wait while the prices' currency isn't known. */
export const useSoughtProducts = ({ company, location }: InvoiceForm, isPriced: boolean) => {
  const [all, setAll] = useState<readonly SoughtProduct[]>([])
  const next = all.find(({ missed }) => !missed)
  const lookup = useInvoiceOptions({
    company: isPriced && next ? company : '',
    location,
    customerQuery: '',
    itemQuery: beginning(next?.code ?? '', soughtInInvoices.maximum),
  })
  const items = next && !lookup.isStale && !lookup.isPlaceholderData ? lookup.data?.items : undefined
  // Others may have it in their names, or in longer codes.
  const exact = items?.filter(one => soughtAs(one) === next?.code)

  const told = all.flatMap(({ code, missed = lookup.error && 'Not looked up yet' }) => (missed ? { code, missed } : []))
  const reasons = [...new Set(told.map(({ missed }) => missed))]
  return {
    isAwaited: next !== undefined && !lookup.error,
    error: lookup.error,
    /** What the next one has found. It is then to be settled. */
    found: next && items && { code: next.code, products: exact?.length ? exact : items },
    /** Names those for which nothing was added. */
    note: reasons
      .map(reason => `${reason}: ${told.flatMap(one => (one.missed === reason ? one.code : [])).join(', ')}`)
      .join(' · '),
    lookUp: (code: string) => setAll(now => [...now, { code }]),
    settle: (missed?: SoughtProduct['missed']) =>
      setAll(now => now.flatMap(one => (one !== next ? one : missed ? { ...one, missed } : []))),
    /** One of the several that this text has found was picked. */
    choose: (text: string) => setAll(now => now.filter(one => one.missed !== 'Several found' || one.code !== text)),
    dismiss: () => setAll(now => now.filter(({ missed }) => !missed && !lookup.error)),
    clear: () => setAll([]),
  }
}
