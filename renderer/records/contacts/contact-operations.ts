import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { ContactKind } from '../../../shared/contact-access.ts'
import type { ContactSummary, RecordDetail } from '../../../shared/records.ts'
import { useOneRun } from '../../kit/index.ts'
import { archiveRecord, deleteBusinessContact, refreshAfterContactDelete } from '../../record-frame/index.ts'

/** An older server tells only whether a supplier is disabled. */
export const isArchived = ({ archived, disabled }: ContactSummary): boolean | undefined => archived ?? disabled

type Operation = 'archive' | 'delete'
/** Reads what the operation rests on once more. */
type Revalidate = () => Promise<RecordDetail>

/** Archives, restores and deletes contacts of one list, one at a time. `onDone` takes away what shows the contact. */
export const useContactOperations = (kind: ContactKind, onDone: () => void) => {
  const client = useQueryClient()
  const { running, failure, forget, run } = useOneRun('Orvanta could not complete this action.')
  const [operation, setOperation] = useState<Operation | null>(null)

  const start = (name: Operation, { id }: ContactSummary, work: () => Promise<unknown>) => {
    if (running) return
    setOperation(name)
    void run(async () => {
      await work()
      // Before the cache forgets it: nothing may read a contact again that is gone.
      flushSync(onDone)
      refreshAfterContactDelete(client, kind, id)
    })
  }
  return {
    running: running ? operation : null,
    failure,
    forget,
    remove: (contact: ContactSummary, revalidate: Revalidate) =>
      start('delete', contact, async () => {
        const { actions } = await revalidate()
        if (actions.canDelete !== true) throw new Error('Delete permission is no longer available.')
        await deleteBusinessContact(kind, contact.id)
      }),
    changeArchive: (contact: ContactSummary, revalidate: Revalidate) =>
      start('archive', contact, async () =>
        archiveRecord('supplier', contact.id, isArchived(contact) !== true, await revalidate()),
      ),
  }
}
export type ContactOperations = ReturnType<typeof useContactOperations>
