/*
 * Turns the service's dashboard answer into the shared snapshot. Figures are read from the cards
 * and payment splits first, then a single Pulse lays the series on a common axis, and the literal
 * at the end joins the blocks. An absent figure stays undefined until that literal, where
 * availability tells a measured 0 from a 0 that only fills the gap. Points need series that add up
 * to their totals, so they can be empty beside a measured figure.
 */
import { compact, type Fields, fields } from '../../../../shared/checks.ts'
import type { CashflowBlock, DashboardFilters, DashboardSnapshot, PurchaseBlock } from '../../../../shared/dashboard.ts'
import { amountsEqual, type PaymentSummary } from '../../../../shared/dashboard-arithmetic.ts'
import { amount, items } from '../readers.ts'
import { change, decimal, difference, metric, payment } from './decimals.ts'
import { distributionOf } from './expenses.ts'
import { Pulse, type Series } from './pulse.ts'

/**
 * A figure of 0 is measured; only undefined is unavailable.
 */
const state = (figure: unknown) => (figure === undefined ? 'unavailable' : 'measured')
/**
 * Used on accepted series only, so a label without a figure means that nothing happened then, not
 * that it is unknown.
 */
const at = (series: Series, label: string): number => series.get(label) ?? 0

/**
 * The three totals must agree, or there is no block at all: 100 in and 30 out need a net of 70.
 * The series are judged after that, and when either fails, only the points are lost.
 */
const cashflowOf = (source: unknown, pulse: Pulse): CashflowBlock | undefined => {
  const { money_in, money_out, net, series } = fields(source)
  const moneyIn = decimal(money_in)
  const moneyOut = decimal(money_out)
  const balance = decimal(net)
  if (moneyIn === undefined || moneyOut === undefined || balance === undefined) return undefined
  if (!amountsEqual(moneyIn - moneyOut, balance)) return undefined
  const came = pulse.series(series, 'money_in', moneyIn)
  const went = pulse.series(series, 'money_out', moneyOut)
  let cashBalance = 0
  return {
    balanceKind: 'movement',
    currentBalance: balance,
    moneyIn: { value: moneyIn },
    moneyOut: { value: moneyOut },
    points:
      came && went
        ? pulse.axis.map(label => {
            // The balance starts at 0 with the period, so it shows movement and not the cash held.
            // It relies on the axis being walked in order: 100 in and 30 out give 70, then 20 out
            // on the next label gives 50.
            cashBalance = amount(cashBalance + at(came, label) - at(went, label))
            return { label, moneyIn: at(came, label), moneyOut: at(went, label), cashBalance }
          })
        : [],
  }
}

/**
 * Keeps the block's shape for the screens; availability.cashflow says that these zeros weren't
 * measured.
 */
const noCashflow: CashflowBlock = {
  balanceKind: 'movement',
  currentBalance: 0,
  moneyIn: { value: 0 },
  moneyOut: { value: 0 },
  points: [],
}

/** The service doesn't say when an open amount falls due. Its card compares periods, when it means the same total. */
const settlementOf = (split: PaymentSummary | undefined, card: Fields): Omit<PurchaseBlock, 'points'> => {
  const { total, paid, unpaid } = split ?? { total: 0, paid: 0, unpaid: 0 }
  const comparable = split !== undefined && amountsEqual(total, decimal(card.value) ?? Number.NaN)
  return {
    total: comparable ? metric(card, total) : { value: total },
    paid,
    unpaid,
    overdue: 0,
    notYetDue: unpaid,
    outstanding: unpaid,
  }
}

