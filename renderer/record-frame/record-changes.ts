// How contacts and products are deleted and archived, from their list and from their panel alike. What decides on it is
// read once more before: the right to it may have gone since the record was shown.

import { type QueryClient, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { ContactKind } from '../../shared/contact-access.ts'
import type { RecordDetail } from '../../shared/records.ts'
import type { ProductFormRecord } from '../../shared/requests/products.ts'
import { failureKind, useOneRun } from '../kit/index.ts'
import { refreshAfter, writeBusiness } from '../shell/index.ts'
import { productFormQuery, type RecordTarget, readRecordDetail, recordDetailKey } from './record-detail-query.ts'

type Again<Data> = () => Promise<Data | undefined>

const isMissing = (target: RecordTarget): Promise<boolean> =>
  readRecordDetail(target).then(
    () => false,
    failure => failureKind(failure) === 'gone',
  )

/**
 * Deletes a record. When that got no answer, or the record is gone already, an earlier try may have done it: whoever
 * wanted it away is told so.
 */
export const deleteRecord = async (target: RecordTarget, work: () => Promise<unknown>): Promise<void> => {
  try {
    await work()
  } catch (failure) {
    const isOpen = ['unavailable', 'gone'].includes(failureKind(failure) ?? '')
    if (!isOpen || !(await isMissing(target))) throw failure
  }
}

const deleteBusinessContact = (kind: ContactKind, name: string): Promise<unknown> =>
  writeBusiness('delete_business_contact', { kind, name })

const withheld = () => new Error('Delete permission is no longer available.')

export const deleteContact = (kind: ContactKind, id: string, again: Again<RecordDetail>): Promise<void> =>
  deleteRecord({ domain: 'contacts', contactKind: kind, id }, async () => {
    if ((await again())?.actions.canDelete !== true) throw withheld()
    await deleteBusinessContact(kind, id)
  })

export const deleteProduct = (
  id: string,
  again: { record: Again<RecordDetail>; form: Again<ProductFormRecord> },
): Promise<void> =>
  deleteRecord({ domain: 'inventory', id }, async () => {
    if ((await again.record())?.id !== id) throw new Error('This product is no longer available.')
    const form = await again.form()
    if (form?.itemCode !== id || form.actions?.canDelete !== true) throw withheld()
    await writeBusiness('delete_product', { name: id })
  })

/** Archives or restores a record that still is what it was. */
export const archiveRecord = async (
  kind: 'supplier' | 'product',
  name: string,
  archived: boolean,
  again: Again<RecordDetail>,
): Promise<void> => {
  const fresh = await again()
  if (!fresh) throw new Error('Archive availability could not be checked.')
  if (fresh.id !== name || fresh.doctype !== (kind === 'supplier' ? 'Supplier' : 'Item')) {
    throw new Error('This record changed. Refresh the list and try again.')
  }
  if (fresh.actions[archived ? 'canArchive' : 'canRestore'] !== true) {
    throw new Error(`${archived ? 'Archive' : 'Restore'} permission is no longer available.`)
  }
  const answer = await (kind === 'supplier'
    ? writeBusiness('set_contact_archived', { kind, name, archived })
    : writeBusiness('set_product_archived', { name, archived }))
  if (answer?.id !== name || answer.archived !== archived) {
    throw new Error('The archive change could not be confirmed. Refresh the list before trying again.')
  }
}

/** After a failure too, what shows such records is read again: the change may have been made all the same. */
export const changeRecord = async (
  client: QueryClient,
  kind: Parameters<typeof refreshAfter>[1],
  change: () => Promise<void>,
): Promise<void> => {
  try {
    await change()
  } catch (failure) {
    void refreshAfter(client, kind)
    throw failure
  }
}

/** After a contact was deleted or archived. */
export const refreshAfterContactDelete = (client: QueryClient, kind: ContactKind, name: string): void =>
  void refreshAfter(client, 'contacts', [
    recordDetailKey({ domain: 'contacts', contactKind: kind, id: name }),
    ['business-contact-form', kind, name],
  ])

/** After a product was archived, restored or deleted: both of its entries hold what was true before. */
export const refreshProductQueries = (client: QueryClient, id: string): void =>
  void refreshAfter(client, 'inventory', [recordDetailKey({ domain: 'inventory', id }), productFormQuery(id).queryKey])

/** The same from a list, one record at a time. `onDone` takes away what shows the record. */
export const useRecordChanges = (onDone: () => void) => {
  const client = useQueryClient()
  const { running, failure, forget, run } = useOneRun('Orvanta could not complete this action.')
  const [operation, setOperation] = useState<'archive' | 'delete' | null>(null)

  const start = (
    scope: 'contacts' | 'inventory',
    name: 'archive' | 'delete',
    work: () => Promise<void>,
    refresh: () => void,
  ) => {
    if (running) return
    setOperation(name)
    void run(async () => {
      await changeRecord(client, scope, work)
      // Before the cache forgets it: nothing may read a record again that is gone. What the list had switched off
      // meanwhile is on again with it, since the focus returns there.
      flushSync(() => {
        setOperation(null)
        onDone()
      })
      refresh()
    })
  }
  return {
    running: running ? operation : null,
    failure,
    forget,
    deleteContact: (...[kind, id, again]: Parameters<typeof deleteContact>) =>
      start(
        'contacts',
        'delete',
        () => deleteContact(kind, id, again),
        () => refreshAfterContactDelete(client, kind, id),
      ),
    deleteProduct: (...[id, again]: Parameters<typeof deleteProduct>) =>
      start(
        'inventory',
        'delete',
        () => deleteProduct(id, again),
        () => refreshProductQueries(client, id),
      ),
    archive: (...[kind, id, archived, again]: Parameters<typeof archiveRecord>) =>
      start(
        kind === 'supplier' ? 'contacts' : 'inventory',
        'archive',
        () => archiveRecord(kind, id, archived, again),
        () => (kind === 'supplier' ? refreshAfterContactDelete(client, kind, id) : refreshProductQueries(client, id)),
      ),
  }
}
export type RecordChanges = ReturnType<typeof useRecordChanges>
