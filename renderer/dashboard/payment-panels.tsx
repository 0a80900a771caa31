/*
 * Shows how much of the invoices, expenses and purchases is paid, one panel for each. The panels
 * take the same props and first ask the measured areas whether their amounts can be relied on; if
 * not, a message replaces the figures and the link goes too. Measured amounts then pass through
 * paymentProgress for the bar, and through Amounts or Timeline for the lines below it. Invoice and
 * purchase amounts come from the snapshot, but the expense split comes from the areas, where it
 * has already been checked.
 */
import type { DashboardSnapshot } from '../../shared/dashboard.ts'
import { classes, formatDashboardMoney, Money, ProgressBar } from '../kit/index.ts'
import { type Progress, paymentProgress, progressLabel } from './amounts.ts'
import type { MeasuredAreas } from './measured-areas.ts'
import { Panel, PanelState } from './panel.tsx'
import styles from './payment-panels.module.css'

interface Props {
  snapshot: DashboardSnapshot
  areas: MeasuredAreas
  currency: string
  period: string
  /** The account may open the records behind the panel. */
  opens: boolean
  /** The back end knows when amounts fall due. */
  dueDates: boolean
}

/**
 * The bar and the text use separate numbers from the same progress: width fills the bar, percent
 * goes into the label.
 */
const PaidBar = ({ label, progress: { percent, width } }: { label: string; progress: Progress }) => (
  <div className={styles.progress}>
    <ProgressBar value={width} label={label} />
    <strong>{progressLabel(percent)}</strong>
  </div>
)

const Amounts = ({ amounts, currency }: { amounts: [label: string, amount: number][]; currency: string }) => (
  <dl className={styles.amounts}>
    {amounts.map(([label, amount]) => (
      <div key={label}>
        <dt>{label}</dt>
        <dd>
          <Money>{formatDashboardMoney(amount, currency)}</Money>
        </dd>
      </div>
    ))}
  </dl>
)

const Timeline = ({
  title = 'Payment timeline',
  lines,
  late,
  currency,
}: {
  title?: string
  /**
   * Order matters when late is set, because the overdue amount is found by its place at the end.
   * Labels serve as keys and must differ within one timeline.
   */
  lines: [label: string, amount: number][]
  /** The last line is past due. */
  late?: boolean
  currency: string
}) => (
  <div className={styles.timeline}>
    <h3>{title}</h3>
    <dl>
      {lines.map(([label, amount], place) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd className={classes(late && place === lines.length - 1 && amount > 0 && styles.late)}>
            <Money>{formatDashboardMoney(amount, currency)}</Money>
          </dd>
        </div>
      ))}
    </dl>
  </div>
)

export const InvoicePayments = ({ snapshot: { invoices }, areas, currency, period, opens, dueDates }: Props) => {
  const measured = areas.invoices === 'measured'
  const { total, paid, notYetDue, dueToday, overdue, outstanding } = invoices
  // Tests for a number and not for truth, so a dueToday of 0 keeps its line and the last one reads
  // "Past due". Without a number that line is dropped and the overdue amount is labelled "Due". It
  // stays last in both cases, where Timeline looks for the late one.
  const today = typeof dueToday === 'number'
  return (
    <Panel
      title="Invoice Payments"
      caption={period}
      link={measured && opens && { to: '/sales/invoices', label: 'View invoices' }}
    >
      {measured ? (
        <>
          <p className={styles.figure}>
            <Money>{formatDashboardMoney(paid, currency)}</Money>
            <span>/ {formatDashboardMoney(total.value, currency)}</span>
          </p>
          <PaidBar label="Invoices paid" progress={paymentProgress(paid, total.value)} />
          {dueDates ? (
            <Timeline
              late
              currency={currency}
              lines={[
                ['Not yet due', notYetDue],
                ...(today ? [['Due today', dueToday] as [string, number]] : []),
                [today ? 'Past due' : 'Due', overdue],
              ]}
            />
          ) : (
            <Timeline title="Payment status" currency={currency} lines={[['Outstanding', outstanding]]} />
          )}
        </>
      ) : (
        <PanelState title="Invoice data unavailable">This view could not measure invoice payments.</PanelState>
      )}
    </Panel>
  )
}

/**
 * Reads no amounts from the snapshot. For claims, measuredAreas has taken the split from the
 * claims' own payments, which is why title and caption change along with it.
 */
export const ExpensePayments = ({ areas, currency, period, opens }: Props) => {
  const { claims, expenses, expensePayments: split } = areas
  // Both conditions are needed: the area can be measured while its split is unknown, and then the
  // panel reports missing data. The null check also lets TypeScript treat split as present in the
  // branch below.
  const measured = expenses === 'measured' && split !== null
  return (
    <Panel
      title={claims ? 'Expense claims' : 'Expenses'}
      caption={claims ? `${period} · Payable after advances` : period}
      link={measured && opens && { to: '/expenses', label: 'View expenses' }}
    >
      {measured ? (
        <>
          <p className={styles.figure}>
            <Money>{formatDashboardMoney(split.total, currency)}</Money>
          </p>
          <PaidBar label="Expenses paid" progress={paymentProgress(split.paid, split.total)} />
          <Amounts
            currency={currency}
            amounts={[
              ['Paid', split.paid],
              ['Unpaid', split.unpaid],
            ]}
          />
        </>
      ) : expenses === 'notApplicable' ? (
        <PanelState title="Expense payments not applicable">
          Select a company view to measure expense payments.
        </PanelState>
      ) : (
        <PanelState title={claims ? 'Claim payment data unavailable' : 'Expense payment data unavailable'}>
          This view could not measure the paid and unpaid amounts.
        </PanelState>
      )}
    </Panel>
  )
}

export const PurchasePayments = ({ snapshot: { purchases }, areas, currency, period, opens, dueDates }: Props) => {
  // A missing block needs its own test, since measuredAreas calls purchases measured when there is
  // no block and nothing else is said. Purchases that don't apply remove the panel entirely,
  // whereas unavailable ones keep it with a message.
  if (!purchases || areas.purchases === 'notApplicable') return null
  // Unavailable also covers a block whose amounts don't settle against its total, so the figures
  // below are drawn only from amounts that passed that check.
  const measured = areas.purchases === 'measured'
  // Paid and outstanding are shown whenever the block is measured; notYetDue and overdue wait for
  // a back end that knows due dates. There is no line for today here, so overdue is always the
  // second and last one.
  const { total, paid, outstanding, notYetDue, overdue } = purchases
  return (
    <Panel
      title="Purchase payments"
      caption={period}
      link={measured && opens && { to: '/purchases/invoices', label: 'View purchase invoices' }}
    >
      {measured ? (
        <>
          <p className={styles.figure}>
            <Money>{formatDashboardMoney(total.value, currency)}</Money>
          </p>
          <PaidBar label="Purchases paid" progress={paymentProgress(paid, total.value)} />
          <Amounts
            currency={currency}
            amounts={[
              ['Paid', paid],
              ['Outstanding', outstanding],
            ]}
          />
          {dueDates && (
            <Timeline
              late
              currency={currency}
              lines={[
                ['Not yet due', notYetDue],
                ['Past due', overdue],
              ]}
            />
          )}
        </>
      ) : (
        <PanelState title="Purchase payment data unavailable">
          This view could not measure the paid and outstanding amounts.
        </PanelState>
      )}
    </Panel>
  )
}
