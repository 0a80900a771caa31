// The figures that the dashboard must show, panel by panel, added up from the records of the business alone. They are
// those of the first company, for an account that may see all of it.

import type { Book } from '../local-services/business/book.ts'
import { type Document, lineQuantityOf, type Purchase, type Sale } from '../local-services/business/records.ts'

/**
 * Both days belong to the period. They are written year first with leading zeros, so comparing
 * them as text gives the order of time.
 */
export interface Period {
  from: string
  to: string
}

const DAY = 86_400_000

/**
 * A day without a time is read as UTC and written back in UTC, so changes to summer time do not
 * shift the result. A negative count goes back.
 */
export const daysFrom = (day: string, count: number): string =>
  new Date(Date.parse(day) + count * DAY).toISOString().slice(0, 10)

const digits = (value: number, options?: Intl.NumberFormatOptions) => value.toLocaleString('en-US', options)
/**
 * Amounts are whole hundredths: 123456 becomes AED 1,234.56.
 */
const money = (minor: number) => `AED ${digits(minor / 100, { minimumFractionDigits: 2 })}`
/**
 * Below 100,000 in either direction the tile shows whole units, from there on a compact form:
 * 12345678 hundredths become AED 123.5K.
 */
const short = (minor: number) =>
  Math.abs(minor) < 10_000_000
    ? `AED ${digits(minor / 100, { maximumFractionDigits: 0 })}`
    : `AED ${digits(minor / 100, { notation: 'compact', maximumFractionDigits: 1 })}`
/**
 * Gives a list so that callers can spread it: with nothing to divide by, the figure is absent and
 * not 0%.
 */
const share = (part: number, whole: number, places: number) =>
  whole === 0 ? [] : [`${((part / whole) * 100).toFixed(places)}%`]

const sum = <T>(list: readonly T[], value: (one: T) => number) => list.reduce((total, one) => total + value(one), 0)

/** The largest sums with their names. */
const largest = <T>(
  count: number,
  list: readonly T[],
  nameOf: (one: T) => string,
  value: (one: T) => number,
  write: (sum: number) => string,
) => {
  // Sums are kept by name, so records with the same name fall together. The sort is stable, and
  // equal sums stay in the order in which their names first appeared.
  const sums = new Map<string, number>()
  for (const one of list) sums.set(nameOf(one), (sums.get(nameOf(one)) ?? 0) + value(one))
  const sorted = [...sums].sort((left, right) => right[1] - left[1]).slice(0, count)
  // Names and sums alternate in one flat list, in the order in which the panel is read.
  return sorted.flatMap(([name, total]) => [name, write(total)])
}

/**
 * Every figure of a period starts here. Drafts and other companies are left out, and a record
 * without a draft field counts as final.
 */
const recordsOf = (book: Book, { from, to }: Period) => {
  const within = <T extends { companyId: number; date: string; draft?: boolean }>(records: T[]) =>
    records.filter(one => one.companyId === book.companies[0]?.id && !one.draft && one.date >= from && one.date <= to)
  const sales = within(book.sales)
  const purchases = within(book.purchases)
  const expenses = within(book.expenses)
  const payments = within(book.payments)
  const revenue = sum(sales, one => one.total)
  const cost = sum(sales, one => sum(one.lines, line => line.cost))
  const spent = sum(expenses, one => one.total)
  // Profit uses the cost noted on the lines of the sales, not the purchases of the period. With
  // sales of 1,000, cost of 600 and expenses of 150, gross is 400 and net 250, whatever was
  // bought.
  return {
    sales,
    purchases,
    expenses,
    payments,
    revenue,
    cost,
    spent,
    bought: sum(purchases, one => one.total),
    gross: revenue - cost,
    net: revenue - cost - spent,
    moneyIn: sum(payments, one => (one.direction === 'in' ? one.amount : 0)),
    moneyOut: sum(payments, one => (one.direction === 'out' ? one.amount : 0)),
  }
}
type Sums = ReturnType<typeof recordsOf>

