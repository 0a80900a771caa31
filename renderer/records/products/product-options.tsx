import { useQuery, useQueryClient } from '@tanstack/react-query'
import { Archive, ArchiveRestore, PanelRight, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { RecordSummary } from '../../../shared/records.ts'
import { ConfirmDialog, Notice, RetryButton, useOneRun } from '../../kit/index.ts'
import {
  archiveRecord,
  knownOption,
  NameCell,
  OptionsSheet,
  readAgain,
  recordDetailQuery,
  refreshProductQueries,
  useReadSinceOpened,
} from '../../record-frame/index.ts'
import { navigate, pathSegment, writeBusiness } from '../../shell/index.ts'
import { productFormQuery } from './product-queries.ts'
import { countsAsArchived } from './product-record.ts'
import { ProductThumbnail } from './product-thumbnail.tsx'

export interface ProductRights {
  canEdit: boolean
  canDelete: boolean
  canArchive: boolean
}

/** What can be done with one product of the list. It is created anew for each opening. */
export const ProductOptions = ({
  product,
  rights: { canEdit, canDelete, canArchive },
  onClose,
}: {
  product: RecordSummary
  rights: ProductRights
  onClose: () => void
}) => {
  const { id, title, image } = product
  const archived = countsAsArchived(product)
  const client = useQueryClient()
  const { running: busy, failure, run } = useOneRun('Orvanta could not complete this action.')
  const [operation, setOperation] = useState<'archive' | 'delete'>()
  const running = busy ? operation : undefined
  const [asking, setAsking] = useState(false)

  // The change that a deletion brings about must not have the dead product read again.
  const alive = running !== 'delete'
  const needsForm = canEdit || canDelete
  const record = useQuery({
    ...recordDetailQuery({ domain: 'inventory', id }),
    enabled: (needsForm || canArchive) && alive,
    staleTime: 0,
  })
  const recordRead = useReadSinceOpened(record)
  const isFresh = recordRead.since && record.data?.id === id
  const form = useQuery({ ...productFormQuery(id), enabled: needsForm && isFresh && alive })
  const formRead = useReadSinceOpened(form)

  const { doctype, actions } = (isFresh && recordRead.settled && record.data) || {}
  const offersArchive = canArchive && doctype === 'Item' && actions?.[archived ? 'canRestore' : 'canArchive'] === true
  const granted = isFresh && formRead.settled && form.data?.itemCode === id ? form.data.actions : undefined
  const offersDelete = canDelete && granted?.canDelete === true
  const readingForm = record.isFetching || (isFresh && form.isFetching)

  const start = (name: 'archive' | 'delete', work: () => Promise<unknown>) => {
    setOperation(name)
    void run(async () => {
      await work()
      // Before the cache forgets it: nothing may read a product again that is gone.
      flushSync(onClose)
      refreshProductQueries(client, id)
    })
  }
  const changeArchive = async () => {
    const fresh = await readAgain(record)
    if (!fresh) throw new Error('Archive availability could not be checked.')
    await archiveRecord('product', id, !archived, fresh)
  }
  const remove = async () => {
    if ((await readAgain(record))?.id !== id) throw new Error('This product is no longer available.')
    const fresh = await readAgain(form)
    if (fresh?.itemCode !== id || fresh.actions?.canDelete !== true) {
      throw new Error('Delete permission is no longer available.')
    }
    await writeBusiness('delete_product', { name: id })
  }

  const leadTo = (path: string) => () => {
    onClose()
    navigate(path)
  }
  const unread = record.error ?? form.error

  const path = `/inventory/${pathSegment(id)}`
  return (
    <OptionsSheet
      name={title}
      head={
        <NameCell mark={<ProductThumbnail image={image} />} title={title}>
          {id}
        </NameCell>
      }
      closeLabel="Close product options"
      busy={busy}
      onClose={onClose}
      unknownLabel="Loading available actions…"
      options={[
        { label: 'View product', icon: PanelRight, onSelect: leadTo(path) },
        ...knownOption(canEdit && granted?.canEdit === true, canEdit && readingForm, {
          label: 'Edit product',
          icon: Pencil,
          onSelect: leadTo(`${path}/edit`),
        }),
        ...knownOption(offersArchive, canArchive && record.isFetching, {
          label: archived ? 'Restore product' : 'Archive product',
          icon: archived ? ArchiveRestore : Archive,
          running: running === 'archive',
          onSelect: () => start('archive', changeArchive),
        }),
        ...knownOption(offersDelete, canDelete && readingForm, {
          label: 'Delete product',
          icon: Trash2,
          danger: true,
          running: running === 'delete',
          onSelect: () => setAsking(true),
        }),
      ]}
    >
      {unread && !busy && (
        <Notice
          tone="danger"
          action={
            <RetryButton
              retry={() => {
                void record.refetch()
                if (needsForm && isFresh) void form.refetch()
              }}
            />
          }
        >
          {unread.message}
        </Notice>
      )}
      {failure && failure !== unread?.message && <Notice tone="danger">{failure}</Notice>}
      <ConfirmDialog
        open={asking && offersDelete}
        title={`Delete product ${title}?`}
        confirm="Delete product"
        danger
        onClose={() => setAsking(false)}
        onConfirm={() => {
          setAsking(false)
          start('delete', remove)
        }}
      >
        This cannot be undone.
      </ConfirmDialog>
    </OptionsSheet>
  )
}
