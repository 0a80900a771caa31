// The lists, rows and single records that both back ends answer in the same shapes.

import type { ContactKind } from './contact-access.ts'

export interface RecordPage<Row = RecordSummary> {
  records: Row[]
  /** All that match, not only those of this page. Not every server counts them. */
  total?: number
  page?: number
  pageSize?: number
  /** There are as many as were asked for, so more may follow. */
  full?: boolean
}

interface ArchiveActions {
  canArchive: boolean
  canRestore: boolean
}

/** A record that people may know by another number than its id, such as the one on a printed invoice. */
interface Numbered {
  id: string
  number?: string
}

/** What a record is called wherever people read it. Requests and addresses name its id. */
export const numberOf = ({ id, number }: Numbered): string => number || id

export interface RecordSummary extends Numbered {
  title: string
  subtitle: string
  /** A day, or empty. */
  date?: string
  status: string
  amount?: number
  quantity?: number
  archived?: boolean
  actions?: ArchiveActions
  currency?: string
  metadata?: Record<string, string | number>
  /** The address of a picture. */
  image?: string
}

export interface ContactSummary {
  id: string
  kind: ContactKind
  name: string
  email?: string
  phone?: string
  address?: string
  taxId?: string
  balance: number
  currency: string
  /** The address of a picture. */
  image?: string
  disabled?: boolean
  /** Suppliers only. */
  archived?: boolean
  actions?: ArchiveActions
}

export interface ContactPage extends RecordPage<ContactSummary> {
  currency: string
}

export type RecordDomain =
  'contacts' | 'inventory' | 'sales' | 'purchases' | 'expenses' | 'wallet' | 'projects' | 'settings'

export interface GlobalSearchResult {
  id: string
  /** A `RecordDomain`, or one that has no page here. */
  domain: string
  doctype: string
  title: string
  subtitle: string
}

export interface RecordField {
  field: string
  label: string
  value: string | number | boolean
  type: 'Data' | 'Date' | 'Currency' | 'Float' | 'Int' | 'Check'
  /** On "Currency" fields only. */
  currency?: string
}

export interface RecordActions extends Partial<ArchiveActions> {
  canEdit: boolean
  canDelete: boolean
  canSubmit: boolean
  canPrint: boolean
  canEmail?: boolean
  canWhatsApp?: boolean
  canRecordPayment?: boolean
}

export type LineItem = Record<string, string | number | boolean>

export interface RecordDetail extends Numbered {
  domain: string
  doctype: string
  title: string
  status: string
  /** 0 draft, 1 submitted. */
  docstatus?: number
  currency: string
  fields: RecordField[]
  /** The keys of the first row are the columns, in their order. */
  lineItems: LineItem[]
  metadata?: Record<string, unknown>
  actions: RecordActions
}

export interface PurchaseInvoiceSummary {
  currency: string
  paid: number
  due: number
  overdue: number
  total: number
}

export interface StockMovementRow {
  id: string
  date: string
  time: string
  voucherType: string
  voucherNo: string
  /** The signed change. */
  quantity: number
  balance: number
  valuationRate: number
  warehouse: string
}
