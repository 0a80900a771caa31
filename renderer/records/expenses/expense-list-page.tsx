/*
 * Lists the expense claims that fit the workspace filters and a search text, and offers a new
 * claim where that is allowed. Filters and session come from the app store, while the search text
 * lives in the page. Two queries run independently: the list, and the options of the company in
 * view, which decide on the button. The list therefore doesn't wait for the options.
 */
import { useQuery } from '@tanstack/react-query'
import { Plus, Receipt } from 'lucide-react'
import { useState } from 'react'
import { numberOf, type RecordSummary } from '../../../shared/records.ts'
import { Badge, Button, formatMoney, Money, statusTone } from '../../kit/index.ts'
import { ListSearch, NameCell, RecordListFrame, type RecordTable, StackedCell } from '../../record-frame/index.ts'
import { FilterBar, initialFrom, navigate, pathSegment, useAppStore, useDebouncedValue } from '../../shell/index.ts'
import { companyInView } from './expense-form.ts'
import styles from './expense-list-page.module.css'
import { expenseOptionsQuery, useExpenses } from './expense-queries.ts'

const table: RecordTable<RecordSummary> = {
  columns: [
    {
      title: 'Employee',
      width: 'minmax(240px, 1.6fr)',
      // `||` makes an empty subtitle fall back to the id too, not just a missing one.
      cell: ({ id, title, subtitle }) => (
        <NameCell mark={initialFrom(title)} title={title}>
          {subtitle || id}
        </NameCell>
      ),
    },
    {
      title: 'Date / reference',
      width: 'minmax(150px, 0.9fr)',
      cell: one => <StackedCell title={one.date || '—'}>{numberOf(one)}</StackedCell>,
    },
    {
      title: 'Status',
      width: 'minmax(110px, 0.6fr)',
      // Tone and text use the same fallback, so a claim without a status looks like a draft in
      // both.
      cell: ({ status }) => <Badge tone={statusTone(status || 'Draft')}>{status || 'Draft'}</Badge>,
    },
    {
      title: 'Claimed amount',
      width: 'minmax(160px, 0.8fr)',
      numeric: true,
      cell: ({ amount, currency }) => <Money>{formatMoney(amount, currency)}</Money>,
    },
  ],
  open: { path: ({ id }) => `/expenses/${pathSegment(id)}`, label: one => `View expense ${numberOf(one)}` },
}

/**
 * With `false` the options aren't asked for and the button never shows.
 */
export const ExpenseListPage = ({ allowDraftActions = true }: { allowDraftActions?: boolean }) => {
  const filters = useAppStore(state => state.filters)
  const company = useAppStore(state => companyInView(state.session, state.filters))
  // The field and the empty text follow this at once; the query gets the debounced value.
  const [search, setSearch] = useState('')
  const expenses = useExpenses(filters, useDebouncedValue(search))
  // This `enabled` replaces the one that `expenseOptionsQuery` brings along, so the check for an
  // empty company has to be repeated here.
  const options = useQuery({ ...expenseOptionsQuery(company), enabled: allowDraftActions && company !== '' })
  // During the first read of the options the button is there but withheld. After that it stays
  // only if `canCreate` is exactly `true`; a failed read or an answer about another company leaves
  // no such value, and it goes. A disabled query doesn't count as loading.
  return (
    <div className={styles.page}>
      <FilterBar expensesOnly />
      <RecordListFrame
        title="Business expenses"
        count={`${expenses.count} records in Orvanta`}
        actions={
          <>
            <ListSearch
              label="Search expense claims"
              placeholder="Search expense claims and employees"
              value={search}
              onChange={setSearch}
            />
            {(options.isLoading || (allowDraftActions && options.data?.canCreate === true)) && (
              <Button
                variant="primary"
                icon={Plus}
                withheld={options.isLoading}
                onClick={() => navigate('/expenses/new')}
              >
                New expense
              </Button>
            )}
          </>
        }
        table={table}
        records={expenses}
        texts={{
          loading: 'Loading expense claims…',
          emptyIcon: Receipt,
          emptyTitle: 'No business expenses found',
          emptyText:
            search === '' ? 'Your readable expense claims will appear here.' : 'Try a different search term or filter.',
        }}
      />
    </div>
  )
}
