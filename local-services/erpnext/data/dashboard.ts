// The dashboard, its activity feed, and the sales and purchase reports.

import { seesPlace } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { addDays } from '../../business/days.ts'
import {
  axisOf,
  balancesAt,
  changePercent,
  expenseLinesOf,
  figuresOf,
  granularityOf,
  inShift,
  labelOf,
  previousScope,
  quantitiesOf,
  ranked,
  type Scope,
  stockFigures,
  sumBy,
} from '../../business/figures.ts'
import { moneyNumber, quantityOf } from '../../business/money.ts'
import type { Sale } from '../../business/records.ts'
import { may, siteInvalid } from '../../contract.ts'
import {
  type Call,
  companyNamed,
  method,
  need,
  numberedPageOf,
  pageOf,
  periodOf,
  places,
  scopeOf,
  statusOf,
  unlessZero,
} from './common.ts'

/**
 * Computes the same figures for the chosen period and the one before it, then fills every section
 * of the answer. The account needs the dashboard permission to get in, and each section has a
 * further one. A section without its permission keeps its shape with zeros or empty lists, and
 * `availability` tells such a zero from a measured one.
 */
const dashboard = (call: Call) => {
  const { book, args, account } = call
  need(account, 'dashboard')
  // The currency is taken out, so what remains is the plain scope that the figure functions get.
  const { currency, ...scope } = scopeOf(call)
  const now = figuresOf(book, scope)
  const before = figuresOf(book, previousScope(scope))
  const money = (minor: number) => moneyNumber(minor, currency)
  const metric = (current: number, previous: number) => ({
    value: money(current),
    previous: money(previous),
    changePercent: changePercent(current, previous),
  })
  // A missing permission comes first: `state(false, false)` is unavailable, and only a permitted
  // section can be notApplicable.
  const state = (permitted: boolean, applies = true) =>
    permitted ? (applies ? 'measured' : 'notApplicable') : 'unavailable'
  // False as soon as a customer is sought, even if none matched. Expenses, purchases and net
  // profit then count as notApplicable.
  const general = scope.customerIds === undefined
  const sells = may(account, 'sales')
  const buys = may(account, 'purchases')
  const spends = may(account, 'expenses')
  const cash = may(account, 'wallet')
  const stocks = may(account, 'inventory')
  // Amounts pass through here before they are formatted, so a hidden one leaves as 0 and not as
  // its real value.
  const shown = (permitted: boolean, minor: number) => (permitted ? minor : 0)

  const granularity = granularityOf(scope.from, scope.to)
  const axis = axisOf(scope.from, scope.to)
  // Entries are grouped under labels of the same granularity as the axis. Were the two to differ,
  // `at` would find nothing and the points would show 0.
  const label = (one: { date: string; time: string }) => labelOf(granularity, one)
  // A step of the axis on which nothing happened has no sum, and its point still needs a 0.
  const at = (sums: Map<string, number>, key: string) => sums.get(key) ?? 0
  const revenue = sumBy(now.sales, label, one => one.total)
  // Grouped by the sale's own label, so revenue and cost of a sale fall on the same point.
  const gross = sumBy(now.sales, label, one => one.total - one.cost)
  const expenses = sumBy(now.expenses, label, one => one.total)
  const purchases = sumBy(now.purchases, label, one => one.total)
  // A payment in the other direction adds 0 here, which leaves the sums of both directions apart.
  const moneyIn = sumBy(now.payments, label, one => (one.direction === 'in' ? one.amount : 0))
  const moneyOut = sumBy(now.payments, label, one => (one.direction === 'out' ? one.amount : 0))

  // A balance can only be told for the whole of a company; anything less shows how the money moved.
  const everywhere = scope.companyIds.every(id =>
    book.company(id).locations.every(location => scope.locationIds.includes(location.id)),
  )
  // One location left out, by the filter or because the account does not have it, is enough to
  // lose the balance, and so is a customer filter.
  const whole = general && everywhere
  const end = balancesAt(book, scope.companyIds, scope.to)
  // The day before the period, because the points add the movements of the first day themselves.
  const start = balancesAt(book, scope.companyIds, addDays(scope.from, -1))
  // Starts from the opening balance, or from 0 when only the movement can be told.
  let running = whole ? start.cash + start.bank : 0
  // With 80 in and 30 out, a partial view gives 50 here, whatever the company owned before.
  const balance = whole ? end.cash + end.bank : now.moneyIn - now.moneyOut

  const items = [
    ...sumBy(
      expenseLinesOf(now.expenses),
      line => line.type,
      line => line.amount,
    ),
  ]
  const stock = stockFigures(book, scope)
  const contacts = (sums: Map<number, number>) =>
    ranked(sums, 10).flatMap(([id, total]) => {
      const contact = book.contact(id)
      return contact
        ? [{ id: contact.key, name: contact.displayName, value: money(total), subtitle: contact.group }]
        : []
    })
  // Ranks by quantity, not by money, and counts each variant apart, so two forms of one product
  // can both appear.
  const goods = (documents: Parameters<typeof quantitiesOf>[0]) =>
    ranked(quantitiesOf(documents), 10).map(([id, quantity]) => ({
      id: book.variant(id)?.key ?? '',
      name: book.itemName(id),
      value: quantityOf(quantity),
      subtitle: book.productOf(id)?.category ?? '',
    }))
  const { salesSplit, purchaseSplit, expenseSplit } = now
  // Built once, since the answer carries the same expense total in two places.
  const spent = metric(shown(spends, expenseSplit.total), shown(spends, before.expenseSplit.total))
  const expensePayments = {
    total: money(shown(spends, expenseSplit.total)),
    paid: money(shown(spends, expenseSplit.paid)),
    unpaid: money(shown(spends, expenseSplit.outstanding)),
  }

  return {
    schemaVersion: 2,
    generatedAt: book.clock().toISOString(),
    currency,
    filters: {
      preset: args.needed('preset'),
      from: scope.from,
      to: scope.to,
      ...Object.fromEntries(
        ['company', 'warehouse', 'customer'].filter(name => args.has(name)).map(name => [name, args.text(name)]),
      ),
    },
    pulse: { granularity, from: scope.from, to: scope.to },
    availability: {
      cashflow: state(cash),
      invoices: state(sells),
      expenses: state(spends, general),
      revenue: state(sells),
      grossProfit: state(sells),
      netProfit: state(sells && spends, general),
      purchases: state(buys, general),
      stock: state(stocks),
    },
    cashflow: {
      balanceKind: whole ? 'balance' : 'movement',
      currentBalance: money(shown(cash, balance)),
      ...(whole && cash ? { bankBalance: money(end.bank), cashBalance: money(end.cash) } : {}),
      moneyIn: metric(shown(cash, now.moneyIn), shown(cash, before.moneyIn)),
      moneyOut: metric(shown(cash, now.moneyOut), shown(cash, before.moneyOut)),
      points: cash
        ? axis.map(key => {
            // Carried from one point to the next, so the axis has to be walked in order. From an
            // opening 500, a step with 80 in and 30 out shows 550, and a next step with 20 out
            // shows 530.
            running += at(moneyIn, key) - at(moneyOut, key)
            return {
              label: key,
              moneyIn: money(at(moneyIn, key)),
              moneyOut: money(at(moneyOut, key)),
              cashBalance: money(running),
            }
          })
        : [],
    },
    invoices: {
      total: metric(shown(sells, salesSplit.total), shown(sells, before.salesSplit.total)),
      paid: money(shown(sells, salesSplit.paid)),
      unpaid: money(shown(sells, salesSplit.outstanding)),
      overdue: money(shown(sells, salesSplit.overdue)),
      dueToday: money(shown(sells, salesSplit.dueToday)),
      notYetDue: money(shown(sells, salesSplit.notYetDue)),
      outstanding: money(shown(sells, salesSplit.outstanding)),
    },
    expenses: {
      source: 'expenseClaims',
      total: spent,
      paid: expensePayments.paid,
      unpaid: expensePayments.unpaid,
      payments: spends ? expensePayments : null,
      expenseClaims: { total: spent, payments: spends ? expensePayments : null },
    },
    expenseDistribution: {
      source: 'categories',
      availability: state(spends, general),
      total: expensePayments.total,
      items: spends ? items.map(([name, amount]) => ({ id: name, name, amount: money(amount) })) : [],
    },
    profit: {
      revenue: money(shown(sells, now.revenue)),
      revenuePrevious: money(shown(sells, before.revenue)),
      revenueChangePercent: sells ? changePercent(now.revenue, before.revenue) : undefined,
      cogs: money(shown(sells, now.cost)),
      grossProfit: money(shown(sells, now.grossProfit)),
      grossProfitPrevious: money(shown(sells, before.grossProfit)),
      grossProfitChangePercent: sells ? changePercent(now.grossProfit, before.grossProfit) : undefined,
      netProfit: money(shown(sells && spends, now.netProfit)),
      netProfitPrevious: money(shown(sells && spends, before.netProfit)),
      netProfitChangePercent: sells && spends ? changePercent(now.netProfit, before.netProfit) : undefined,
      points: sells
        ? axis.map(key => ({
            label: key,
            revenue: money(at(revenue, key)),
            grossProfit: money(at(gross, key)),
            netProfit: money(spends ? at(gross, key) - at(expenses, key) : 0),
          }))
        : [],
    },
    purchases: {
      total: metric(shown(buys, purchaseSplit.total), shown(buys, before.purchaseSplit.total)),
      paid: money(shown(buys, purchaseSplit.paid)),
      unpaid: money(shown(buys, purchaseSplit.outstanding)),
      overdue: money(shown(buys, purchaseSplit.overdue)),
      notYetDue: money(shown(buys, purchaseSplit.outstanding - purchaseSplit.overdue)),
      outstanding: money(shown(buys, purchaseSplit.outstanding)),
      points: buys ? axis.map(key => ({ label: key, value: money(at(purchases, key)) })) : [],
    },
    stock: stocks
      ? {
          totalItems: stock.totalItems,
          lowStock: stock.low.length,
          outOfStock: stock.out.length,
          alerts: [...stock.out, ...stock.low].slice(0, 50).map(({ productId, quantity }) => {
            // Products that are out of stock come before the low ones, and the list stops at 50.
            // The two counts above are taken before that cut.
            const product = book.product(productId)
            return {
              itemCode: product?.key ?? '',
              itemName: product?.name ?? '',
              quantity,
              reorderLevel: product?.reorderLevel ?? 0,
              uom: product?.unit ?? '',
            }
          }),
        }
      : { totalItems: 0, lowStock: 0, outOfStock: 0, alerts: [] },
    trendingProducts: sells ? goods(now.sales) : [],
    mostPurchased: buys ? goods(now.purchases) : [],
    topCustomers: sells
      ? contacts(
          sumBy(
            now.sales,
            one => one.customerId,
            one => one.total,
          ),
        )
      : [],
    topSuppliers: buys
      ? contacts(
          sumBy(
            now.purchases,
            one => one.supplierId,
            one => one.total,
          ),
        )
      : [],
    recentTransactions: [closing(call), ...activity(call, scope).slice(0, 10)],
  }
}

