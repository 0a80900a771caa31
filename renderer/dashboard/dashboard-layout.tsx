/*
 * Lays out one dashboard snapshot: a strip of pulse tiles, two columns of panels, then insights
 * and reorder alerts. The amounts come from the snapshot, while measuredAreas and pulseHistory
 * derive from it which areas were measured and which have a history. Those answers travel with the
 * amounts, so that a tile or panel can tell a real 0 from a figure nobody measured. The session
 * adds the access rights, the back end and a currency. The chosen cashflow view is passed through
 * and not kept here.
 */
import { useMemo } from 'react'
import { noRights } from '../../shared/area-access.ts'
import type { DashboardSnapshot } from '../../shared/dashboard.ts'
import type { RendererSession } from '../../shared/session.ts'
import { formatDashboardMoney, previousPeriodLabel, resolveCurrency, selectedPeriodLabel } from '../kit/index.ts'
import {
  FiguresScope,
  locationLabel,
  releaseCapabilitiesForBackend,
  releaseExpenseAccess,
  releasePurchaseAccess,
  releaseSalesAccess,
} from '../shell/index.ts'
import { formatCompactMoney, marginOf } from './amounts.ts'
import { CashflowPanel, type CashflowView } from './cashflow-panel.tsx'
import styles from './dashboard.module.css'
import { ExpenseDistributionPanel } from './expense-distribution.tsx'
import { BusinessInsights } from './insights.tsx'
import { MarginDial } from './margin-dial.tsx'
import { measuredAreas } from './measured-areas.ts'
import { ExpensePayments, InvoicePayments, PurchasePayments } from './payment-panels.tsx'
import { ReorderAlerts, TrendingProducts } from './products.tsx'
import { filteredCashflowSeries, pulseHistory, reportedRevenueSeries } from './pulse-history.ts'
import { PulseStrip, pulseWindow, tiles } from './pulse-strip.tsx'
import { PulseTile } from './pulse-tile.tsx'

/**
 * An empty company reads as 'All companies', and a missing shift falls out through
 * filter(Boolean), so no stray dot is left. For North Wind, a location label of 'Marina Shop' and
 * no shift, the result is 'North Wind · Marina Shop'.
 */
const scopeOf = (
  { company, warehouse, shift }: DashboardSnapshot['filters'],
  session: RendererSession | null,
): string =>
  [company || 'All companies', locationLabel(warehouse, session), shift && `Shift ${shift}`].filter(Boolean).join(' · ')

/**
 * Words for the caption of the net profit tile. The lookup there falls back twice: a missing
 * source counts as vynTransactions, and a source without an entry here reads as 'expenses'.
 */
const expensesName = {
  expenseClaims: 'approved claims',
  generalLedger: 'operating expenses',
  vynTransactions: 'expenses',
}

