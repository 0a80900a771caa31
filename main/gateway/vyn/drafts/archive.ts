/*
 * Archives or restores a supplier or product in three steps: it reads the record, checks that the
 * user may make this change, then writes it with the revision or version that was just read. Both
 * handlers share setArchived and hand it an Archive, which holds what differs: the path, the fence
 * and how an answer tells its state. Success is reported only when the answer to the write shows
 * the same id and the requested state.
 */
import type { Fields } from '../../../../shared/checks.ts'
import type { Asks } from '../../../../shared/requests/index.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { archiveActions, nativeRecord, positiveId, text } from '../readers.ts'
import type { VynTransport } from '../transport.ts'

interface Archive {
  path: '/suppliers' | '/products'
  /** What the record is known by to be the one that was read, so that nobody's change is overwritten. */
  fence: (stored: Fields) => Fields
  /** Nothing when the record doesn't tell. */
  isArchived: (record: Fields) => boolean | undefined
}

const refusal = (reason: string) => new VynCapabilityError('archive changes', reason)

const setArchived = async (
  vyn: VynTransport,
  { name, archived }: Asks<'set_product_archived'>,
  { path, fence, isArchived }: Archive,
): Promise<{ id: string; archived: boolean }> => {
  if (typeof archived !== 'boolean') throw refusal('a valid record and archive state are required')
  const number = positiveId(name, 'archive changes')
  const id = String(number)
  const address = `${path}/${number}` as const
  const stored = nativeRecord(await vyn.send('GET', address))
  const { canArchive, canRestore } = archiveActions(stored)
  // The answer must carry the id that was asked for. Which right counts depends on the direction:
  // archiving needs canArchive, restoring needs canRestore.
  if (text(stored.id) !== id || !(archived ? canArchive : canRestore))
    throw refusal('this record cannot be archived or restored with your current permissions')
  const body = { archived, ...fence(stored) }
  const changed = nativeRecord(await vyn.send('PUT', `${address}/archive`, { body }))
  if (text(changed.id) !== id || isArchived(changed) !== archived)
    throw refusal('the server did not confirm the requested archive state; refresh the list before retrying')
  return { id, archived }
}

const suppliers: Archive = {
  path: '/suppliers',
  fence({ revision }) {
    // Revision 0 passes, while '3' as text, 1.5 or a negative number is refused before the write.
    if (typeof revision !== 'number' || !Number.isSafeInteger(revision) || revision < 0)
      throw refusal('the supplier does not carry a current revision')
    return { base_revision: revision }
  },
  // Inactive gives true and active gives false, whatever their case. Suspended gives undefined,
  // which equals neither state and so makes setArchived refuse.
  isArchived: ({ status }) => ({ active: false, inactive: true })[text(status).toLowerCase()],
}

const products: Archive = {
  path: '/products',
  fence({ version }) {
    const current = text(version)
    if (!/^[0-9a-f]{64}$/i.test(current)) throw refusal('the product does not carry a current version')
    return { base_version: current }
  },
  isArchived: ({ active }) => (typeof active === 'boolean' ? !active : undefined),
}

export const setContactArchived: EndpointHandler<'set_contact_archived'> = async (vyn, values) => {
  if (values.kind !== 'supplier') throw refusal('a valid record and archive state are required')
  return setArchived(vyn, values, suppliers)
}

export const setProductArchived: EndpointHandler<'set_product_archived'> = async (vyn, values) =>
  setArchived(vyn, values, products)
