/*
 * Shows the companies as a searchable table, one numbered page at a time, where a click on a row
 * leads to that company's settings path. The typed text is held here; once settled it selects the
 * records, and their result feeds both the count in the heading and the frame. A link to the
 * connections stands above the list only when the session hints at the assistant.
 */
import { Building2, Cable, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import type { RecordSummary } from '../../../shared/records.ts'
import { cells } from '../../kit/index.ts'
import {
  ListSearch,
  NameCell,
  RecordListFrame,
  type RecordTable,
  StackedCell,
  useNumberedRecords,
} from '../../record-frame/index.ts'
import { navigate, pathSegment, sessionHintsVynAi, useAppStore, useDebouncedValue } from '../../shell/index.ts'
import styles from './company-list-page.module.css'

/**
 * Gives an empty string when there is no abbreviation, so that callers can fall back with `||`.
 */
const shortName = ({ metadata }: RecordSummary) => String(metadata?.abbr ?? '')

/**
 * Kept outside the component because drawn rows compare the table by identity: a new object at
 * each render would draw all visible rows again at each key typed.
 */
const table: RecordTable<RecordSummary> = {
  columns: [
    {
      title: 'Company',
      width: 'minmax(240px, 1.6fr)',
      // The mark takes the first two characters of the short name, or of the title without one:
      // "A/B" alone gives "A/". The id is shown below even when it already stands in as the title.
      cell: company => {
        const title = company.title || company.id
        return (
          <NameCell mark={(shortName(company) || title).slice(0, 2).toUpperCase()} title={title}>
            {company.id}
          </NameCell>
        )
      },
    },
    {
      title: 'Country',
      width: 'minmax(150px, 0.9fr)',
      cell: ({ subtitle }) => <StackedCell title={subtitle || '—'}>Company</StackedCell>,
    },
    {
      title: 'Identity',
      width: 'minmax(110px, 0.6fr)',
      cell: company => (
        <StackedCell title={shortName(company) || '—'}>{company.metadata?.taxId || 'No tax ID'}</StackedCell>
      ),
    },
    {
      title: 'Default currency',
      width: 'minmax(160px, 0.8fr)',
      numeric: true,
      // An empty status reads as "Active", so a row without one shows "Active · Read only".
      cell: ({ currency, status }) => (
        <StackedCell title={currency || '—'}>{status || 'Active'} · Read only</StackedCell>
      ),
    },
  ],
  open: { path: ({ id }) => `/settings/${pathSegment(id)}`, label: ({ id }) => `View company ${id}` },
}

/** The companies that the account may read. */
export const CompanyListPage = () => {
  const session = useAppStore(state => state.session)
  const [search, setSearch] = useState('')
  // The field shows `search` at once, while requests follow the settled text, so not every key
  // sends one. Settled text that differs is another selection and begins at page 1 again.
  const settled = useDebouncedValue(search)
  const companies = useNumberedRecords({ domain: 'settings', search: settled })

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
      <RecordListFrame
        title="All companies"
        count={`${companies.count} readable companies`}
        actions={
          <ListSearch
            label="Search companies"
            placeholder="Search company name, country or tax ID"
            value={search}
            onChange={setSearch}
          />
        }
        table={table}
        records={companies}
        texts={{
          loading: 'Loading Companies…',
          emptyIcon: Building2,
          emptyTitle: 'No Companies found',
          emptyText:
            search === '' ? 'Companies your account can read will appear here.' : 'Try a different company search.',
        }}
      />
    </>
  )
}
