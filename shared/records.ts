// The lists, rows and single records that both back ends answer, as shared/requests/ describes them.

import type { counted } from './requests/common.ts'
import type { RecordSummary } from './requests/records.ts'
import type { Read } from './requests/shapes.ts'

export type { RecordDomain } from './area-access.ts'
export type { ContactPage, ContactSummary } from './requests/contacts.ts'
export type { StockMovementRow } from './requests/products.ts'
export type {
  GlobalSearchResult,
  LineItem,
  PurchaseInvoiceSummary,
  RecordActions,
  RecordDetail,
  RecordField,
  RecordSummary,
} from './requests/records.ts'

export interface RecordPage<Row = RecordSummary> extends Read<typeof counted> {
  records: Row[]
}

/** What a record is called wherever people read it. Requests and addresses name its id. */
export const numberOf = ({ id, number }: Pick<RecordSummary, 'id' | 'number'>): string => number || id
