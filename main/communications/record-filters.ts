/*
 * Translates the record that a screen points at into the filters of the mail service. One table
 * holds both vocabularies, and the backend decides which of them is used.
 */
import type { CommunicationTarget } from '../../shared/communications.ts'
import type { CommunicationFilters } from '../assistant/index.ts'
import { fail } from './input.ts'

interface RecordNames {
  /** What a workspace calls such a record. */
  doctype: string
  /** What the assistant's service calls one of a Vyn POS business. */
  entity: string
  /**
   * Tells sales from purchases, which share the entity `invoice`.
   */
  transaction?: string
}

const names: Record<'customer' | 'supplier' | Exclude<CommunicationTarget['domain'], 'contacts'>, RecordNames> = {
  customer: { doctype: 'Customer', entity: 'customer' },
  supplier: { doctype: 'Supplier', entity: 'supplier' },
  inventory: { doctype: 'Item', entity: 'item' },
  sales: { doctype: 'Sales Invoice', entity: 'invoice', transaction: 'sell' },
  purchases: { doctype: 'Purchase Invoice', entity: 'invoice', transaction: 'purchase' },
}

const namesOf = ({ domain, contactKind = 'customer' }: CommunicationTarget): RecordNames =>
  names[domain === 'contacts' ? contactKind : domain]

export const recordDoctype = (target: CommunicationTarget): string => namesOf(target).doctype

export const communicationRecordFilters = (
  backend: 'erpnext' | 'vyn',
  target: CommunicationTarget,
): CommunicationFilters => {
  const { name } = target
  const { doctype, entity, transaction } = namesOf(target)
  if (backend !== 'vyn') return { native_doctype: doctype, native_name: name }
  // The name has to be a plain positive number here: `12` passes, while `012`, `0` and `SI-1`
  // don't. Beyond the safe integers, two different ids could become the same number.
  if (!/^[1-9]\d*$/.test(name) || !Number.isSafeInteger(Number(name)))
    return fail('This record cannot be linked to communication history.')
  return { entity_type: entity, entity_id: name, transaction_type: transaction }
}