/** The service's dashboard in the form that all screens read. What is missing or contradicts itself is unavailable. */
export const vynDashboardSnapshot = (
  data: unknown,
  filters: DashboardFilters,
  fallbackCurrency: string,
): DashboardSnapshot => {
  const { generated_at, currency, cards, desktop_summary } = fields(data)
  // When two cards share a key, the last one counts. A card that is absent reads as an empty
  // record, so its figures come out undefined and nothing throws.
  const byKey = new Map(items(cards).map(card => [fields(card).key, fields(card)]))
  const cardOf = (key: string): Fields => byKey.get(key) ?? {}
  const salesCard = cardOf('net_sales')
  const grossCard = cardOf('gross_profit')
  const expenseCard = cardOf('expenses')
  const purchaseCard = cardOf('net_purchases')

  // Under any other version, the summary's members are not read: cashflow, payment splits and the
  // expense distribution become unavailable, while the figures on the cards still count. The text
  // '1' is not accepted either.
  const summary = fields(desktop_summary).schema_version === 1 ? fields(desktop_summary) : {}
  const payments = fields(summary.payments)
  const sales = payment(payments.sales)
  const purchases = payment(payments.purchases)
  const expenses = payment(payments.expenses)

  const revenue = decimal(salesCard.value)
  const grossProfit = decimal(grossCard.value)
  const expenseTotal = decimal(expenseCard.value)
  // Needs both sides: 200 of gross profit and 50 of expenses give 150, but without the expenses
  // there is no net profit, rather than one of 200.
  const netProfit = difference(grossProfit, expenseTotal)
  const revenuePrevious = decimal(salesCard.previous_value)
  const grossProfitPrevious = decimal(grossCard.previous_value)
  const netProfitPrevious = difference(grossProfitPrevious, decimal(expenseCard.previous_value))

  // All series share this axis, so the points of different series can be joined by label.
  const pulse = new Pulse(filters)
  const cashflow = cashflowOf(summary.cashflow, pulse)
  const revenues = pulse.series(salesCard.series, 'value', revenue)
  const grosses = pulse.series(grossCard.series, 'value', grossProfit)
  const spent = pulse.series(expenseCard.series, 'value', expenseTotal)
  // Checked against the total of the payment split, not the card's value, because that is the
  // total which the purchase block shows. Without a split there are no points.
  const bought = pulse.series(purchaseCard.series, 'value', purchases?.total)

  // Blocks that the answer is not read for, such as stock and the top lists, are fixed and empty.
  return {
    schemaVersion: 2,
    generatedAt: typeof generated_at === 'string' ? generated_at : new Date().toISOString(),
    currency: typeof currency === 'string' && currency !== '' ? currency : fallbackCurrency,
    filters,
    pulse: { granularity: pulse.granularity, from: filters.from, to: filters.to },
    availability: {
      cashflow: state(cashflow),
      invoices: state(sales),
      expenses: state(expenses),
      revenue: state(revenue),
      grossProfit: state(grossProfit),
      netProfit: state(netProfit),
      purchases: state(purchases),
      stock: 'unavailable',
    },
    cashflow: cashflow ?? noCashflow,
    invoices: settlementOf(sales, salesCard),
    expenses: { source: 'vynTransactions', total: metric(expenseCard), payments: expenses ?? null },
    expenseDistribution: distributionOf(summary.expense_distribution, [
      ...(expenses ? [fields(payments.expenses).total] : []),
      ...(expenseTotal === undefined ? [] : [expenseCard.value]),
    ]),
    profit: compact({
      revenue: revenue ?? 0,
      revenuePrevious,
      revenueChangePercent: change(revenue ?? 0, revenuePrevious),
      cogs: amount((revenue ?? 0) - (grossProfit ?? 0)),
      grossProfit: grossProfit ?? 0,
      grossProfitPrevious,
      grossProfitChangePercent: change(grossProfit ?? 0, grossProfitPrevious),
      netProfit: netProfit ?? 0,
      netProfitPrevious,
      netProfitChangePercent: change(netProfit, netProfitPrevious),
      points:
        revenues && grosses && spent
          ? pulse.axis.map(label => ({
              label,
              revenue: at(revenues, label),
              grossProfit: at(grosses, label),
              netProfit: amount(at(grosses, label) - at(spent, label)),
            }))
          : [],
    }),
    purchases: {
      ...settlementOf(purchases, purchaseCard),
      points: bought ? pulse.axis.map(label => ({ label, value: at(bought, label) })) : [],
    },
    stock: { totalItems: 0, lowStock: 0, outOfStock: 0, alerts: [] },
    trendingProducts: [],
    mostPurchased: [],
    topCustomers: [],
    topSuppliers: [],
    recentTransactions: [],
  }
}
