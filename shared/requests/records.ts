// The lists of all kinds of records, what is known of one of them, and the search for them.

import { type RecordDomain, recordDomains } from '../area-access.ts'
import {
  amount,
  anything,
  asAsked,
  block,
  cell,
  each,
  figure,
  granted,
  having,
  id,
  maybe,
  named,
  rowsOf,
  words,
  yes,
} from './answers.ts'
import {
  archiving,
  filters,
  inPeriod,
  kind,
  name,
  noDates,
  pageOf,
  paging,
  scope,
  search,
  searched,
  shiftId,
} from './common.ts'
import { isPerformancePeriod } from './periods.ts'
import { absent, either, flag, isoDate, type Of, oneOf, optional, record, type Shape, where } from './shapes.ts'

const listing = { ...paging, search: optional(search) }
const invoice_view = optional(oneOf('paid', 'not_yet_due', 'due', 'all'))
/** What a list may take at most, beside its dates. Each domain below opens the keys that it knows. */
const closed = {
  company: absent,
  warehouse: absent,
  customer: absent,
  shift_id: absent,
  invoice_view: absent,
  archived: absent,
}

const ofKind = <const Kinds extends readonly RecordDomain[]>(...kinds: Kinds) => oneOf(...kinds)

const listed = either(
  'domain',
  inPeriod({ ...closed, ...listing, ...filters, domain: ofKind('sales', 'purchases'), invoice_view }),
  inPeriod({
    ...closed,
    ...listing,
    domain: ofKind('expenses', 'wallet'),
    company: optional(name),
    shift_id: optional(shiftId),
  }),
  record({ ...closed, ...noDates, ...listing, ...scope, domain: ofKind('inventory'), archived: optional(flag) }),
  record({ ...closed, ...noDates, ...listing, domain: ofKind('projects'), company: optional(name) }),
  record({ ...closed, ...noDates, ...listing, domain: ofKind('settings'), invoice_view }),
)

// --- Answers ---

/** A mark among them is a number. */
const plainCell: Shape<string | number> = {
  read(value) {
    const read = cell.read(value)
    return typeof read === 'boolean' ? Number(read) : read
  },
}

const summary = having({
  id,
  /** Where people know it by another one than its id, such as the one on a printed invoice. */
  number: maybe(words),
  title: words,
  subtitle: words,
  /** A day, or empty. */
  date: maybe(words),
  status: words,
  amount: maybe(amount),
  quantity: maybe(amount),
  archived: maybe(yes),
  actions: maybe(archiving),
  currency: maybe(words),
  metadata: maybe(named(plainCell)),
  /** The address of a picture. */
  image: maybe(words),
})
export type RecordSummary = Of<typeof summary>

const found = having({
  id,
  /** A `RecordDomain`, or one that has no page here. */
  domain: words,
  doctype: words,
  title: words,
  subtitle: words,
})
export type GlobalSearchResult = Of<typeof found>

const types = ['Date', 'Currency', 'Float', 'Int', 'Check'] as const
/** A type that the screens don't know is shown as it is. */
const type: Shape<(typeof types)[number] | 'Data'> = {
  read: given => types.find(known => known === given) ?? 'Data',
}

const field = having({
  field: words,
  label: words,
  value: cell,
  type,
  /** On "Currency" fields only. */
  currency: maybe(words),
})
export type RecordField = Of<typeof field>

const actions = block({
  canEdit: granted,
  canDelete: granted,
  canSubmit: granted,
  canPrint: granted,
  canEmail: maybe(granted),
  canWhatsApp: maybe(granted),
  canRecordPayment: maybe(granted),
  canArchive: maybe(granted),
  canRestore: maybe(granted),
})
export type RecordActions = Of<typeof actions>

const lineItem = named(cell)
export type LineItem = Of<typeof lineItem>

const detail = having({
  id,
  number: maybe(words),
  domain: asAsked('domain', words),
  doctype: words,
  title: words,
  status: words,
  /** 0 draft, 1 submitted. */
  docstatus: maybe(amount),
  currency: words,
  fields: each(field),
  /** The keys of the first row are the columns, in their order. */
  lineItems: each(lineItem),
  metadata: anything,
  actions,
})
export type RecordDetail = Of<typeof detail>

const purchaseSummary = having({
  currency: words,
  paid: figure,
  due: figure,
  overdue: figure,
  total: figure,
})
export type PurchaseInvoiceSummary = Of<typeof purchaseSummary>

export const recordRequests = {
  global_search: { asks: record({ query: searched }), gives: rowsOf(found) },
  list_records: { asks: listed, gives: pageOf(summary) },
  purchase_invoice_summary: { asks: inPeriod(filters), gives: purchaseSummary },
  record_detail: {
    asks: where(
      record({ domain: oneOf(...recordDomains), name, contact_kind: optional(kind) }),
      'a kind for contacts alone',
      ({ domain, contact_kind }) => domain === 'contacts' || contact_kind === undefined,
    ),
    gives: detail,
  },
  record_performance: {
    asks: where(
      where(
        record({
          ...scope,
          domain: oneOf('contacts', 'inventory'),
          name,
          contact_kind: optional(kind),
          from: optional(isoDate),
          to: optional(isoDate),
        }),
        'a kind for contacts, and for them alone',
        ({ domain, contact_kind }) => (domain === 'contacts') === (contact_kind !== undefined),
      ),
      'no period, or one of at most a year',
      isPerformancePeriod,
    ),
    // Whoever shows it reads it: half a report would be read as a whole one.
    gives: anything,
  },
}
