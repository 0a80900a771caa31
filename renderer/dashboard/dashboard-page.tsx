import { CloudOff } from 'lucide-react'
import { useMemo, useState } from 'react'
import { EmptyState, ErrorState, PageLoader, Spinner } from '../kit/index.ts'
import {
  dashboardFiltersForBackend,
  dashboardNeedsCompany,
  isReleaseRoute,
  useAppStore,
  vynAiAccountScope,
} from '../shell/index.ts'
import type { CashflowView } from './cashflow-panel.tsx'
import styles from './dashboard.module.css'
import { DashboardLayout } from './dashboard-layout.tsx'
import { type DashboardResult, useDashboard } from './dashboard-queries.ts'
import { freshness } from './freshness.ts'
import { DashboardPulseShell } from './pulse-strip.tsx'

export const DashboardPage = () => {
  const session = useAppStore(state => state.session)
  const chosen = useAppStore(state => state.filters)
  const backend = session?.backend
  const filters = useMemo(() => dashboardFiltersForBackend(chosen, backend), [chosen, backend])
  const needsCompany = dashboardNeedsCompany(chosen, session)
  const account = session && vynAiAccountScope(session)
  const { result, error, loading, updating, retry } = useDashboard(filters, account, !needsCompany)
  const [view, setView] = useState<CashflowView>('flow')

  if (needsCompany) {
    return (
      <EmptyState
        title="Choose a business to view dashboard totals"
        description="Your businesses use different currencies. Select a business in the header to view its totals."
      />
    )
  }
  if (error || !result) {
    const includePurchases = isReleaseRoute('/purchases/invoices', session?.permissions ?? [])
    return (
      <div className={styles.page}>
        <DashboardPulseShell
          filters={filters}
          includePurchases={includePurchases}
          state={loading && !error ? 'loading' : 'unavailable'}
        />
        {error ? <ErrorState message={error.message} retry={retry} /> : loading ? <PageLoader /> : <EmptyState />}
      </div>
    )
  }
  return (
    <>
      <h1 className={styles.quiet}>Dashboard</h1>
      <div className={styles.page}>
        <DashboardLayout snapshot={result.snapshot} session={session} view={view} onView={setView} />
      </div>
      <StatusLine result={result} updating={updating} />
    </>
  )
}

const StatusLine = ({ result: { source, updatedAt }, updating }: { result: DashboardResult; updating: boolean }) => {
  const live = source === 'live'
  return (
    <div role="status" className={live ? styles.quiet : styles.status}>
      {!live && (updating ? <Spinner /> : <CloudOff />)}
      <span>
        <strong>{live ? 'Live data' : updating ? 'Updating…' : 'Offline snapshot'}</strong> · {freshness(updatedAt)}
      </span>
    </div>
  )
}
