// Lists, single records, the search and figures of the service in the shapes that the screens read.

import { type Endpoints, reads } from '../endpoints.ts'
import { contactList } from './contacts.ts'
import { recordDetail } from './detail.ts'
import { recordPerformance } from './performance.ts'
import { purchaseSummary } from './procurement.ts'
import { listRecords } from './records.ts'
import { globalSearch } from './search.ts'
import { productStockHistory } from './stock-history.ts'

export const readEndpoints: Endpoints = reads({
  contact_list: contactList,
  global_search: globalSearch,
  list_records: listRecords,
  product_stock_history: productStockHistory,
  purchase_invoice_summary: purchaseSummary,
  record_detail: recordDetail,
  record_performance: recordPerformance,
})
