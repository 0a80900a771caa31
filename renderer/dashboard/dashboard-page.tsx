/*
 * Decides what the dashboard page shows: a request to choose a business, a shell of tiles with a
 * loader or a failure, or the snapshot with a line on how fresh it is. Content takes the session
 * and the chosen filters from the app store, fits the filters to the back end and lets
 * useDashboard read by them. Its branches run in order, so the last can count on a result.
 */
import { useMemo, useState } from 'react'
import { noRights } from '../../shared/area-access.ts'
import {
  EmptyState,
  ErrorState,
  Notice,
  PageLoader,
  PageTitle,
  ReadNotice,
  RetryButton,
  Spinner,
} from '../kit/index.ts'
import {
  dashboardFiltersForBackend,
  dashboardNeedsCompany,
  FiguresScope,
  releasePurchaseAccess,
  useAppStore,
  vynAiAccountScope,
} from '../shell/index.ts'
import type { CashflowView } from './cashflow-panel.tsx'
import styles from './dashboard.module.css'
import { DashboardLayout } from './dashboard-layout.tsx'
import { type DashboardResult, useDashboard } from './dashboard-queries.ts'
import { freshness } from './freshness.ts'
import { DashboardPulseShell } from './pulse-strip.tsx'

export const DashboardPage = () => (
  <>
    <PageTitle className={styles.quiet}>Dashboard</PageTitle>
    <Content />
  </>
)

const Content = () => {
  const session = useAppStore(state => state.session)
  const chosen = useAppStore(state => state.filters)
  const backend = session?.backend
  const filters = useMemo(() => dashboardFiltersForBackend(chosen, backend), [chosen, backend])
  const needsCompany = dashboardNeedsCompany(chosen, session)
  const account = session && vynAiAccountScope(session)
  // The last argument holds reading back until a business is chosen. The hook is still called
  // then, because hooks must run in the same order on each render; the early return has to stay
  // below them.
  const { result, error, loading, updating, problem, offline, retry } = useDashboard(filters, account, !needsCompany)
  // Kept above DashboardLayout, so the choice outlives the times when the shell takes the layout's
  // place.
  const [view, setView] = useState<CashflowView>('flow')

  if (needsCompany) {
    return (
      <EmptyState
        title="Choose a business to view dashboard totals"
        description="Your businesses use different currencies. Select a business in the header to view its totals."
      />
    )
  }
  // An error wins even over a result, so the figures go. A problem leaves them up and is told in a
  // notice above them.
  if (error || !result) {
    const includePurchases = releasePurchaseAccess(session ?? noRights)
    return (
      <div className={styles.page}>
        <FiguresScope filters={filters} ofSales />
        <DashboardPulseShell
          filters={filters}
          includePurchases={includePurchases}
          state={loading && !error ? 'loading' : 'unavailable'}
        />
        {error ? <ErrorState message={error.message} retry={retry} /> : loading ? <PageLoader /> : <EmptyState />}
      </div>
    )
  }
  // A set offline marks the figures as stored and also carries the props of the retry button. The
  // status line is left out then, as it would call them live.
  return (
    <>
      <div className={styles.page}>
        <ReadNotice problem={problem} />
        {offline && (
          <Notice tone="neutral" action={!problem && <RetryButton {...offline} />}>
            <strong>Offline snapshot</strong> · {freshness(result.updatedAt)}
          </Notice>
        )}
        <DashboardLayout snapshot={result.snapshot} session={session} view={view} onView={setView} />
      </div>
      {!offline && <StatusLine result={result} updating={updating} />}
    </>
  )
}

const StatusLine = ({ result, updating }: { result: DashboardResult; updating: boolean }) => (
  <div role="status" className={updating ? styles.status : styles.quiet}>
    {updating && <Spinner />}
    <span>
      <strong>{updating ? 'Updating…' : 'Live data'}</strong> · {freshness(result.updatedAt)}
    </span>
  </div>
)
