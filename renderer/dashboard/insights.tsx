/*
 * Lays out the lower part of the dashboard: profit, stock and the short lists of customers,
 * suppliers, products and transactions. BusinessInsights hands its props whole to the profit and
 * stock panels and gives each list to ListPanel, together with the function that draws a row. The
 * snapshot supplies the numbers, while the measured areas decide whether a number may be shown at
 * all. That split matters because a 0 in the snapshot can't tell an empty business from a figure
 * that nobody measured.
 */
import type { ReactNode } from 'react'
import type { AccountRights } from '../../shared/area-access.ts'
import type { DashboardSnapshot, ExpenseBlock } from '../../shared/dashboard.ts'
import { classes, formatDashboardMoney, Money } from '../kit/index.ts'
import { standardNumber } from './amounts.ts'
import styles from './insights.module.css'
import type { MeasuredAreas } from './measured-areas.ts'
import { Panel, PanelState, UnlistedState } from './panel.tsx'
import { ProductRankingRow, RankingRow, RecentTransactionRow } from './rows.tsx'

/**
 * Rows that a list shows at most; ListPanel cuts the rest, however many the snapshot brings.
 */
const SHOWN = 5

interface Props {
  snapshot: DashboardSnapshot
  areas: MeasuredAreas
  currency: string
  period: string
  account: AccountRights
}

export const BusinessInsights = (props: Props) => {
  const { snapshot, areas, currency, period, account } = props
  // The check in loadDashboard wants the other three lists to be arrays but says nothing of
  // mostPurchased, so its absence is turned into an empty list here.
  const { topCustomers, topSuppliers, recentTransactions, purchases, mostPurchased = [] } = snapshot
  return (
    <section aria-labelledby="business-insights" className={styles.insights}>
      <header>
        <p>Overview</p>
        <h2 id="business-insights">Business insights</h2>
        <span>{period}</span>
      </header>
      <div className={styles.panels}>
        <ProfitOverview {...props} />
        <StockOverview {...props} />
        <ListPanel
          kicker="Sales"
          title="Top customers"
          items={topCustomers}
          listed={areas.lists.sales}
          none={['No top customers', 'Customer sales in this period will appear here.']}
        >
          {(item, index) => <RankingRow key={item.id} kind="customer" {...{ item, index, currency, account }} />}
        </ListPanel>
      </div>
      <div className={styles.panels}>
        <ListPanel
          kicker="Purchases"
          title="Top suppliers"
          items={topSuppliers}
          listed={areas.lists.purchases}
          none={['No top suppliers', 'Supplier purchases in this period will appear here.']}
        >
          {(item, index) => <RankingRow key={item.id} kind="supplier" {...{ item, index, currency, account }} />}
        </ListPanel>
        {purchases && areas.purchases === 'measured' && (
          <ListPanel
            kicker="Purchases"
            title="Most purchased"
            items={mostPurchased}
            listed={areas.lists.purchases}
            none={['No purchased products', 'Most purchased items in this period will appear here.']}
          >
            {(item, index) => <ProductRankingRow key={item.id} {...{ item, index, account }} />}
          </ListPanel>
        )}
        <ListPanel
          kicker="Activity"
          title="Recent transactions"
          items={recentTransactions}
          listed={areas.lists.transactions}
          none={['No recent transactions', 'Sales, purchases, payments and expenses in this period will appear here.']}
        >
          {transaction => (
            <RecentTransactionRow key={`${transaction.type} ${transaction.id}`} {...{ transaction, account }} />
          )}
        </ListPanel>
      </div>
    </section>
  )
}

