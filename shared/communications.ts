// Mail as the assistant's service keeps it: what was received and sent, and the Outbox with what was written.

import type { InvoiceDoctype } from './document-pdf.ts'

export interface MailAddress {
  name: string | null
  email: string
}

export interface CommunicationAttachment {
  id: string
  name: string
  mimeType: string
  size: number
  sha256: string
}

export const outboxStates = ['draft', 'queued', 'sending', 'sent', 'failed', 'uncertain', 'cancelled'] as const

/** One message. Dates are as they were written, and may be in any form. */
export interface CommunicationRecord {
  id: string
  accountKey: string
  subject: string
  bodyText: string
  /** In the Outbox one of its states. */
  status: string
  direction: 'incoming' | 'outgoing'
  assistantRole: 'sales' | 'accounting'
  from: MailAddress[]
  to: MailAddress[]
  cc: MailAddress[]
  bcc: MailAddress[]
  attachments: CommunicationAttachment[]
  createdAt: string | null
  sentAt: string | null
  failedAt: string | null
  cancelledAt: string | null
  providerMessageId: string | null
  messageIdHeader: string | null
  sentCopyStatus: string | null
  attemptCount: number | null
  /** The ERPNext document that the message belongs to, and the host of its site. */
  nativeReference: { doctype: string; name: string; site: string } | null
  entityType: string | null
  entityId: number | null
  transactionType: string | null
  /** False when its texts or lists were too long, or named what can't be read. */
  isWhole: boolean
}

export type CommunicationKind = 'communications' | 'outbox'

export interface CommunicationPage {
  records: CommunicationRecord[]
  /** How many messages of the page can't be shown. */
  leftOut: number
  /** Null on the last page. */
  nextCursor: string | null
}

/** A mail account that the assistant may use. */
export interface CommunicationAccount {
  key: string
  label: string
  address: string
  provider: string
  source: string
  status: string
  canSend: boolean
  canRead: boolean
  capabilities: string[]
}

/** Whether an ERPNext workspace has a mailbox of its own, and by which codes it says why not. */
export interface NativeMailStatus {
  available: boolean
  code: string | null
  reason: string | null
}

export interface CommunicationAccounts {
  accounts: CommunicationAccount[]
  native: NativeMailStatus | null
}

/** The record whose mail is wanted. Only contacts have a kind, and they need it. */
export interface CommunicationTarget {
  domain: 'contacts' | 'inventory' | 'sales' | 'purchases'
  name: string
  contactKind?: 'customer' | 'supplier'
}

/** One page of what was received and sent, or of the Outbox. Without a target: of all records. */
export interface CommunicationHistoryQuery {
  kind: CommunicationKind
  target?: CommunicationTarget
  assistantRole?: CommunicationRecord['assistantRole']
  /** The `nextCursor` of the page before. */
  cursor?: string
}

/** The most that the texts of such an e-mail may have, in UTF-16 units. */
export const documentEmailLimits = { recipient: 254, subject: 400, message: 20_000 } as const

/** An e-mail about an invoice, with the previewed PDF attached. It is saved in the Outbox, not sent. */
export interface DocumentEmailDraftRequest {
  doctype: InvoiceDoctype
  name: string
  previewId: string
  accountKey: string
  recipient: string
  subject: string
  message: string
  /** The same for every try to save the same e-mail. */
  idempotencyKey: string
}
