/*
 * Draws the cashflow panel: the balance and a view switch in the header, the split of the cash
 * position, a legend, and a chart or a message in its place. The chosen view comes in as a prop,
 * and a press on the switch goes back out through onView. Status, view and history together decide
 * whether Course prepares the points for the chart or NoCourse says why there is none. The chart
 * component is loaded through a dynamic import, so this module takes just a type from its file.
 */
import { Scale } from 'lucide-react'
import { useDeferredValue, useMemo } from 'react'
import type { CashflowBlock, DashboardStatus, MoneyPoint } from '../../shared/dashboard.ts'
import { formatDashboardMoney, Money, ToggleGroup } from '../kit/index.ts'
import { lazyPage } from '../shell/index.ts'
import { signedCashflowScale } from './amounts.ts'
import styles from './cashflow.module.css'
import type { ChartSeries } from './cashflow-chart.tsx'
import { Panel, PanelState } from './panel.tsx'
import { axisLabels } from './periods.ts'

export type CashflowView = 'flow' | 'balance'

/** Holds the chart's place, so that nothing moves when the chart comes. */
const ChartSpace = () => <div className={styles.space} />

// The figures don't wait for the library that draws the chart.
const CashflowChart = lazyPage(async () => (await import('./cashflow-chart.tsx')).CashflowChart, ChartSpace)

/**
 * A member names the field of a point that the series plots, and Course reads the same field for
 * the scale. These arrays sit outside the components to keep their identity between renders.
 * Course has the series among its memo dependencies, so an array built while rendering would make
 * it compute points and scale anew each time.
 */
const flowSeries: ChartSeries[] = [
  { member: 'moneyIn', name: 'Money In', colour: 'var(--chart-money-in)' },
  { member: 'moneyOut', name: 'Money Out', colour: 'var(--chart-money-out)' },
]
const balanceSeries: ChartSeries[] = [{ member: 'cashBalance', name: 'Cash Balance', colour: 'var(--chart-money-in)' }]
const movementSeries: ChartSeries[] = [
  { member: 'cashBalance', name: 'Net cash movement', colour: 'var(--chart-money-in)' },
]

export const CashflowPanel = ({
  cashflow,
  status,
  currency,
  period,
  view,
  onView,
}: {
  cashflow: CashflowBlock
  status: DashboardStatus
  currency: string
  period: string
  view: CashflowView
  onView: (view: CashflowView) => void
}) => {
  // With another status the block's numbers are not shown as facts: the header has a dash, and the
  // split, the legend and the chart are left out.
  const measured = status === 'measured'
  const movement = cashflow.balanceKind === 'movement'
  const balanceLabel = movement ? 'Net cash movement' : 'Cash balance'
  const balance = formatDashboardMoney(cashflow.currentBalance, currency)
  // The filter tests the type and not the truth of a value, so a balance of 0 is still listed
  // while a missing one drops out. A bankBalance of 0 and a cashBalance of null leave one row,
  // Money in bank.
  const parts = [
    { label: 'Money in bank', value: cashflow.bankBalance },
    { label: 'Cash at hand', value: cashflow.cashBalance },
  ].filter(({ value }) => typeof value === 'number')
  const caption = movement ? 'Net cash movement in this period' : 'Cash balance at period end'

  const flow = view === 'flow'
  // An empty history counts differently in the two views. Flow needs at least one point, whereas
  // the balance can be drawn from the current balance alone. With a measured status and no points,
  // this is false for 'flow' and true for 'balance'.
  const drawn = measured && (!flow || cashflow.points.length > 0)
  const series = flow ? flowSeries : movement ? movementSeries : balanceSeries

  return (
    <Panel
      title="Cashflow"
      caption={measured ? caption : 'Cashflow unavailable for this view'}
      className={styles.panel}
      beside={
        <>
          <Money className={styles.balance}>{measured ? balance : '—'}</Money>
          <div className={styles.views}>
            <ToggleGroup
              label="Cashflow view"
              choices={[
                {
                  value: 'flow',
                  label: (
                    <>
                      <Scale size={14} />
                      Money in/out
                    </>
                  ),
                },
                { value: 'balance', label: balanceLabel },
              ]}
              value={view}
              onChange={onView}
            />
          </div>
        </>
      }
    >
      <div className={styles.facts}>
        {measured && parts.length > 0 && (
          <dl className={styles.split} aria-label="Cash position split">
            {parts.map(({ label, value }) => (
              <div key={label}>
                <dt>{label}</dt>
                <dd>
                  <Money>{formatDashboardMoney(value, currency)}</Money>
                </dd>
              </div>
            ))}
          </dl>
        )}
        {drawn && (
          <ul className={styles.legend}>
            {series.map(({ name, colour }) => (
              <li key={name}>
                <span style={{ background: colour }} />
                {name}
              </li>
            ))}
          </ul>
        )}
      </div>
      <div className={styles.body}>
        {drawn ? (
          <Course
            cashflow={cashflow}
            currency={currency}
            period={period}
            series={series}
            title={flow ? 'Money in and money out' : `${balanceLabel} chart. Period end ${balance}`}
          />
        ) : (
          <NoCourse cashflow={cashflow} status={status} />
        )}
      </div>
    </Panel>
  )
}