/** All that one snapshot has to tell. Its own filters name the period and the scope. */
export const DashboardLayout = ({
  snapshot,
  session,
  view,
  onView,
}: {
  snapshot: DashboardSnapshot
  session: RendererSession | null
  view: CashflowView
  onView: (view: CashflowView) => void
}) => {
  const { filters, cashflow, profit, purchases, expenses } = snapshot
  // The release functions need an account to judge, so a missing session is given the rights in
  // noRights.
  const account = session ?? noRights
  const currency = resolveCurrency(snapshot.currency, session?.currency)
  // Both answers are derived in one step from the same snapshot and keep their identity until it
  // or the back end changes.
  const { areas, history } = useMemo(
    () => ({ areas: measuredAreas(snapshot, session?.backend), history: pulseHistory(snapshot, snapshot.filters) }),
    [snapshot, session?.backend],
  )
  const period = selectedPeriodLabel(filters.from, filters.to)
  const before = previousPeriodLabel(filters.from, filters.to)
  // An empty label for the period before is passed on as it is, or else the captions would read
  // 'vs ' with nothing after it.
  const comparison = before && `vs ${before}`
  // One right steers the width of the strip, the purchases tile and what PurchasePayments opens.
  // The first two must agree: the strip has four tiles without purchases and five with them.
  const opensPurchases = releasePurchaseAccess(account)

  // Tiles have room for the compact amount; the captions under the profit tiles use the full one
  // from money.
  const compact = (value: number) => formatCompactMoney(value, currency)
  const money = (value: number) => formatDashboardMoney(value, currency)
  // Hides the browser's global window inside this component. Code here that needs the global has
  // to reach it another way.
  const window = pulseWindow(filters)
  // This filtered series feeds the small charts of the cash tiles. CashflowPanel gets the cashflow
  // block as it came and decides for itself whether there is a history.
  const cashPoints = filteredCashflowSeries(cashflow.points)
  const profitPoints = profit.points ?? []
  // Shared by the three cash tiles. It is spread before their own props, so a prop written after
  // it has the last word.
  const cash = { ...window, availability: areas.cashflow, historyAvailable: history.cashflow }
  // A movement is the difference over the period and not what is held at its end, so the label and
  // caption of the net position tile change with it. The tone goes by the sign alone: -5 is
  // negative, 0 is positive.
  const movement = cashflow.balanceKind === 'movement'
  // Common to the three payment panels, which differ in the right passed as opens. Whether due
  // dates are shown depends on the back end and not on the snapshot.
  const payments = {
    snapshot,
    areas,
    currency,
    period,
    dueDates: releaseCapabilitiesForBackend(session?.backend).invoiceDueDateViews,
  }

  // A missing purchases block shows a dash, and its caption names the customer filter if one is
  // set, or else says that no activity was reported. The margin dials get null unless the figures
  // they divide were measured. The net margin tests revenue as well as net profit, since one can
  // be measured without the other; a margin on an unmeasured revenue would look like a real
  // percentage. In the net position series, points without a cashBalance are dropped and not drawn
  // as 0.
  return (
    <>
      <FiguresScope filters={filters} ofSales />
      <PulseStrip label="Dashboard pulses" five={opensPurchases}>
        <PulseTile
          {...tiles.moneyIn}
          {...cash}
          amount={compact(cashflow.moneyIn.value)}
          change={cashflow.moneyIn.changePercent}
          caption={comparison}
          series={cashPoints.map(point => point.moneyIn)}
        />
        <PulseTile
          {...tiles.moneyOut}
          {...cash}
          amount={compact(cashflow.moneyOut.value)}
          change={cashflow.moneyOut.changePercent}
          caption={comparison}
          series={cashPoints.map(point => point.moneyOut)}
        />
        <PulseTile
          {...tiles.netSales}
          {...window}
          amount={compact(profit.revenue)}
          change={profit.revenueChangePercent}
          caption={comparison}
          series={reportedRevenueSeries(profitPoints)}
          availability={areas.revenue}
          historyAvailable={history.revenue}
        />
        {opensPurchases && (
          <PulseTile
            {...tiles.purchases}
            {...window}
            amount={purchases ? compact(purchases.total.value) : '—'}
            change={purchases?.total.changePercent}
            caption={
              purchases
                ? comparison
                : filters.customer
                  ? 'Not applicable to a customer view'
                  : 'No purchase activity reported'
            }
            series={(purchases?.points ?? []).map(({ value }) => value)}
            availability={areas.purchases}
            historyAvailable={history.purchases}
          />
        )}
        <PulseTile
          {...tiles.netPosition}
          {...cash}
          label={movement ? 'NET CASH MOVEMENT' : tiles.netPosition.label}
          tone={cashflow.currentBalance < 0 ? 'negative' : 'positive'}
          amount={compact(cashflow.currentBalance)}
          caption={movement ? 'Money in less money out' : 'Period-end balance'}
          series={cashPoints.flatMap(point => point.cashBalance ?? [])}
        />
      </PulseStrip>

      <div className={styles.columns}>
        <div className={styles.column}>
          <CashflowPanel
            cashflow={cashflow}
            status={areas.cashflow}
            currency={currency}
            period={period}
            view={view}
            onView={onView}
          />
          <div className={styles.profit}>
            <PulseTile
              {...tiles.grossProfit}
              {...window}
              tone={profit.grossProfit < 0 ? 'negative' : 'positive'}
              amount={compact(profit.grossProfit)}
              change={profit.grossProfitChangePercent}
              caption={`Revenue ${money(profit.revenue)} · COGS ${money(profit.cogs)}`}
              series={profitPoints.map(point => point.grossProfit)}
              availability={areas.grossProfit}
              historyAvailable={history.profit}
            />
            <PulseTile
              {...tiles.netProfit}
              {...window}
              tone={profit.netProfit < 0 ? 'negative' : 'neutral'}
              amount={compact(profit.netProfit)}
              change={profit.netProfitChangePercent}
              caption={`After ${expensesName[expenses.source ?? 'vynTransactions'] ?? 'expenses'} of ${money(expenses.total.value)}`}
              series={profitPoints.map(point => point.netProfit)}
              availability={areas.netProfit}
              historyAvailable={history.profit}
            />
            <MarginDial
              label="GROSS PROFIT MARGIN"
              value={areas.grossProfit === 'measured' ? marginOf(profit.grossProfit, profit.revenue) : null}
              hint="The profit you make on each unit of sales before expenses."
            />
            <MarginDial
              label="NET PROFIT MARGIN"
              value={
                areas.netProfit === 'measured' && areas.revenue === 'measured'
                  ? marginOf(profit.netProfit, profit.revenue)
                  : null
              }
              hint="How well the business turns revenue into profit overall."
            />
          </div>
          <ExpenseDistributionPanel
            distribution={snapshot.expenseDistribution}
            currency={currency}
            period={period}
            scope={scopeOf(filters, session)}
          />
        </div>
        <div className={styles.column}>
          <InvoicePayments {...payments} opens={releaseSalesAccess(account)} />
          <ExpensePayments {...payments} opens={releaseExpenseAccess(account)} />
          <PurchasePayments {...payments} opens={opensPurchases} />
          <TrendingProducts
            products={snapshot.trendingProducts}
            listed={areas.lists.sales}
            period={period}
            account={account}
          />
        </div>
      </div>

      <BusinessInsights {...{ snapshot, areas, currency, period, account }} />
      <ReorderAlerts alerts={snapshot.stock.alerts} account={account} />
    </>
  )
}
