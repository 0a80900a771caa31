/*
 * Shows how a product or contact did over a period: figures, monthly trends and recent documents.
 * The period in use is `range`, while `fields` holds what is being typed; Apply moves the one into
 * the other, and that leads to a new read. Without a range the server chooses the period, and its
 * answer fills the fields. Company and location come from the filters in the app's store, so
 * changing them here changes them for other pages too. Each answer is checked against the record
 * before any of it is drawn.
 */
import { useQuery } from '@tanstack/react-query'
import { type FormEvent, useState } from 'react'
import { noRights } from '../../shared/area-access.ts'
import type { ContactKind } from '../../shared/contact-access.ts'
import { normalizeRecordPerformance, type RecordPerformance } from '../../shared/record-performance.ts'
import {
  Button,
  DateField,
  ErrorState,
  FiguresBand,
  Money,
  ReadNotice,
  SelectField,
  Spinner,
  useFocusKept,
  useReading,
} from '../kit/index.ts'
import {
  businessQuery,
  inventoryScopeParams,
  Link,
  pathSegment,
  releasePurchaseAccess,
  releaseSalesAccess,
  useAppStore,
  warehouseScopeOptions,
} from '../shell/index.ts'
import { MonthChart } from './month-chart.tsx'
import styles from './performance.module.css'
import { formatPerformanceValue, type PerformanceCurrency } from './performance-value.ts'

export interface PerformanceTarget {
  domain: 'inventory' | 'contacts'
  /**
   * For contacts, a missing kind counts as customer when the answer is checked.
   */
  contactKind?: ContactKind
  id: string
}

interface Range {
  from: string
  to: string
}

/**
 * Always 365 days: a period from one date to the same date a year later is too long if a 29
 * February lies between.
 */
const YEAR_MS = 365 * 86_400_000

/** What the server reads too: both days, in order, and at most a year apart. */
const isRange = ({ from, to }: Range): boolean => {
  // Days without a time are read as UTC, so a change of the clocks cannot shift the span. An empty
  // field gives NaN, which fails both comparisons below.
  const span = Date.parse(to) - Date.parse(from)
  // The pattern is needed as `Date.parse` would also take "2026" alone. One day as both start and
  // end passes, with a span of 0.
  return [from, to].every(day => /^\d{4}-\d{2}-\d{2}$/.test(day)) && span >= 0 && span <= YEAR_MS
}

const usePerformance = ({ domain, contactKind, id }: PerformanceTarget, range: Range | null) => {
  const filters = useAppStore(state => state.filters)
  // While `range` is null, neither `from` nor `to` is sent.
  const { queryKey, queryFn: read } = businessQuery(['record-performance'], 'record_performance', {
    domain,
    name: id,
    ...(contactKind && { contact_kind: contactKind }),
    ...inventoryScopeParams(filters),
    ...range,
  })
  const type = domain === 'inventory' ? 'item' : (contactKind ?? 'customer')
  // Checked within the query, so that an answer about another record becomes the query's error,
  // with a way to retry, and not figures under the wrong name.
  return useQuery({ queryKey, queryFn: async () => normalizeRecordPerformance(await read(), { type, id }) })
}