/** A kind of entry that only the workspace itself can show. */
const closing = ({ book }: Call) => ({ id: 'ACC-JV-1', type: 'journal', party: null, date: book.today })

/** Everything that happened, the newest first, of the kinds that the account may see. */
const activity = ({ book, account }: Call, scope: Scope) => {
  // `at` is there for sorting alone and is dropped before the rows are returned.
  const rows: { at: string; row: Record<string, unknown> }[] = []
  const add = (
    type: string,
    one: { key: string; date: string; time: string; companyId: number },
    party: string,
    status: string,
    amount: number,
  ) => {
    // The amount is converted with the currency of the entry's own company, so rows of different
    // currencies can stand in one list.
    const { currency } = book.company(one.companyId)
    rows.push({
      at: `${one.date} ${one.time}`,
      row: { id: one.key, type, party, date: one.date, status, amount: moneyNumber(amount, currency), currency },
    })
  }
  const now = figuresOf(book, scope)
  // Each kind of entry has its own permission. Without it the kind is left out silently, and the
  // rest of the feed is still given.
  if (may(account, 'sales'))
    for (const one of now.sales) add('sale', one, book.contactName(one.customerId), statusOf(book, one), one.total)
  if (may(account, 'purchases'))
    for (const one of now.purchases)
      add('purchase', one, book.contactName(one.supplierId), statusOf(book, one), one.total)
  if (may(account, 'expenses'))
    for (const one of now.expenses) add('expense', one, book.staffName(one.staffId), statusOf(book, one), one.total)
  if (may(account, 'wallet'))
    for (const one of now.payments) add('payment', one, book.partyName(one), 'Submitted', one.amount)
  // Date and time are compared as one text. Entries of the same moment keep the order in which
  // they were added: sales, purchases, expenses, payments.
  return rows.sort((left, right) => (left.at < right.at ? 1 : left.at > right.at ? -1 : 0)).map(({ row }) => row)
}

