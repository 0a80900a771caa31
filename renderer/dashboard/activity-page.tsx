import { ChevronRight, Inbox } from 'lucide-react'
import type { DashboardTransaction } from '../../shared/dashboard.ts'
import {
  Badge,
  cells,
  EmptyState,
  ErrorState,
  formatMoney,
  Money,
  PageLoader,
  RecordId,
  RecordList,
  RecordListHead,
  RecordListHeadCell,
  RecordListHeader,
  RecordListLoadMore,
  RecordListNotice,
  RecordListRow,
  RecordListState,
  RecordListTable,
  statusTone,
  useNextPageSentinel,
  useReading,
} from '../kit/index.ts'
import { dashboardNeedsCompany, FilterBar, navigate, useAppStore } from '../shell/index.ts'
import styles from './activity-page.module.css'
import { useActivity } from './dashboard-queries.ts'
import { TransactionIcon } from './rows.tsx'
import { transactionLabel, transactionRoute } from './transactions.ts'

/** Everything that was posted, the newest first, as the server orders it. */
export const ActivityPage = () => {
  const session = useAppStore(state => state.session)
  const filters = useAppStore(state => state.filters)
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

const Feed = () => {
  const filters = useAppStore(state => state.filters)
  const feed = useActivity(filters)
  const { data, hasNextPage, isFetchingNextPage } = feed
  const { loading, error, retry, problem, nextProblem } = useReading(feed)
  const sentinelRef = useNextPageSentinel(feed)

  if (error) return <ErrorState message={error.message} retry={retry} />
  if (loading || !data) return <PageLoader />

  // What is posted while the list is read pushes others on to the next page, where they come a second time.
  const transactions = new Map(
    data.pages.flatMap(({ records }) => records.map(one => [`${one.type} ${one.id}`, one] as const)),
  )
  const total = data.pages[0]?.total ?? 0
  return (
    <RecordList>
      <RecordListHeader title="Business activity" description={`${total} permission-visible transactions`} />
      <RecordListNotice problem={problem} />
      {transactions.size > 0 ? (
        <>
          <RecordListTable label="Business activity" className={styles.table}>
            <RecordListHead>
              <RecordListHeadCell>Transaction</RecordListHeadCell>
              <RecordListHeadCell>Date / reference</RecordListHeadCell>
              <RecordListHeadCell>Status</RecordListHeadCell>
              <RecordListHeadCell numeric>Value</RecordListHeadCell>
            </RecordListHead>
            {[...transactions].map(([key, transaction]) => (
              <TransactionRow key={key} transaction={transaction} />
            ))}
          </RecordListTable>
          <RecordListLoadMore
            sentinelRef={sentinelRef}
            loading={isFetchingNextPage}
            loadingLabel="Loading more activity…"
            problem={nextProblem}
            endLabel={hasNextPage ? undefined : `All ${total} transactions loaded`}
          />
        </>
      ) : (
        <RecordListState
          icon={Inbox}
          title="No business activity"
          description="Transactions matching these filters will appear here."
        />
      )}
    </RecordList>
  )
}

const TransactionRow = ({ transaction }: { transaction: DashboardTransaction }) => {
  const { id, type, party, date, status, amount, currency } = transaction
  return (
    <RecordListRow as="button" onClick={() => navigate(transactionRoute(transaction))}>
      <span role="cell" className={cells.primary}>
        <TransactionIcon type={type} />
        <span>
          <strong>{party}</strong>
          <small>{transactionLabel(type)}</small>
        </span>
      </span>
      <span role="cell" className={cells.stacked}>
        <strong>{date}</strong>
        <small>
          <RecordId>{id}</RecordId>
        </small>
      </span>
      <span role="cell">
        <Badge tone={statusTone(status)}>{status}</Badge>
      </span>
      <span role="cell" className={cells.value}>
        <Money>{formatMoney(amount, currency)}</Money>
        <ChevronRight />
      </span>
    </RecordListRow>
  )
}
