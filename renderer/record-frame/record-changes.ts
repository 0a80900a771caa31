// Changes of records that more than one screen offers, and what they make stale.

import type { QueryClient } from '@tanstack/react-query'
import type { ContactKind } from '../../shared/contact-access.ts'
import type { RecordDetail } from '../../shared/records.ts'
import { writeBusiness } from '../shell/index.ts'
import { recordDetailKey } from './record-detail-query.ts'

export const deleteBusinessContact = (kind: ContactKind, name: string): Promise<unknown> =>
  writeBusiness('delete_business_contact', { kind, name })

/** Forgets the entries with exactly these keys, and has whatever begins with the others read again. */
export const refreshAfter = (
  client: QueryClient,
  { gone, stale }: { gone: readonly (readonly unknown[])[]; stale: readonly (readonly unknown[])[] },
): void => {
  for (const queryKey of gone) client.removeQueries({ queryKey, exact: true })
  for (const queryKey of stale) void client.invalidateQueries({ queryKey })
}

/** After a contact was deleted or archived. */
export const refreshAfterContactDelete = (client: QueryClient, kind: ContactKind, name: string): void =>
  refreshAfter(client, {
    gone: [recordDetailKey({ domain: 'contacts', contactKind: kind, id: name }), ['business-contact-form', kind, name]],
    stale: [
      ['contact-list'],
      ['module', 'contacts'],
      ['global-search'],
      ['sales-invoice-options'],
      ['dashboard'],
      ['dashboard-activity'],
    ],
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

/** Archives or restores what was just read anew, if it still is what it was and may be. */
export const archiveRecord = async (
  kind: 'supplier' | 'product',
  name: string,
  archived: boolean,
  fresh: RecordDetail,
): Promise<{ id: string; archived: boolean }> => {
  if (fresh.id !== name || fresh.doctype !== (kind === 'supplier' ? 'Supplier' : 'Item')) {
    throw new Error('This record changed. Refresh the list and try again.')
  }
  if (fresh.actions[archived ? 'canArchive' : 'canRestore'] !== true) {
    throw new Error(`${archived ? 'Archive' : 'Restore'} permission is no longer available.`)
  }
  const answer = await (kind === 'supplier'
    ? writeBusiness<{ id: string; archived: boolean } | null>('set_contact_archived', { kind, name, archived })
    : writeBusiness<{ id: string; archived: boolean } | null>('set_product_archived', { name, archived }))
  if (answer?.id !== name || answer.archived !== archived) {
    throw new Error('The archive change could not be confirmed. Refresh the list before trying again.')
  }
  return answer
}
