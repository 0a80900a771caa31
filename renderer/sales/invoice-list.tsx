/*
 * Shows sales or purchase invoices under the global filters, with tabs for their payment, and
 * apart from that the totals that stand above such a list. The chosen tab and the filters go to
 * the query, and its records fill a table whose rows open an invoice or save its PDF. One download
 * runs at a time, and while it does the table is locked and its buttons are disabled. The caller's
 * text for an empty list is used only if nothing narrows the list and the month is past its 7th
 * day; otherwise the text suggests a wider choice.
 */
import { ChevronRight, Download } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { numberOf, type RecordSummary } from '../../shared/records.ts'
import {
  Badge,
  type BandFigure,
  bookDayLabel,
  cells,
  comeIntoView,
  FiguresBand,
  formatMoney,
  Money,
  Notice,
  PlainIconButton,
  ReadNotice,
  type ReadProblem,
  RecordId,
  statusTone,
  Tabs,
  useFocusKept,
} from '../kit/index.ts'
import { type ListTexts, NameCell, RecordListFrame, type RecordTable } from '../record-frame/index.ts'
import {
  FiguresScope,
  initialFrom,
  navigate,
  pathSegment,
  releaseCapabilitiesForBackend,
  useAppStore,
  type WorkspaceFilters,
} from '../shell/index.ts'
import { type InvoiceKind, useInvoiceDownload } from './invoice-download.ts'
import styles from './invoice-list.module.css'
import { type InvoiceView, useInvoices } from './sales-queries.ts'

interface InvoiceListProps extends InvoiceKind {
  filters: WorkspaceFilters
  title: string
  partyTitle: string
  viewsLabel: string
  /** Rows offer their PDF. */
  allowOutput: boolean
  /** For rows that name none. */
  currency: string
  /**
   * Stands in the header of the list, beside its title and count.
   */
  action?: ReactNode
  /** `emptyText` is for a business that has none yet. */
  texts: Pick<ListTexts, 'loading' | 'emptyText' | 'loadingMore'>
}

/**
 * Whether an empty list most likely means that there has never been an invoice: nobody has chosen a filter, and the month
 * isn't young.
 */
const showsAll = ({ preset, to, warehouse, shift, customer }: WorkspaceFilters, view: InvoiceView): boolean =>
  view === 'all' && preset === 'this_month' && Number(to.slice(-2)) > 7 && !warehouse && !shift && !customer

/** What tells that nothing is owed, whatever the amount says. */
const markOf = ({ status }: RecordSummary): string | undefined =>
  ['Draft', 'Cancelled'].find(mark => mark.toLowerCase() === status.trim().toLowerCase())

