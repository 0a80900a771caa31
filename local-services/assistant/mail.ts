// The business's mail, as the assistant keeps it for each of its people: what came and went, and the Outbox.

import { type Account, may } from '../contract.ts'
import type { Attachment, Owner } from './records.ts'

type AssistantRole = 'sales' | 'accounting'

/** The record that a message belongs to, by the names that each service has for it. */
export interface MailLink {
  doctype: string
  key: string
  entity: 'customer' | 'supplier' | 'item' | 'invoice'
  id: number
  transaction?: 'sell' | 'purchase'
}

export interface Mail {
  id: string
  accountKey: string
  role: AssistantRole
  direction: 'incoming' | 'outgoing'
  status: string
  subject: string
  body: string
  from: MailAddress[]
  to: MailAddress[]
  cc?: MailAddress[]
  attachments: Attachment[]
  createdAt: string
  sentAt: string | null
  failedAt: string | null
  cancelledAt?: string
  link: MailLink | null
  /** Written here; it stays in the Outbox when it is sent. */
  outbox: boolean
}

interface MailAddress {
  name: string
  email: string
}

export interface Mailbox {
  key: string
  role: AssistantRole
  label: string
  address: string
  canSend: boolean
  /** Of the workspace itself. */
  isNative: boolean
}

/** A workspace sends from mailboxes of its own. A POS business has only what its people let the assistant read. */
export const mailboxesOf = ({ person, service }: Owner, account: Account): Mailbox[] => {
  const domain = person.email.split('@')[1] ?? ''
  const own = { role: 'sales' as const, label: person.fullName, address: person.email, canSend: false }
  if (service === 'pos') return [{ ...own, key: 'own', isNative: false }]
  const shared = (role: AssistantRole, label: string): Mailbox => ({
    ...{ key: `native:${role}`, role, label },
    ...{ address: `${role}@${domain}`, canSend: true, isNative: true },
  })
  if (!may(account, 'purchases')) return []
  return [shared('sales', 'Sales'), shared('accounting', 'Accounting'), { ...own, key: 'native:own', isNative: true }]
}
