import { amount, each, having, id, listOf, marked, maybe, words } from './answers.ts'
import { inPeriod, name, noDates, reportPaging } from './common.ts'
import { absent, either, isoDate, type Members, type Of, oneOf, optional, record, type Shape } from './shapes.ts'

/** A sales report covers either a period or one shift of one day. */
const report = <M extends Members>(members: M) =>
  either(
    'shift',
    inPeriod({ ...members, company: optional(name), shift: absent, business_date: absent }),
    record({ ...members, ...noDates, company: name, shift: name, business_date: isoDate }),
  )

// --- Answers ---

/** The window that the site applied. */
type ReportWindow =
  { mode: 'shift'; shift: string; start: string; end: string } | { mode: 'range'; from: string; to: string }

const shiftWindow = having({ mode: oneOf('shift'), shift: words, start: words, end: words })
const rangeWindow = having({ mode: oneOf('range'), from: words, to: words })
const window: Shape<ReportWindow> = {
  read: value => (having({ mode: words }).read(value).mode === 'shift' ? shiftWindow : rangeWindow).read(value),
}

/** `untimedInvoices`: how many had no time of their own. */
const common = { currency: words, window, untimedInvoices: amount }

const productsSold = having({
  ...common,
  rows: listOf(having({ itemCode: id, itemName: words, uom: words, qtySold: amount, revenue: amount })),
  /** Of the whole window, as `totals` too. */
  total: amount,
  page: amount,
  pageSize: amount,
  totals: having({ distinctItems: amount, qtySold: amount, revenue: amount }),
})
export type ProductsSoldReport = Of<typeof productsSold>

const salesPeople = having({
  ...common,
  rows: listOf(
    having({
      rank: amount,
      personId: words,
      personName: words,
      /** "owner": nobody was named on the invoices, so they count for whoever recorded them. */
      source: words,
      totalSales: amount,
      totalAmount: amount,
      avgSale: amount,
      sharePercent: amount,
    }),
  ),
  totals: having({ people: amount, totalSales: amount, totalAmount: amount }),
})
export type SalesPersonReport = Of<typeof salesPeople>

const shifts = having({
  available: marked,
  shifts: each(
    having({
      id,
      name: words,
      startTime: words,
      endTime: words,
      spansMidnight: marked,
      currentBusinessDate: words,
    }),
  ),
  defaultShift: maybe(words),
})
export type ReportShiftOptions = Of<typeof shifts>

export const reportRequests = {
  products_sold: { asks: report(reportPaging), gives: productsSold },
  sales_person_performance: { asks: report({}), gives: salesPeople },
  shift_options: { asks: record({ company: name }), gives: shifts },
}