/** Sales or purchase invoices under the global filters, by their payment. */
export const InvoiceList = ({
  filters,
  domain,
  doctype,
  title,
  partyTitle,
  viewsLabel,
  allowOutput,
  currency,
  action,
  texts,
}: InvoiceListProps) => {
  const backend = useAppStore(state => state.session?.backend)
  // The tab that was asked for. What is shown goes by `view` below, which can differ.
  const [chosen, setChosen] = useState<InvoiceView>('all')
  const { invoiceDueDateViews: byDueDate } = releaseCapabilitiesForBackend(backend)
  // Not every backend can tell what isn't due yet. Where it can't, that tab is missing, so a
  // choice left from another backend falls back to "all" instead of selecting a tab that isn't
  // there. Query, tabs and the text for an empty list all have to use this value, not `chosen`.
  const view = chosen === 'not_yet_due' && !byDueDate ? 'all' : chosen
  const invoices = useInvoices(domain, filters, view)
  // `running` is the id of the invoice being saved, or null. It makes one row busy and at the same
  // time disables the buttons of all the others.
  const { running, failure, download } = useInvoiceDownload({ domain, doctype })
  // The button that was pressed is itself disabled during the download, so the focus needs looking
  // after until it ends.
  useFocusKept(running !== null)

  // The totals of the POS know no customer, so what stands above them names none.
  const ofCustomer = backend === 'vyn' && filters.customer ? ` · Customer “${filters.customer}”` : ''
  // "Sales Invoice" becomes "sales invoice" for use within sentences; the plural just adds an "s".
  const noun = doctype.toLowerCase()
  // Used by the row and by its details button, so both open the same page. The id is made fit for
  // a path, as it may hold characters with a meaning there.
  const path = ({ id }: RecordSummary) => `/${domain}/${pathSegment(id)}`
  // Built anew on each render, because its cells depend on the running download, the currency and
  // what the backend can do.
  const table: RecordTable<RecordSummary> = {
    columns: [
      {
        title: partyTitle,
        width: 'minmax(240px, 2.2fr)',
        // Metadata may be absent, and then no email stands below the name.
        cell: ({ title: party, metadata }) => (
          <NameCell mark={initialFrom(party)} title={party}>
            {metadata?.email}
          </NameCell>
        ),
      },
      { title: 'Date issued', width: 'minmax(110px, 1fr)', cell: ({ date }) => bookDayLabel(date, date || '—') },
      {
        title: 'Invoice #',
        width: 'minmax(150px, 1fr)',
        // Only drafts and cancelled invoices get a badge, since their amount isn't owed. The
        // status is compared without regard to case or outer spaces, so " draft" shows as "Draft";
        // a status such as "Paid" shows nothing.
        cell: one => {
          const mark = markOf(one)
          return (
            <span className={styles.number}>
              <RecordId>{`#${numberOf(one)}`}</RecordId>
              {mark && <Badge tone={statusTone(mark)}>{mark}</Badge>}
            </span>
          )
        },
      },
      {
        title: 'Amount',
        width: 'minmax(120px, 1fr)',
        numeric: true,
        // An empty currency falls back to that of the list as well, which `??` would let through.
        cell: one => <Money>{formatMoney(one.amount, one.currency || currency)}</Money>,
      },
      {
        title: 'Actions',
        width: '76px',
        numeric: true,
        // The click doesn't wait for the download; what goes wrong comes back as `failure` and
        // appears as the list's notice. Opening the details is barred meanwhile, because the
        // download gives up without saving once the path has changed.
        cell: one => (
          <span className={cells.actions}>
            {allowOutput && (
              <PlainIconButton
                label={`Download ${numberOf(one)}`}
                icon={Download}
                busy={running === one.id}
                disabled={running !== null}
                onClick={() => void download(one.id)}
              />
            )}
            <PlainIconButton
              label={`View details for ${numberOf(one)}`}
              icon={ChevronRight}
              disabled={running !== null}
              onClick={() => navigate(path(one))}
            />
          </span>
        ),
      },
    ],
    minWidth: 780,
    open: { path, label: one => `Open ${noun} ${numberOf(one)} for ${one.title}` },
    controls: true,
    locked: running !== null,
  }

  return (
    <RecordListFrame
      title={title}
      isPage
      count={`${invoices.count} permission-visible invoices${ofCustomer}`}
      actions={action}
      toolbar={
        <Tabs
          label={viewsLabel}
          value={view}
          tabs={[
            { value: 'paid', label: 'Paid' },
            ...(byDueDate ? [{ value: 'not_yet_due', label: 'Not yet due' } as const] : []),
            { value: 'due', label: byDueDate ? 'Due' : 'Outstanding' },
            { value: 'all', label: 'All' },
          ]}
          onChange={setChosen}
        />
      }
      notice={
        failure && (
          <div ref={comeIntoView}>
            <Notice tone="danger">{failure}</Notice>
          </div>
        )
      }
      table={table}
      records={invoices}
      texts={{
        emptyTitle: 'Nothing to see here',
        allLoaded: `All ${invoices.total} ${noun}s loaded`,
        ...texts,
        ...(!showsAll(filters, view) && {
          emptyText: `No ${noun} matches the chosen period and filters. Choose a longer period, or take a filter away.`,
        }),
      }}
    />
  )
}

/** In place of totals that would have to add up several currencies. */
export const CHOOSE_A_BUSINESS = 'Choose a business in the header to view invoice totals in its currency.'

/** The totals above a list, or why there are none. */
export const InvoiceTotals = ({
  filters,
  ofSales,
  failure,
  problem,
  figures,
}: {
  /** What the totals are narrowed by. */
  filters: Partial<WorkspaceFilters>
  ofSales?: boolean
  /**
   * Takes the place of the figures, and silences `problem` too, so that a single reason is given.
   * `CHOOSE_A_BUSINESS` is such a text.
   */
  failure?: string
  /**
   * Shown above the figures and not instead of them: figures that were read before can stay in
   * view.
   */
  problem: ReadProblem | null
  figures: readonly BandFigure[]
}) => (
  <>
    {!failure && <ReadNotice problem={problem} />}
    <FiguresScope filters={filters} ofSales={ofSales} />
    {failure ? <p className={styles.noTotals}>{failure}</p> : <FiguresBand figures={figures} />}
  </>
)
