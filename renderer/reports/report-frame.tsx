/*
 * Lays out one sales report: links to the reports, a header, a table closed by a totals row,
 * footnotes and optional page controls. The page describes each column once, and that one list
 * drives the grid widths, the headings, the cells and the totals. A single check decides whether
 * rows or a message stand below the headings. The frame keeps no state: the answer, the reading
 * and the pages are handed in, so what it shows follows from its props alone.
 */
import { Building2, type LucideIcon, PackageSearch, Users } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import {
  cells,
  classes,
  formatMoney,
  formatQuantity,
  Money,
  type NumberedPages,
  type Reading,
  RecordList,
  RecordListFailure,
  RecordListHead,
  RecordListHeadCell,
  RecordListHeader,
  RecordListLoading,
  RecordListNotice,
  RecordListPagination,
  RecordListRow,
  RecordListState,
  RecordListTable,
} from '../kit/index.ts'
import { Link, useLocation } from '../shell/index.ts'
import type { ReportWindow } from './report-queries.ts'
import styles from './reports.module.css'

/**
 * Pages build their totals on each render, before the first answer too, so a missing figure has to
 * format as 0 instead of failing. The frame holds the totals back until there are rows, so that 0
 * isn't seen while loading.
 */
export const reportMoney = (value: number | undefined, currency: string) => (
  <Money>{formatMoney(value ?? 0, currency)}</Money>
)
export const reportQuantity = (value: number | undefined): string => formatQuantity(value ?? 0)

/**
 * The title is also the React key of the heading, the cell and the total, so two columns of one
 * report can't share a title.
 */
export interface ReportColumn<Row> {
  title: string
  width: string
  numeric?: boolean
  cell: (row: Row) => ReactNode
  /** What stands below the rows. */
  total?: ReactNode
}

/**
 * Only a shift's end is marked as excluded: "Night — 2025-02-28 22:00 → 2025-03-01 06:00 (excl.)".
 * A date range shows its two days without a mark.
 */
const windowLabel = (window: ReportWindow): string =>
  window.mode === 'shift'
    ? `${window.shift} — ${window.start} → ${window.end} (excl.)`
    : `${window.from} → ${window.to}`

/**
 * The shift note comes first, then the count of untimed invoices: 3 gives "3 invoices without…", 1
 * gives "1 invoice without…" and 0 gives no line. The texts serve as React keys, so they have to
 * differ from each other.
 */
const footnotes = (window: ReportWindow, untimed: number): string[] => [
  ...(window.mode === 'shift' ? ['Windows reflect current shift configuration.'] : []),
  ...(untimed > 0 ? [`${untimed} invoice${untimed === 1 ? '' : 's'} without a posting time counted at 00:00.`] : []),
]

/** One of the sales reports: what it covers, its rows with their totals, and what is to be known about them. */
export const ReportFrame = <Row,>({
  title,
  description,
  covers,
  icon,
  tools,
  columns,
  rows,
  keyOf,
  answer,
  reading,
  pages,
}: {
  title: string
  /** Until there is an answer. */
  description: string
  /** How many of what, as "12 products". */
  covers: string
  icon: LucideIcon
  tools: ReactNode
  columns: readonly ReportColumn<Row>[]
  rows: readonly Row[]
  /**
   * Has to be unique among the rows shown, since it becomes the React key of the row.
   */
  keyOf: (row: Row) => string
  /**
   * An answer without a window shows only `covers` in the header, and no footnotes even if
   * invoices are untimed.
   */
  answer?: { window?: ReportWindow; untimedInvoices: number }
  /** Absent while a business has to be chosen first. */
  reading?: Reading
  /**
   * Left out by a report that comes in one piece; then there are no page controls.
   */
  pages?: NumberedPages
}) => {
  // Joins the widths into one value, such as "64px minmax(220px, 2fr)", for the stylesheet to use.
  // The cast is needed because CSSProperties knows no custom properties.
  const layout = { '--columns': columns.map(({ width }) => width).join(' ') } as CSSProperties
  const window = answer?.window
  const notes = window ? footnotes(window, answer.untimedInvoices) : []

  /** Below the headings, when there are no rows. */
  const state = () => {
    // Has to come first: without a reading there is no loading or error to ask about.
    if (!reading) {
      return (
        <RecordListState
          icon={Building2}
          title="Choose a business to view this report"
          description="Your businesses use different currencies. Select a business in the header to view its totals."
        />
      )
    }
    if (reading.loading) {
      return <RecordListLoading title="Loading report…" />
    }
    // Loading and failure are both ruled out before the rows are counted. A first read that failed
    // leaves no rows either, and would otherwise pass for a window without sales.
    if (reading.error) {
      return <RecordListFailure error={reading.error} retry={reading.retry} />
    }
    if (rows.length === 0) {
      return (
        <RecordListState
          icon={icon}
          title="No sales in this window"
          description="Submitted sales invoices in the selected window will appear here."
        />
      )
    }
    return null
  }
  // Null means that rows and totals are shown. Anything else takes the place of both, so a message
  // doesn't stand beside totals of zero.
  const instead = state()

  return (
    <section aria-label={title}>
      <ReportLinks />
      <RecordList style={layout}>
        <RecordListHeader
          title={title}
          isPage
          description={
            <span aria-live="polite">
              {answer ? [covers, window && windowLabel(window)].filter(Boolean).join(' · ') : description}
            </span>
          }
          actions={tools}
        />
        <RecordListNotice problem={reading?.problem ?? null} />
        <RecordListTable label={`${title} rows`}>
          <RecordListHead>
            {columns.map(({ title: heading, numeric }) => (
              <RecordListHeadCell key={heading} numeric={numeric}>
                {heading}
              </RecordListHeadCell>
            ))}
          </RecordListHead>
          {!instead && (
            <>
              {rows.map(row => (
                <RecordListRow key={keyOf(row)} className={styles.row}>
                  {columns.map(({ title: heading, numeric, cell }) => (
                    <span key={heading} role="cell" className={classes(numeric && cells.numeric)}>
                      {cell(row)}
                    </span>
                  ))}
                </RecordListRow>
              ))}
              <RecordListRow className={classes(styles.row, styles.totals)}>
                {columns.map(({ title: heading, numeric, total }) => (
                  <span key={heading} role="cell" className={classes(numeric && cells.numeric)}>
                    {total}
                  </span>
                ))}
              </RecordListRow>
            </>
          )}
        </RecordListTable>
        {instead}
        {notes.length > 0 && (
          <div className={styles.notes}>
            {notes.map(note => (
              <p key={note}>{note}</p>
            ))}
          </div>
        )}
        {pages && (
          <RecordListPagination
            page={pages.current}
            pages={pages.count}
            onPrevious={() => pages.turnTo(pages.current - 1)}
            onNext={() => pages.turnTo(pages.current + 1)}
          />
        )}
      </RecordList>
    </section>
  )
}

/**
 * Each `to` is the target of the link and also what the current path is compared with, letter for
 * letter, to mark the open report.
 */
const reports = [
  { to: '/sales/reports/products', label: 'Products sold', icon: PackageSearch },
  { to: '/sales/reports/salespeople', label: 'Salesperson performance', icon: Users },
]

const ReportLinks = () => {
  const { pathname: path } = useLocation()
  return (
    <nav aria-label="Sales reports" className={styles.links}>
      {reports.map(({ to, label, icon: Icon }) => (
        <Link key={to} to={to} aria-current={path === to ? 'page' : undefined}>
          <Icon />
          {label}
        </Link>
      ))}
    </nav>
  )
}