/**
 * The sales in it share one currency, because they come from `scopeOf` or from a single company.
 * Both reports can therefore add them up. `window` tells the reader which range or shift was used.
 */
interface ReportWindow {
  sales: Sale[]
  currency: string
  window: Record<string, string>
}

/** Final invoices of a range of days, or of one shift on one business date. */
const reportWindow = (call: Call): ReportWindow => {
  const { book, args, account } = call
  need(account, 'dashboard', 'sales')
  // A shift that is null counts as not given and leads to the range as well.
  if (!args.has('shift')) {
    const { currency, ...scope } = scopeOf(call)
    return { sales: figuresOf(book, scope).sales, currency, window: { mode: 'range', ...periodOf(args) } }
  }
  // A shift belongs to one company, so here the company is required, unlike in a range.
  const company = companyNamed(call, args.needed('company'))
  const shift = company.shifts.find(one => shiftKey(one.id) === args.needed('shift'))
  if (!shift) throw siteInvalid('This shift does not exist')
  const day = args.day('business_date')
  // A shift that ends at or before its start runs into the next day. One from 22:00 to 06:00 on
  // the 1st lasts until 06:00 on the 2nd, and equal times give a full 24 hours.
  const next = shift.end <= shift.start ? addDays(day, 1) : day
  const start = `${day} ${shift.start}`
  const end = `${next} ${shift.end}`
  // This reads the book directly and not through `figuresOf`, so drafts, other companies and
  // places the account may not see have to be ruled out here.
  const sales = book.sales.filter(one => {
    // Cut to hours and minutes to match the form of `start` and `end`. The end is exclusive: in a
    // shift until 06:00, a sale at 05:59:30 counts and one at 06:00:00 does not.
    const time = `${one.date} ${one.time.slice(0, 5)}`
    return (
      !one.draft &&
      one.companyId === company.id &&
      seesPlace(account, one) &&
      time >= start &&
      time < end &&
      inShift(shift, one.time)
    )
  })
  return { sales, currency: company.currency, window: { mode: 'shift', shift: shift.name, start, end } }
}

