/*
 * Offers the actions for one product, each only once the server has granted it. Two reads follow
 * one another: the record's detail tells whether it can be archived or restored, and only then the
 * product form tells whether it can be edited or deleted. Archiving and deleting share one hook,
 * whose running state makes the sheet busy. A deletion is confirmed first, and the question goes
 * away if the right to it does.
 */
import { useQuery } from '@tanstack/react-query'
import { Archive, ArchiveRestore, PanelRight, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { RecordSummary } from '../../../shared/records.ts'
import { ConfirmDialog, Notice, RetryButton } from '../../kit/index.ts'
import {
  knownOption,
  NameCell,
  OptionsSheet,
  productFormQuery,
  readAgain,
  recordDetailQuery,
  useReadSinceOpened,
  useRecordChanges,
} from '../../record-frame/index.ts'
import { navigate, pathSegment } from '../../shell/index.ts'
import { countsAsArchived } from './product-record.ts'
import { ProductThumbnail } from './product-thumbnail.tsx'

/** What can be done with one product of the list. It is created anew for each opening. */
export const ProductOptions = ({
  product,
  canDelete,
  onClose,
}: {
  product: RecordSummary
  canDelete: boolean
  onClose: () => void
}) => {
  const { id, title, image } = product
  // A status such as 'Disabled' counts even against `archived: false`, so that product is offered
  // for restoring.
  const archived = countsAsArchived(product)
  const { running, failure, archive, deleteProduct } = useRecordChanges(onClose)
  const busy = running !== null
  const [asking, setAsking] = useState(false)

  // The change that a deletion brings about must not have the dead product read again.
  const alive = running !== 'delete'
  const record = useQuery({ ...recordDetailQuery({ domain: 'inventory', id }), enabled: alive, staleTime: 0 })
  const recordRead = useReadSinceOpened(record)
  // The answer must be about this very product. The form isn't asked for until this holds.
  const isFresh = recordRead.since && record.data?.id === id
  const form = useQuery({ ...productFormQuery(id), enabled: isFresh && alive })
  const formRead = useReadSinceOpened(form)

  // Until the record is settled the empty object takes its place, which leaves both names
  // undefined and the archive action without a grant.
  const { doctype, actions } = (isFresh && recordRead.settled && record.data) || {}
  const offersArchive = doctype === 'Item' && actions?.[archived ? 'canRestore' : 'canArchive'] === true
  const granted = isFresh && formRead.settled && form.data?.itemCode === id ? form.data.actions : undefined
  const offersDelete = canDelete && granted?.canDelete === true
  // What is asked stays while that is read again: the answer looks once more.
  const hasRight = canDelete && isFresh && formRead.since && form.data?.itemCode === id
  // Runs while rendering, so a question without its right isn't shown. The check of `asking` ends
  // it: on the next pass there is nothing left to set.
  if (asking && !(hasRight && form.data?.actions?.canDelete === true)) setAsking(false)
  // The form waits for the record, so a running read of the record leaves the form's rights open
  // too.
  const readingForm = record.isFetching || (isFresh && form.isFetching)

  // Returns a handler, so it can be called while rendering without navigating.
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
        ...knownOption(granted?.canEdit === true, readingForm, {
          label: 'Edit product',
          icon: Pencil,
          onSelect: leadTo(`${path}/edit`),
        }),
        ...knownOption(offersArchive, record.isFetching, {
          label: archived ? 'Restore product' : 'Archive product',
          icon: archived ? ArchiveRestore : Archive,
          running: running === 'archive',
          // The state that is wanted, not the present one: true archives, false restores.
          onSelect: () => archive('product', id, !archived, () => readAgain(record)),
        }),
        ...knownOption(offersDelete || asking, canDelete && readingForm, {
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
                // Without a fresh record the form needs no push, as its query starts by itself
                // once the record is there.
                if (isFresh) void form.refetch()
              }}
            />
          }
        >
          {unread.message}
        </Notice>
      )}
      {failure && failure !== unread?.message && <Notice tone="danger">{failure}</Notice>}
      <ConfirmDialog
        open={asking}
        title={`Delete product ${title}?`}
        confirm="Delete product"
        danger
        onClose={() => setAsking(false)}
        onConfirm={() => {
          // Closes the question before the deletion starts; from then on the sheet's busy state
          // shows what is going on.
          setAsking(false)
          deleteProduct(id, { record: () => readAgain(record), form: () => readAgain(form) })
        }}
      >
        This cannot be undone.
      </ConfirmDialog>
    </OptionsSheet>
  )
}
