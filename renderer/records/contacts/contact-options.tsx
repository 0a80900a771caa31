/*
 * Offers what may be done with one contact: view, invoice, edit, archive or restore, and delete.
 * An option that changes something needs both the route's right and a yes from the server, which
 * is asked when the sheet opens. Archiving starts at once, deleting after a confirmation, and both
 * go through the caller's `changes` with a function that reads the record again. The options that
 * lead elsewhere close the sheet and navigate.
 */
import { useQuery } from '@tanstack/react-query'
import { Archive, ArchiveRestore, FilePlus2, PanelRight, Pencil, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { ContactKind } from '../../../shared/contact-access.ts'
import type { ContactSummary } from '../../../shared/records.ts'
import { ConfirmDialog, Notice, RetryButton } from '../../kit/index.ts'
import {
  knownOption,
  OptionsSheet,
  type RecordChanges,
  readAgain,
  recordDetailQuery,
  useReadSinceOpened,
} from '../../record-frame/index.ts'
import { displayName, navigate, pathSegment } from '../../shell/index.ts'
import { ContactName } from './contact-name.tsx'
import { contactFormQuery, isArchived } from './contact-queries.ts'

/**
 * What the route allows. It can withhold an option, but for editing, deleting and archiving it
 * isn't enough by itself.
 */
export interface ContactRouteRights {
  canEdit: boolean
  canAddToInvoice: boolean
  canDelete: boolean
  canArchive: boolean
}

/** What can be done with one contact of the list. It is created anew for each opening. */
export const ContactOptions = ({
  kind,
  contact,
  rights: { canEdit, canAddToInvoice, canDelete, canArchive },
  changes: { running, failure, deleteContact, archive },
  onClose,
}: {
  kind: ContactKind
  contact: ContactSummary
  rights: ContactRouteRights
  changes: RecordChanges
  onClose: () => void
}) => {
  const { id } = contact
  const name = displayName(contact.name)
  // Unknown counts as active, so such a supplier is offered archiving and not restoring.
  const archived = isArchived(contact) === true
  const mayChange = canDelete || canArchive
  // The change that a deletion brings about must not have the dead contact read again.
  const alive = running !== 'delete'
  // Rights may have changed since the record was cached, so it counts as stale at once and is read
  // on opening. Without a right to delete or archive nothing here needs it.
  const record = useQuery({
    ...recordDetailQuery({ domain: 'contacts', contactKind: kind, id }),
    enabled: mayChange && alive,
    staleTime: 0,
  })
  const editor = useQuery({ ...contactFormQuery(kind, id), enabled: canEdit && alive })
  const { since, settled } = useReadSinceOpened(record)
  // Until the reading has settled, all three are undefined and the offers below come out false.
  const { doctype, actions, id: readId } = (settled && record.data) || {}

  const offersDelete = canDelete && actions?.canDelete === true
  // The server's right depends on the direction: an archived supplier needs `canRestore`, an
  // active one `canArchive`. The id and doctype must match too, so that an answer about another
  // record opens nothing.
  const offersArchive =
    kind === 'supplier' &&
    canArchive &&
    readId === id &&
    doctype === 'Supplier' &&
    actions?.[archived ? 'canRestore' : 'canArchive'] === true

  // Whether the confirmation is open. It also keeps the Delete option in place while its right is
  // being read again.
  const [asking, setAsking] = useState(false)
  // What is asked stays while the right to it is read again: the answer looks once more.
  if (asking && !(canDelete && since && record.data?.actions.canDelete === true)) setAsking(false)

  // Returns the handler instead of navigating, so it can be called while the options are being
  // listed.
  const leadTo = (path: string) => () => {
    onClose()
    navigate(path)
  }

  const path = `/contacts/${kind}/${pathSegment(id)}`
  return (
    <OptionsSheet
      name={name}
      head={<ContactName contact={contact}>Options</ContactName>}
      closeLabel="Close contact options"
      busy={running !== null}
      onClose={onClose}
      options={[
        { label: 'View details', icon: PanelRight, onSelect: leadTo(path) },
        ...knownOption(kind === 'customer' && canAddToInvoice, false, {
          label: 'Add to Invoice',
          icon: FilePlus2,
          onSelect: leadTo(`/sales/new/customer/${pathSegment(id)}`),
        }),
        ...knownOption(canEdit && editor.data?.actions?.canEdit === true, editor.isLoading, {
          label: 'Edit',
          icon: Pencil,
          onSelect: leadTo(`${path}/edit`),
        }),
        ...knownOption(offersArchive, kind === 'supplier' && canArchive && record.isFetching, {
          label: archived ? 'Restore supplier' : 'Archive supplier',
          icon: archived ? ArchiveRestore : Archive,
          running: running === 'archive',
          // The third argument is the state wanted: true archives an active supplier, false
          // restores an archived one.
          onSelect: () => archive('supplier', id, !archived, () => readAgain(record)),
        }),
        ...knownOption(offersDelete || asking, canDelete && record.isFetching, {
          label: 'Delete',
          icon: Trash2,
          danger: true,
          running: running === 'delete',
          onSelect: () => setAsking(true),
        }),
      ]}
    >
      {mayChange && record.isError && running === null && (
        <Notice
          tone="danger"
          action={
            <RetryButton
              label={canArchive ? 'Retry actions check' : 'Retry delete check'}
              retry={() => void record.refetch()}
            />
          }
        >
          {canArchive ? 'Available actions could not be checked.' : 'Delete availability could not be checked.'}
        </Notice>
      )}
      {failure && <Notice tone="danger">{failure}</Notice>}
      <ConfirmDialog
        open={asking}
        title="Confirm Contacts Deletion"
        confirm="Confirm"
        danger
        closesBeside
        onClose={() => setAsking(false)}
        onConfirm={() => {
          // The question closes first; from then on the sheet itself shows the deletion running or
          // failing.
          setAsking(false)
          deleteContact(kind, id, () => readAgain(record))
        }}
      >
        Are you sure you want to remove {name} from your contacts
      </ConfirmDialog>
    </OptionsSheet>
  )
}