/**
 * `shiftOptions` hands out these keys and `reportWindow` compares against them, so both have to
 * build them here.
 */
const shiftKey = (id: number): string => `SHIFT-${id}`

/**
 * Adds up the lines of the sales per variant and unit, ranks the groups by revenue and returns one
 * page of them.
 */
const productsSold = (call: Call) => {
  const { book, args } = call
  const { sales, currency, window } = reportWindow(call)
  const lines = sales.flatMap(sale => sale.lines)
  // The unit is part of the key, because quantities in different units do not belong in one row. A
  // variant sold by piece and by box gives two rows.
  const keyOf = (line: (typeof lines)[number]) => `${line.variantId} ${line.uom}`
  const revenue = sumBy(lines, keyOf, line => line.total)
  const quantities = sumBy(lines, keyOf, line => line.quantity)
  const rows = ranked(revenue, revenue.size).map(([key, minor]) => {
    // Only the first space separates, so a unit with spaces stays whole: "17 Big Box" gives the id
    // 17 and the unit "Big Box".
    const at = key.indexOf(' ')
    const id = Number(key.slice(0, at))
    return {
      itemCode: book.variant(id)?.key ?? '',
      itemName: book.itemName(id),
      uom: key.slice(at + 1),
      qtySold: quantityOf(quantities.get(key) ?? 0),
      revenue: moneyNumber(minor, currency),
    }
  })
  // Paged after ranking, so the best sellers are on page 1. The totals below come from all lines
  // and stay the same on each page. `distinctItems` counts variants, so it can be lower than the
  // number of rows.
  const { records, ...page } = numberedPageOf(args, rows, row => row)
  return {
    rows: records,
    ...page,
    totals: {
      distinctItems: new Set(lines.map(line => line.variantId)).size,
      qtySold: quantityOf(lines.reduce((sum, line) => sum + line.quantity, 0)),
      revenue: moneyNumber(
        lines.reduce((sum, line) => sum + line.total, 0),
        currency,
      ),
    },
    currency,
    window,
  }
}