/** The first items, or what stands there without any. */
const ListPanel = <Item,>({
  kicker,
  title,
  items,
  listed,
  none: [noneTitle, noneText],
  children: row,
}: {
  kicker: string
  title: string
  items: readonly Item[]
  /**
   * Matters only for an empty list: true says that there is nothing, false that the list can't be
   * had. A snapshot whose expenses come from vynTransactions has all three lists marked false, so
   * its empty customers read as unavailable, not as no customers. Items that are there are shown
   * either way.
   */
  listed: boolean
  none: [title: string, text: string]
  /**
   * Goes straight into map, so the element it returns must carry its own key; ListPanel adds none.
   */
  children: (item: Item, index: number) => ReactNode
}) => (
  <Panel kicker={kicker} title={title}>
    {items.length > 0 ? (
      <ol className={styles.rows}>{items.slice(0, SHOWN).map(row)}</ol>
    ) : listed ? (
      <PanelState title={noneTitle}>{noneText}</PanelState>
    ) : (
      <UnlistedState title={title} />
    )}
  </Panel>
)

/**
 * A snapshot without a source, or with another one, gets the plain word. The label is also the
 * row's key in ProfitOverview, so it must differ from the other three labels there.
 */
const expensesLabel = ({ source }: ExpenseBlock) =>
  source === 'generalLedger' ? 'Operating expenses' : source === 'expenseClaims' ? 'Approved claims' : 'Expenses'

const ProfitOverview = ({ snapshot: { profit, expenses }, areas, currency }: Props) => {
  const net = areas.netProfit === 'measured'
  const gross = areas.grossProfit === 'measured'
  // Cost of goods is shown or hidden with gross profit, and the expenses with net profit, so that
  // a result and the amount taken off to reach it appear together. The last member marks an amount
  // that turns to the danger style below zero; only gross profit has it here, and net profit gets
  // the same in the headline.
  const lines: [label: string, measured: boolean, amount: number, signed?: boolean][] = [
    ['Revenue', areas.revenue === 'measured', profit.revenue],
    ['Cost of goods', gross, profit.cogs],
    ['Gross profit', gross, profit.grossProfit, true],
    [expensesLabel(expenses), net, expenses.total.value],
  ]
  // A dash keeps an unmeasured amount apart from a real zero. The danger styles below test the
  // same flag, so a dash is never coloured by the number behind it.
  const amount = (measured: boolean, value: number) => (measured ? formatDashboardMoney(value, currency) : '—')
  return (
    <Panel kicker="Profitability" title="Profit overview">
      <p className={styles.headline}>
        <span>Net profit</span>
        <Money className={classes(net && profit.netProfit < 0 && styles.danger)}>{amount(net, profit.netProfit)}</Money>
      </p>
      <dl className={styles.facts}>
        {lines.map(([label, measured, value, signed]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd className={classes(signed && measured && value < 0 && styles.danger)}>
              <Money>{amount(measured, value)}</Money>
            </dd>
          </div>
        ))}
      </dl>
    </Panel>
  )
}

/**
 * Zero gets a sentence of its own, 1 takes "alert needs" and 2 takes "alerts need".
 */
const alertSentence = (count: number) =>
  count === 0
    ? 'No reorder alerts in the selected scope.'
    : `${standardNumber(count)} reorder ${count === 1 ? 'alert needs' : 'alerts need'} attention.`

/**
 * The sentence under the counts is made from lowStock, the same number as in the row above it, and
 * not from the list in stock.alerts. The two therefore can't disagree.
 */
const StockOverview = ({ snapshot: { stock }, areas }: Props) => (
  <Panel kicker="Inventory" title="Stock overview">
    {areas.stock === 'unavailable' ? (
      <PanelState title="Stock data unavailable">Stock counts are not available for this view.</PanelState>
    ) : (
      <>
        <dl className={classes(styles.facts, styles.counts)}>
          <div>
            <dt>Total items</dt>
            <dd>{standardNumber(stock.totalItems)}</dd>
          </div>
          <div>
            <dt>Low stock</dt>
            <dd className={classes(stock.lowStock > 0 && styles.danger)}>{standardNumber(stock.lowStock)}</dd>
          </div>
          <div>
            <dt>Out of stock</dt>
            <dd className={classes(stock.outOfStock > 0 && styles.danger)}>{standardNumber(stock.outOfStock)}</dd>
          </div>
        </dl>
        <p className={styles.sentence}>{alertSentence(stock.lowStock)}</p>
      </>
    )}
  </Panel>
)