/** How one product, customer or supplier did over a period. */
export const RecordPerformancePanel = (target: PerformanceTarget) => {
  // Null stands for the period that the server chooses.
  const [range, setRange] = useState<Range | null>(null)
  // As typed, and perhaps not a valid range yet. Nothing is asked for until Apply.
  const [fields, setFields] = useState<Range>({ from: '', to: '' })
  // The answer that last filled the fields.
  const [told, setTold] = useState<RecordPerformance>()
  const query = usePerformance(target, range)
  const { data } = query
  const { loading, error, retry, problem } = useReading(query)
  useFocusKept(query.isFetching)
  // The server's own period fills the fields; what is typed meanwhile stays until the next answer.
  if (!range && data && data !== told) {
    // State may be set during a drawing: React then starts it again at once. Remembering the
    // answer is what ends this, since the condition no longer holds the second time.
    setTold(data)
    setFields({ from: data.period.from, to: data.period.to })
  }

  const apply = (event: FormEvent) => {
    event.preventDefault()
    // The fields may be half typed or a read under way; then the old range stays. This is the same
    // condition that disables the button.
    if (isRange(fields) && !query.isFetching) setRange(fields)
  }
  const toDefault = () => {
    setRange(null)
    // The default period may come straight from the cache, as the very object that `told` still
    // holds. Unless that is forgotten, the fields would keep the days of the range just left.
    setTold(undefined)
  }

  return (
    <section aria-label="Record performance" className={styles.panel}>
      <header className={styles.heading}>
        <h2>Performance</h2>
        {data && <Period {...data.period} />}
      </header>
      <div className={styles.choices}>
        <form onSubmit={apply}>
          <DateField
            label={<Named as="Performance from date">From</Named>}
            value={fields.from}
            max={fields.to || undefined}
            onChange={from => setFields({ ...fields, from })}
          />
          <DateField
            label={<Named as="Performance to date">To</Named>}
            value={fields.to}
            min={fields.from || undefined}
            onChange={to => setFields({ ...fields, to })}
          />
          <Button type="submit" disabled={!isRange(fields) || query.isFetching}>
            Apply
          </Button>
          {range && (
            <Button variant="ghost" onClick={toDefault}>
              Last 12 months
            </Button>
          )}
        </form>
        <Scope />
      </div>
      {loading && (
        <p role="status" className={styles.quiet}>
          <Spinner /> Loading performance…
        </p>
      )}
      {error && <ErrorState message={error.message} retry={retry} />}
      <ReadNotice problem={problem} />
      {data && !error && <Figures performance={data} />}
    </section>
  )
}

/** The whole name for those who don't see where the field stands. */
const Named = ({ as: name, children }: { as: string; children: string }) => (
  <>
    <span aria-hidden="true">{children}</span>
    <span className={styles.unseen}>{name}</span>
  </>
)

const useLocations = () => {
  const company = useAppStore(state => state.filters.company)
  const session = useAppStore(state => state.session)
  // Without a chosen company all warehouses of the session count; without a session there are
  // none.
  const within = (session?.warehouses ?? []).filter(one => !company || one.company === company)
  return warehouseScopeOptions(within, session?.backend)
}

/**
 * Names the period and the scope in one line, such as "2025-06-01 – 2026-05-31 · Asia/Dubai".
 * Parts without a value drop out together with their dots.
 */
const Period = ({ from, to, timezone }: RecordPerformance['period']) => {
  const { company, warehouse } = useAppStore(state => state.filters)
  // The filter holds the location's value, so its label has to be looked up.
  const location = useLocations().find(({ value }) => value === warehouse)?.label
  return <p>{[`${from} – ${to}`, timezone, company, location].filter(Boolean).join(' · ')}</p>
}

/** Changes the filters that every page shares. */
const Scope = () => {
  // The select fields work with an empty string where the filters have undefined; `||` turns it
  // back on a choice. Choosing a company also clears the warehouse, which may belong to another
  // one. "Select company" is offered only until there is a company.
  const { company = '', warehouse = '' } = useAppStore(state => state.filters)
  const session = useAppStore(state => state.session)
  const setFilters = useAppStore(state => state.setFilters)
  const companies = (session?.companies ?? []).map(({ name }) => ({ value: name, label: name }))
  return (
    <div>
      <SelectField
        label={<Named as="Performance company">Company</Named>}
        value={company}
        choices={[...(company ? [] : [{ value: '', label: 'Select company' }]), ...companies]}
        onChange={chosen => setFilters({ company: chosen || undefined, warehouse: undefined })}
      />
      <SelectField
        label={<Named as="Performance location">Location</Named>}
        value={warehouse}
        choices={[{ value: '', label: 'All permitted locations' }, ...useLocations()]}
        onChange={chosen => setFilters({ warehouse: chosen || undefined })}
      />
    </div>
  )
}

/**
 * Tells when a current figure was taken: `2026-05-01T10:20:30.123Z` becomes "As of 2026-05-01
 * 10:20:30 UTC". Figures on any other basis get no note, as the heading already names their
 * period.
 */
const asOf = ({ basis, as_of: time }: RecordPerformance['metrics'][number]): string | undefined => {
  if (basis !== 'current') return undefined
  return time ? `As of ${time.replace('T', ' ').replace(/\.\d+Z$/, ' UTC')}` : 'Current'
}

