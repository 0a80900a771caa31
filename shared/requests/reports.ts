import { anything, block, each, figure, having, id, ifReadable, marked, maybe, rowsOf, words } from './answers.ts'
import { counted, inPeriod, name, noDates, paged, reportPaging } from './common.ts'
import { absent, either, isoDate, type Members, type Of, oneOf, optional, record, type Shape } from './shapes.ts'

/** A sales report covers either a period or one shift of one day. */
const report = <M extends Members>(members: M) =>
  either(
    'shift',
    inPeriod({ ...members, company: optional(name), shift: absent, business_date: absent }),
    record({ ...members, ...noDates, company: name, shift: name, business_date: isoDate }),
  )

// --- Answers ---

const shiftWindow = having({ mode: oneOf('shift'), shift: words, start: words, end: words })
/** Whatever is no shift covers days. */
const rangeWindow = having({ mode: { read: () => 'range' as const }, from: words, to: words })
/** The window that the site applied. */
type ReportWindow = Of<typeof shiftWindow> | Of<typeof rangeWindow>
const window: Shape<ReportWindow> = {
  read: value => (having({ mode: anything }).read(value).mode === 'shift' ? shiftWindow : rangeWindow).read(value),
}

/** `untimedInvoices`: how many had no time of their own. */
const common = { currency: words, window: ifReadable(window), untimedInvoices: figure }

const productsSold = paged(
  'rows',
  having({
    ...common,
    /** Not all that is sold has a code. */
    rows: rowsOf(having({ itemCode: words, itemName: words, uom: words, qtySold: figure, revenue: figure })),
    /** Of the whole window, as `totals` too. */
    ...counted,
    totals: block({ distinctItems: figure, qtySold: figure, revenue: figure }),
  }),
)
export type ProductsSoldReport = Of<typeof productsSold>

const salesPeople = having({
  ...common,
  rows: rowsOf(
    having({
      rank: figure,
      personId: words,
      personName: words,
      /** "owner": nobody was named on the invoices, so they count for whoever recorded them. */
      source: words,
      totalSales: figure,
      totalAmount: figure,
      avgSale: figure,
      sharePercent: figure,
    }),
  ),
  totals: block({ people: figure, totalSales: figure, totalAmount: figure }),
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
