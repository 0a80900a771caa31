// The business's mail, as the assistant keeps it for each of its people: what came and went, and the Outbox.

import { type Account, may } from '../contract.ts'
import type { World } from '../world.ts'
import { firstMail } from './mail-beginning.ts'
import { type Attachment, channelOf, type Owner } from './records.ts'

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
const mailboxesOf = ({ person, service }: Owner, account: Account): Mailbox[] => {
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

export class MailStore {
  private readonly kept = new Map<string, Mail[]>()

  constructor(private readonly world: World) {}

  mailboxes(owner: Owner): Mailbox[] {
    return mailboxesOf(owner, this.world.account(owner.person, owner.service))
  }

  /** The newest first. */
  of(owner: Owner): Mail[] {
    const key = channelOf(owner)
    const mail = this.kept.get(key) ?? firstMail(this.world, owner, this.mailboxes(owner))
    this.kept.set(key, mail)
    return mail
  }

  add(owner: Owner, mail: Mail): void {
    this.of(owner).unshift(mail)
  }
}
