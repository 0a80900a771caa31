import { Building2, Cable, ChevronRight, CircleAlert, Search } from 'lucide-react'
import { useState } from 'react'
import type { RecordSummary } from '../../../shared/records.ts'
import {
  Button,
  cells,
  RecordList,
  RecordListHead,
  RecordListHeadCell,
  RecordListHeader,
  RecordListNotice,
  RecordListPagination,
  RecordListRow,
  RecordListState,
  RecordListTable,
  Spinner,
  TextField,
  useReading,
} from '../../kit/index.ts'
import { navigate, pathSegment, sessionHintsVynAi, useAppStore, useDebouncedValue } from '../../shell/index.ts'
import { COMPANIES_PER_PAGE, useCompanies } from './companies-query.ts'
import styles from './company-list-page.module.css'

/** The companies that the account may read. */
export const CompanyListPage = () => {
  const session = useAppStore(state => state.session)
  const [search, setSearch] = useState('')
  const settled = useDebouncedValue(search)
  const [chosen, setChosen] = useState({ search: settled, page: 1 })
  const asked = chosen.search === settled ? chosen.page : 1
  const companies = useCompanies(settled, asked)
  const { data, isPlaceholderData } = companies
  const { loading, error, retry, problem } = useReading(companies)

  const total = data?.total ?? 0
  const pages = Math.max(1, Math.ceil(total / (data?.pageSize || COMPANIES_PER_PAGE)))
  const turnTo = (page: number) => setChosen({ search: settled, page })
  // The list has become shorter than the page that is shown.
  if (data && !isPlaceholderData && asked > pages) turnTo(pages)

  const body = () => {
    if (error) {
      return (
        <RecordListState
          tone="error"
          role="alert"
          icon={CircleAlert}
          title={error.message}
          action={
            <Button variant="primary" onClick={retry}>
              Try again
            </Button>
          }
        />
      )
    }
    if (loading || !data) {
      return <RecordListState tone="loading" role="status" icon={Spinner} title="Loading Companies…" />
    }
    if (data.records.length === 0) {
      return (
        <RecordListState
          icon={Building2}
          title="No Companies found"
          description={
            search === '' ? 'Companies your account can read will appear here.' : 'Try a different company search.'
          }
        />
      )
    }
    return (
      <RecordListTable label="All companies" className={styles.table}>
        <RecordListHead>
          <RecordListHeadCell>Company</RecordListHeadCell>
          <RecordListHeadCell>Country</RecordListHeadCell>
          <RecordListHeadCell>Identity</RecordListHeadCell>
          <RecordListHeadCell numeric>Default currency</RecordListHeadCell>
        </RecordListHead>
        {data.records.map(company => (
          <CompanyRow key={company.id} company={company} />
        ))}
      </RecordListTable>
    )
  }

  return (
    <>
      {sessionHintsVynAi(session) && (
        <nav aria-label="More settings" className={styles.more}>
          <button type="button" onClick={() => navigate('/settings/connections')}>
            <Cable size={18} />
            <span className={cells.stacked}>
              <strong>Connections</strong>
              <small>Email accounts and other tools your Vyn AI can use on your behalf.</small>
            </span>
            <ChevronRight />
          </button>
        </nav>
      )}
      <RecordList>
        <RecordListHeader
          title="All companies"
          description={`${total} readable companies`}
          actions={
            <div className={styles.search}>
              <TextField
                label="Search companies"
                quietLabel
                icon={Search}
                placeholder="Search company name, country or tax ID"
                value={search}
                onChange={event => setSearch(event.target.value)}
              />
            </div>
          }
        />
        <RecordListNotice problem={problem} />
        {body()}
        <RecordListPagination
          page={asked}
          pages={pages}
          onPrevious={() => turnTo(asked - 1)}
          onNext={() => turnTo(asked + 1)}
        />
      </RecordList>
    </>
  )
}

const CompanyRow = ({ company: { id, title, subtitle, status, currency, metadata } }: { company: RecordSummary }) => {
  const abbreviation = String(metadata?.abbr ?? '')
  return (
    <RecordListRow
      as="button"
      aria-label={`View company ${id}`}
      onClick={() => navigate(`/settings/${pathSegment(id)}`)}
    >
      <span role="cell" className={cells.primary}>
        <span className={cells.avatar} aria-hidden="true">
          {(abbreviation || title || id).slice(0, 2).toUpperCase()}
        </span>
        <span>
          <strong>{title || id}</strong>
          <small>{id}</small>
        </span>
      </span>
      <span role="cell" className={cells.stacked}>
        <strong>{subtitle || '—'}</strong>
        <small>Company</small>
      </span>
      <span role="cell" className={cells.stacked}>
        <strong>{abbreviation || '—'}</strong>
        <small>{metadata?.taxId || 'No tax ID'}</small>
      </span>
      <span role="cell" className={cells.value}>
        <span className={cells.stacked}>
          <strong>{currency || '—'}</strong>
          <small>{status || 'Active'} · Read only</small>
        </span>
        <ChevronRight />
      </span>
    </RecordListRow>
  )
}
