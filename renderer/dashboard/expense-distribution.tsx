/*
 * Shows how expenses divide among categories or accounts, as a ring with a legend. The exported
 * panel words the caption, then Distribution chooses between a message and the chart. The slices
 * come from expenseDistributionSlices in one order, and ring and legend both colour a slice by its
 * place in it, which is what makes them match. Ring does the geometry and relies on Distribution
 * to hand it positive amounts.
 */
import type { ExpenseDistribution } from '../../shared/dashboard.ts'
import { type ExpenseSlice, expenseDistributionSlices } from '../../shared/dashboard-arithmetic.ts'
import { formatDashboardMoney, Money } from '../kit/index.ts'
import styles from './expense-distribution.module.css'
import { Panel, PanelState } from './panel.tsx'

export const COLORS = [1, 2, 3, 4, 5, 6, 7].map(place => `var(--chart-${place})`)
/**
 * Colours repeat after the seventh: the eighth slice, at place 7, takes index 0 again.
 */
const colourOf = (place: number) => COLORS[place % COLORS.length]

/**
 * The ring's circumference, about 377. It must follow the r of 60 in the circles below, since the
 * dashes are measured against it.
 */
const AROUND = 2 * Math.PI * 60
const GAP = 1.5

export const ExpenseDistributionPanel = ({
  distribution,
  currency,
  period,
  scope,
}: {
  distribution?: ExpenseDistribution
  currency: string
  period: string
  scope: string
}) => {
  const accounts = distribution?.source === 'indirectExpenses'
  const caption = [accounts ? 'Indirect Expenses accounts' : 'Expense categories', period, scope]
  return (
    <Panel title="Expense distribution" caption={caption.filter(Boolean).join(' · ')}>
      <Distribution distribution={distribution} currency={currency} kind={accounts ? 'account' : 'category'} />
    </Panel>
  )
}

const Distribution = ({
  distribution,
  currency,
  kind,
}: {
  distribution?: ExpenseDistribution
  currency: string
  kind: string
}) => {
  if (distribution?.availability === 'notApplicable') {
    return (
      <PanelState title="Distribution not applicable">Select a company view to compare expense accounts.</PanelState>
    )
  }
  // Null leads to the message for missing data, while an empty list means a measured period
  // without expenses.
  const slices = distribution?.availability === 'measured' ? expenseDistributionSlices(distribution) : null
  if (!distribution || !slices) {
    return (
      <PanelState title="Expense distribution unavailable">
        A breakdown for the selected period is not available.
      </PanelState>
    )
  }
  if (slices.length === 0) {
    return <PanelState title="No expenses in this period">Your expense breakdown will appear here.</PanelState>
  }
  // A credit has no length on a ring, so one amount of 0 or less, or such a total, puts a note in
  // its place. The legend still lists the slices.
  const drawable = distribution.total > 0 && slices.every(({ amount }) => amount > 0)
  return (
    <div className={styles.distribution}>
      <figure
        className={styles.chart}
        aria-label={drawable ? `Expense amounts by ${kind}` : 'Signed expense totals include credits'}
      >
        {drawable ? <Ring slices={slices} /> : <p>Credits included</p>}
        <div className={styles.total}>
          <span>Net expenses</span>
          <Money>{formatDashboardMoney(distribution.total, currency)}</Money>
        </div>
      </figure>
      <ul className={styles.legend} aria-label="Expense amounts and percentages">
        {slices.map(({ id, name, amount, percent }, place) => (
          <li key={id}>
            <span className={styles.dot} style={{ background: colourOf(place) }} />
            <span className={styles.name} title={name}>
              {name}
            </span>
            <span className={styles.share}>{percent === null ? '—' : `${percent.toFixed(1)}%`}</span>
            <Money>{formatDashboardMoney(amount, currency)}</Money>
          </li>
        ))}
      </ul>
    </div>
  )
}

const Ring = ({ slices }: { slices: ExpenseSlice[] }) => {
  const sum = slices.reduce((total, { amount }) => total + amount, 0)
  // A lone slice has no neighbour to be parted from, so its circle stays closed.
  const gap = slices.length > 1 ? GAP : 0
  let start = 0
  return (
    <svg viewBox="0 0 160 160" aria-hidden="true">
      <circle cx="80" cy="80" r="60" className={styles.track} />
      {slices.map(({ id, amount }, place) => {
        // With amounts of 75 and 25 the lengths are about 282.7 and 94.2.
        const length = (amount / sum) * AROUND
        // A negative offset pushes the dash forward, past the arcs before it. It has to be taken
        // before start grows: 0 for the first slice above, about -282.7 for the second.
        const offset = -start
        start += length
        // The gap is cut from the arc, but never more than half of it: a length of 2 is drawn as
        // 1, not as 0.5.
        return (
          <circle
            key={id}
            cx="80"
            cy="80"
            r="60"
            className={styles.arc}
            stroke={colourOf(place)}
            strokeDasharray={`${Math.max(length - gap, length / 2)} ${AROUND}`}
            strokeDashoffset={offset}
          />
        )
      })}
    </svg>
  )
}
