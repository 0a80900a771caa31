/*
 * Shows the posted transactions as a table that loads further as it is scrolled. `ActivityPage`
 * decides from the filters and the session whether a business must be chosen first, and only
 * otherwise mounts `Feed`. `Feed` reads the same filters from the store, fetches through
 * `useActivity` and hands the result to `RecordListFrame`, which draws it by the column
 * descriptions in `table`.
 */
import {
  Badge,
  cells,
  EmptyState,
  ErrorState,
  formatMoney,
  Money,
  PageLoader,
  RecordId,
  statusTone,
} from '../kit/index.ts'
import { RecordListFrame, type RecordTable, StackedCell } from '../record-frame/index.ts'
import { dashboardNeedsCompany, FilterBar, useAppStore } from '../shell/index.ts'
import styles from './activity-page.module.css'
import { type ActivityEntry, useActivity } from './dashboard-queries.ts'
import { TransactionIcon } from './rows.tsx'
import { transactionLabel, transactionRoute } from './transactions.ts'

/** Everything that was posted, the newest first, as the server orders it. */
export const ActivityPage = () => {
  const session = useAppStore(state => state.session)
  const filters = useAppStore(state => state.filters)
  // While this holds, `Feed` isn't mounted, so its query doesn't run and no amounts of different
  // currencies are listed together.
  const needsCompany = dashboardNeedsCompany(filters, session)
  return (
    <div className={styles.page}>
      <FilterBar />
      {needsCompany ? (
        <EmptyState
          title="Choose a business to view activity"
          description="Your businesses use different currencies. Select a business to view its activity."
        />
      ) : (
        <Feed />
      )}
    </div>
  )
}

/**
 * Kept outside the components, so that each render passes the same object. A row opens the path
 * that `transactionRoute` gives for its transaction.
 */
const table: RecordTable<ActivityEntry> = {
  columns: [
    {
      title: 'Transaction',
      width: 'minmax(240px, 1.6fr)',
      cell: ({ transaction: { type, party } }) => (
        <span className={cells.primary}>
          <TransactionIcon type={type} />
          <span>
            <strong>{party}</strong>
            <small>{transactionLabel(type)}</small>
          </span>
        </span>
      ),
    },
    {
      title: 'Date / reference',
      width: 'minmax(150px, 0.9fr)',
      cell: ({ transaction: { id, date } }) => (
        <StackedCell title={date}>
          <RecordId>{id}</RecordId>
        </StackedCell>
      ),
    },
    {
      title: 'Status',
      width: 'minmax(110px, 0.6fr)',
      cell: ({ transaction: { status } }) => (
        <Badge tone={statusTone(status, { 'partly-paid': 'success' })}>{status}</Badge>
      ),
    },
    {
      title: 'Value',
      width: 'minmax(160px, 0.8fr)',
      numeric: true,
      cell: ({ transaction: { amount, currency } }) => <Money>{formatMoney(amount, currency)}</Money>,
    },
  ],
  open: { path: ({ transaction }) => transactionRoute(transaction) },
}

const Feed = () => {
  const filters = useAppStore(state => state.filters)
  const feed = useActivity(filters)
  // This replaces the whole list. A failure after which the rows should stay must therefore not
  // arrive as `feed.error`; it belongs to what the frame gets through `records`.
  if (feed.error) return <ErrorState message={feed.error.message} retry={feed.retry} />
  if (feed.loading) return <PageLoader />

  // The server's count, not the number of rows: when pages overlap, 43 rows can stand under "All
  // 45 transactions loaded".
  const { total } = feed
  return (
    <RecordListFrame
      title="Business activity"
      count={`${total} permission-visible transactions`}
      table={table}
      records={feed}
      texts={{
        loading: 'Loading activity…',
        loadingMore: 'Loading more activity…',
        allLoaded: `All ${total} transactions loaded`,
        emptyTitle: 'No business activity',
        emptyText: 'Transactions matching these filters will appear here.',
      }}
    />
  )
}