/**
 * A measured status gets here just from the flow view with no points, so the last choice below is
 * about a missing history and not about missing figures.
 */
const NoCourse = ({
  cashflow: { moneyIn, moneyOut },
  status,
}: {
  cashflow: CashflowBlock
  status: DashboardStatus
}) => {
  if (status === 'notApplicable') {
    return (
      <PanelState title="Cashflow not applicable">Select a company view to measure cash and bank activity.</PanelState>
    )
  }
  if (status === 'unavailable') {
    return <PanelState title="Cashflow unavailable">This view could not measure cash and bank activity.</PanelState>
  }
  // Totals other than 0 without points mean that money moved but its course is unknown, which must
  // not read as no activity. With 250 in and 0 out the first message shows; with 0 and 0 the
  // second.
  return moneyIn.value !== 0 || moneyOut.value !== 0 ? (
    <PanelState title="Cashflow history unavailable">
      The totals are available, but a history for this time scale is not.
    </PanelState>
  ) : (
    <PanelState title="No cashflow activity">
      Money in and out will appear once transactions are posted in this period.
    </PanelState>
  )
}

const Course = ({
  cashflow: { points, currentBalance },
  currency,
  period,
  series,
  title,
}: {
  cashflow: CashflowBlock
  currency: string
  period: string
  series: ChartSeries[]
  title: string
}) => {
  const drawn = useMemo(() => {
    // Without a history the balance at the end is all there is.
    const end: MoneyPoint = { label: period, moneyIn: 0, moneyOut: 0, cashBalance: currentBalance }
    // For a currentBalance of 900 and no points this is one point at 900, labelled with the
    // period. Its zeros for money in and out are not plotted, because the flow view doesn't come
    // here without points.
    const shown = points.length > 0 ? points : [end]
    const labels = axisLabels(shown.map(({ label }) => label))
    // Labels are matched to points by place, and a place without one keeps the point's own label.
    // The points are copied because they belong to the snapshot. In the scale a missing value
    // becomes an empty list, which flatMap drops, so a gap doesn't count as 0.
    return {
      points: shown.map((point, place) => ({ ...point, label: labels[place] ?? point.label })),
      scale: signedCashflowScale(series.flatMap(({ member }) => shown.flatMap(point => point[member] ?? []))),
    }
  }, [points, currentBalance, period, series])

  // Measuring its labels takes the chart a while, and the figures around it needn't wait.
  const figuresAreDrawn = useDeferredValue(true, false)

  // The deferred value is false in the first render and true in the one that React runs after it
  // in the background, so the panel appears with ChartSpace before the chart is begun.
  return (
    <figure aria-label={title}>
      {figuresAreDrawn ? (
        <CashflowChart {...drawn} label={title} series={series} currency={currency} />
      ) : (
        <ChartSpace />
      )}
    </figure>
  )
}