/**
 * Groups the sales by salesperson, or by whoever recorded them when none is set, and ranks the
 * groups by amount.
 */
const salesPeople = (call: Call) => {
  const { book } = call
  const { sales, currency, window } = reportWindow(call)
  // Whoever recorded an invoice without a salesperson counts apart from the same person's own sales.
  const keyOf = (sale: Sale) => (sale.salesPersonId === null ? `owner ${sale.createdBy}` : `team ${sale.salesPersonId}`)
  const totals = sumBy(sales, keyOf, sale => sale.total)
  // Uses the same keys as the totals, so each ranked group finds its number of invoices.
  const counts = sumBy(sales, keyOf, () => 1)
  const all = sales.reduce((sum, sale) => sum + sale.total, 0)
  const rows = ranked(totals, totals.size).map(([key, total], index) => {
    // The first part tells where the id comes from, the second is the id itself.
    const [source = '', id = ''] = key.split(' ')
    const count = counts.get(key) ?? 1
    // Somebody no longer among the staff keeps a row, with the bare id and the name "User"
    // followed by it.
    const person = book.staff.find(one => one.id === Number(id))
    return {
      rank: index + 1,
      personId: person ? (source === 'owner' ? person.email : person.key) : id,
      personName: person?.name ?? `User ${id}`,
      source: source === 'owner' ? 'owner' : 'sales_team',
      totalSales: count,
      totalAmount: moneyNumber(total, currency),
      avgSale: moneyNumber(Math.round(total / count), currency),
      sharePercent: all === 0 ? 0 : (total / all) * 100,
    }
  })
  // `people` counts rows: a person with sales both as owner and as salesperson counts twice. The
  // average is rounded to whole minor units, so 1000 over 3 sales gives 333, and a group with 300
  // of 1200 has a share of 25 percent.
  return {
    rows,
    totals: { people: rows.length, totalSales: sales.length, totalAmount: moneyNumber(all, currency) },
    currency,
    window,
  }
}

const purchaseSummary = (call: Call) => {
  need(call.account, 'dashboard', 'purchases')
  const { currency, ...scope } = scopeOf(call)
  // What is outstanding includes what is overdue, so `due` subtracts it: 70 outstanding with 20
  // overdue leaves 50. `total` is given even when it is 0, unlike the other three.
  const { purchaseSplit: split } = figuresOf(call.book, scope)
  return {
    currency,
    paid: unlessZero(moneyNumber(split.paid, currency)),
    due: unlessZero(moneyNumber(split.outstanding - split.overdue, currency)),
    overdue: unlessZero(moneyNumber(split.overdue, currency)),
    total: moneyNumber(split.total, currency),
  }
}

const shiftOptions = (call: Call) => {
  need(call.account, 'dashboard', 'sales')
  // Inactive shifts are not offered, nor can one be the default. `reportWindow` does not filter on
  // this and still accepts their keys.
  const shifts = companyNamed(call, call.args.needed('company')).shifts.filter(one => one.isActive)
  return {
    available: shifts.length > 0,
    shifts: shifts.map(shift => ({
      id: shiftKey(shift.id),
      name: shift.name,
      startTime: `${shift.start}:00`,
      endTime: `${shift.end}:00`,
      spansMidnight: shift.end <= shift.start,
      currentBusinessDate: call.book.today,
    })),
    defaultShift: shifts.filter(one => one.isDefault).map(one => shiftKey(one.id))[0] ?? null,
  }
}

/**
 * Binds the handlers to one book. All of them are GET and check their permissions themselves,
 * since `method` does not.
 */
export const dashboardMethods = (book: Book) => ({
  dashboard: method(book, 'GET', dashboard),
  dashboard_activity: method(book, 'GET', call => {
    need(call.account, 'dashboard')
    // Each row has its own currency, so here all companies may stand together.
    const scope = { ...scopeOf(call), ...places(call) }
    // `total` counts the activity rows alone. The closing entry is put in front of each page in
    // addition to them.
    const { records, total } = pageOf(call.args, activity(call, scope), row => row)
    return { records: [closing(call), ...records], total }
  }),
  products_sold: method(book, 'GET', productsSold),
  sales_person_performance: method(book, 'GET', salesPeople),
  purchase_invoice_summary: method(book, 'GET', purchaseSummary),
  shift_options: method(book, 'GET', shiftOptions),
})