/** What came in, went out and was there at the end of each hour, day or month. */
const courseOf = ({ payments }: Sums, { from, to }: Period, start: number) => {
  const days = (Date.parse(to) - Date.parse(from)) / DAY + 1
  // The labels are beginnings of “date time”: one day gives hours such as 09, up to 31 days give
  // dates, and longer periods give months. Over 41 days many labels repeat, and the Set below
  // keeps one of each.
  const labels =
    days === 1
      ? Array.from({ length: 24 }, (_, hour) => `${from} ${String(hour).padStart(2, '0')}`)
      : Array.from({ length: days }, (_, day) => daysFrom(from, day).slice(0, days <= 31 ? 10 : 7))
  // The balance is carried from one label to the next, so the labels have to be in order of time.
  // It starts with what was there before the period.
  let balance = start
  return [...new Set(labels)].map(label => {
    // The label is compared with the beginning of date and time, so one test fits hours, days and
    // months alike.
    const there = payments.filter(({ date, time }) => `${date} ${time}`.startsWith(label))
    const flow = (direction: string) => sum(there, one => (one.direction === direction ? one.amount : 0))
    balance += flow('in') - flow('out')
    return { flows: [money(flow('in')), money(flow('out'))], balance: money(balance) }
  })
}

export const panelFigures = (book: Book, period: Period, backend: 'erpnext' | 'vyn') => {
  const { from, to } = period
  const isPos = backend === 'vyn'
  const length = (Date.parse(to) - Date.parse(from)) / DAY + 1
  const now = recordsOf(book, period)
  // The period before has the same length and ends the day before this one begins: ten days are
  // compared with the ten days preceding them.
  const before = recordsOf(book, { from: daysFrom(from, -length), to: daysFrom(from, -1) })

  const tile = (figure: 'moneyIn' | 'moneyOut' | 'revenue' | 'bought' | 'gross' | 'net', ...more: string[]) => {
    // Dividing by the absolute value keeps the direction right after a loss: from -200 to -100 is
    // +50%. A former sum of 0 gives no finite number, and a change below 0.05 would read 0.0%, so
    // neither is shown.
    const change = ((now[figure] - before[figure]) / Math.abs(before[figure])) * 100
    // The POS service compares no payments with those before.
    const compared = !(isPos && figure.startsWith('money')) && Number.isFinite(change) && Math.abs(change) >= 0.05
    return [short(now[figure]), ...(compared ? [`${Math.abs(change).toFixed(1)}%`] : []), ...more]
  }

  const past = recordsOf(book, { from: '', to }).payments
  // A balance starts with the opening sum of the account and takes in payments up to the end of
  // the period, not just those within it. A missing opening sum counts as 0.
  const held = (account: 'cash' | 'bank') =>
    (book.companies[0]?.[account === 'cash' ? 'openingCash' : 'openingBank'] ?? 0) +
    sum(past, one => (one.account !== account ? 0 : one.direction === 'in' ? one.amount : -one.amount))
  const moved = now.moneyIn - now.moneyOut
  // The POS shows what moved in the period, a workspace what it holds. Taking the movement off
  // gives the start of the chart: with 900 held and 200 moved it starts at 700 and ends at 900;
  // for the POS it starts at 0.
  const balance = isPos ? moved : held('cash') + held('bank')
  // Nor does it know hours.
  const course = isPos && length === 1 ? [] : courseOf(now, period, balance - moved)
  // For a single day the POS leaves out the amounts behind the profit, unless revenue, cost and
  // net are all zero. A workspace gives them for any period.
  const profitTold = !isPos || length > 1 || [now.revenue, now.cost, now.net].every(figure => figure === 0)
  const position = [money(balance), ...(isPos ? [] : [money(held('bank')), money(held('cash'))])]

  // Adds up what is still unpaid. A document without a due date counts as due on its own date, and
  // without a condition all documents are taken.
  const open = (list: readonly (Document & { dueDate?: string })[], isWanted: (due: string) => boolean = () => true) =>
    money(sum(list, one => (isWanted(one.dueDate ?? one.date) ? one.total - one.paid : 0)))
  // What is due today is not late yet; the invoices have a figure of their own for it.
  const late = (due: string) => due < book.today
  const settled = (list: readonly Document[]) => {
    const total = sum(list, one => one.total)
    const paid = sum(list, one => one.paid)
    return { paid: money(paid), total: money(total), share: share(paid, total, 0) }
  }
  const [invoices, bills, claims] = [settled(now.sales), settled(now.purchases), settled(now.expenses)]

  // Ranked by quantity and not by money, over the lines of all documents together.
  const goods = (count: number, documents: readonly (Sale | Purchase)[]) =>
    largest(
      count,
      documents.flatMap(({ lines }) => lines),
      line => book.itemName(line.variantId),
      lineQuantityOf,
      quantity => digits(quantity),
    )
  // The parameter is typed never so that one function accepts callbacks for sales as well as for
  // purchases; the casts at both ends belong together.
  const contacts = (list: readonly Document[], contactOf: (one: never) => number) =>
    largest(
      5,
      list,
      one => book.contactName(contactOf(one as never)),
      one => one.total,
      money,
    )

  // Stock is what all movements add up to, whatever the chosen period, so these figures stay the
  // same when the filter changes.
  const stock = book.products
    .filter(one => one.companyId === book.companies[0]?.id && !one.archived)
    .map(product => ({
      ...product,
      left: sum(
        book.movements.flatMap(({ lines }) => lines),
        line => (line.productId === product.id ? line.quantity : 0),
      ),
    }))
  const tracked = stock.filter(one => one.tracksStock)
  // With a reorder level of 5, a product with 5 left is low and one with 6 is not. One with 0 is
  // not low either, as it is counted among those that have run out.
  const low = tracked.filter(one => one.left > 0 && one.left <= one.reorderLevel)

  // The four kinds of record get a common party and total, so they can be sorted together, newest
  // first by date and time as text.
  const newest = [
    ...now.sales.map(one => ({ ...one, party: book.contactName(one.customerId) })),
    ...now.purchases.map(one => ({ ...one, party: book.contactName(one.supplierId) })),
    ...now.expenses.map(one => ({ ...one, party: book.staffName(one.staffId) })),
    ...now.payments.map(one => ({ ...one, party: book.partyName(one), total: one.amount })),
  ].sort((left, right) => `${right.date} ${right.time}`.localeCompare(`${left.date} ${left.time}`))

  const kinds = largest(
    99,
    now.expenses.flatMap(({ lines }) => lines),
    line => line.type,
    line => line.amount,
    money,
  )

  // The keys are the headings on the page, and the figures stand in reading order. An empty list
  // demands a panel without figures, while a key left out demands nothing, as with the reorder
  // alerts of the POS. The balances are apart because they replace the flows in the chart only
  // after a click.
  return {
    balances: [...position, ...course.map(one => one.balance)],
    panels: {
      'MONEY IN': tile('moneyIn'),
      'MONEY OUT': tile('moneyOut'),
      'NET SALES': tile('revenue'),
      PURCHASES: tile('bought'),
      [isPos ? 'NET CASH MOVEMENT' : 'NET POSITION']: [short(balance)],
      Cashflow: [...position, ...course.flatMap(one => one.flows)],
      'GROSS PROFIT': tile('gross', ...(profitTold ? [money(now.revenue), money(now.cost)] : [])),
      'NET PROFIT': tile('net', ...(profitTold ? [money(now.spent)] : [])),
      'GROSS PROFIT MARGIN': share(now.gross, now.revenue, 1),
      'NET PROFIT MARGIN': share(now.net, now.revenue, 1),
      'Invoice Payments': [
        ...[invoices.paid, invoices.total, ...invoices.share],
        ...(isPos
          ? [open(now.sales)]
          : [
              open(now.sales, due => due > book.today),
              open(now.sales, due => due === book.today),
              open(now.sales, late),
            ]),
      ],
      [isPos ? 'Expenses' : 'Expense claims']: [claims.total, ...claims.share, claims.paid, open(now.expenses)],
      'Purchase payments': [
        ...[bills.total, ...bills.share, bills.paid, open(now.purchases)],
        ...(isPos ? [] : [open(now.purchases, due => !late(due)), open(now.purchases, late)]),
      ],
      'Profit overview': [now.net, now.revenue, now.cost, now.gross, now.spent].map(money),
      // The POS service tells nothing of these.
      'Trending Products': isPos ? [] : goods(6, now.sales),
      'Top customers': isPos ? [] : contacts(now.sales, ({ customerId }: Sale) => customerId),
      'Top suppliers': isPos ? [] : contacts(now.purchases, ({ supplierId }: Purchase) => supplierId),
      'Most purchased': isPos ? [] : goods(5, now.purchases),
      'Recent transactions': isPos ? [] : newest.slice(0, 5).flatMap(({ party, total }) => [party, money(total)]),
      'Stock overview': isPos
        ? []
        : [stock.length, low.length, tracked.filter(one => one.left <= 0).length].map(count => digits(count)),
      ...(isPos ? {} : { 'Stock Reorder Alerts': low.slice(0, 6).map(one => digits(one.left)) }),
    },
    /** The total, then each kind with its amount. The shares between them must add up to a whole. */
    expenses: now.expenses.length > 0 ? [money(now.spent), ...kinds] : [],
  }
}