/**
 * Lays out an answer that has passed the check. Figures, notes and the list of what is unavailable
 * leave no trace when empty, whereas an empty series or an empty list of documents says so in
 * words.
 */
const Figures = ({ performance }: { performance: RecordPerformance }) => {
  const { metrics, notes, unavailable, series, currency } = performance
  return (
    <>
      {metrics.length > 0 && (
        <FiguresBand
          figures={metrics.map(one => ({
            label: one.label,
            value: formatPerformanceValue(one.value, one.unit, currency),
            note: asOf(one),
          }))}
        />
      )}
      {notes.map(note => (
        <p key={note} className={styles.quiet}>
          {note}
        </p>
      ))}
      {unavailable.length > 0 && (
        <div className={styles.unavailable}>
          <h3>Unavailable for this view</h3>
          {unavailable.map(text => (
            <p key={text}>{text}</p>
          ))}
        </div>
      )}
      <div className={styles.trends}>
        {series.map(one => (
          <Trend key={one.key} series={one} currency={currency} />
        ))}
      </div>
      <RecentTransactions performance={performance} />
    </>
  )
}

const Trend = ({
  series: { label, unit, points },
  currency,
}: {
  series: RecordPerformance['series'][number]
  currency: PerformanceCurrency
}) => {
  // The text is formatted from the value as it came, and only the height goes through a number.
  // Table and tooltip therefore show the same figure, however coarse the bar is.
  const values = points.map(({ date, value }) => ({
    month: date,
    text: formatPerformanceValue(value, unit, currency),
    height: Number(value),
  }))
  // One height beyond 2^53 - 1, such as 9007199254740993.005, takes the chart away for the whole
  // series, and the table opens in its place. NaN fails the comparison as well. The length is
  // checked apart because `every` is true for an empty list.
  const plotted = values.length > 0 && values.every(({ height }) => Math.abs(height) <= Number.MAX_SAFE_INTEGER)
  return (
    <article>
      <h3>{label}</h3>
      {plotted && <MonthChart label={label} values={values} />}
      <details open={!plotted}>
        <summary>View monthly values</summary>
        {values.length === 0 ? (
          <p>No monthly values in this period.</p>
        ) : (
          <table className={styles.table}>
            <thead>
              <tr>
                <th scope="col">Month</th>
                <th scope="col">{label}</th>
              </tr>
            </thead>
            <tbody>
              {values.map(({ month, text }) => (
                <tr key={month}>
                  <td>{month}</td>
                  <td>
                    <Money>{text}</Money>
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
      </details>
    </article>
  )
}

/**
 * Lists the latest documents, each linked only if the account may open its kind.
 */
const RecentTransactions = ({ performance }: { performance: RecordPerformance }) => {
  // Without a session nothing is linked, but the rows are still shown.
  const account = useAppStore(state => state.session) ?? noRights
  // A missing right leaves `false` here instead of a path, and the name is then drawn as plain
  // text.
  const paths = {
    invoices: releaseSalesAccess(account) && '/sales',
    purchases: releasePurchaseAccess(account) && '/purchases',
  }
  const { recent_documents: documents, currency } = performance
  return (
    <section aria-label="Recent transactions" className={styles.recent}>
      <h3>Recent transactions</h3>
      {documents.length === 0 ? (
        <p>No visible transactions in this period.</p>
      ) : (
        <table className={styles.table}>
          <thead>
            <tr>
              <th scope="col">Document</th>
              <th scope="col">Date</th>
              <th scope="col">Status</th>
              <th scope="col">Amount</th>
            </tr>
          </thead>
          <tbody>
            {documents.map(({ id, resource, reference, date, status, total }) => {
              const path = paths[resource]
              // `||` and not `??`, since a reference may be an empty string; then the id has to
              // do. The row's key also takes in the resource, as an invoice and a purchase could
              // share an id.
              const name = reference || id
              return (
                <tr key={`${resource} ${id}`}>
                  <td>{path ? <Link to={`${path}/${pathSegment(id)}`}>{name}</Link> : name}</td>
                  <td>{date}</td>
                  <td>{status}</td>
                  <td>
                    <Money>{formatPerformanceValue(total, 'money', currency)}</Money>
                  </td>
                </tr>
              )
            })}
          </tbody>
        </table>
      )}
    </section>
  )
}
