/*
 * Lists payment entries with a filter bar and a search. The filters and the delayed search text go
 * into the query, and its rows come back twice: as records for the frame, and as the measure for
 * how many digits the amount column has to leave room for. The table is therefore built anew when
 * the rows change.
 */
import { useMemo, useState } from 'react'
import type { RecordSummary } from '../../shared/records.ts'
import { Badge, currencyFractionDigits, formatMoney, Money, statusTone } from '../kit/index.ts'
import { ListSearch, NameCell, RecordListFrame, type RecordTable, StackedCell } from '../record-frame/index.ts'
import { FilterBar, initialFrom, pathSegment, useAppStore, useDebouncedValue } from '../shell/index.ts'
import styles from './invoice-list.module.css'
import { usePayments } from './sales-queries.ts'

/**
 * Serves both to measure the fractions and to fill the cell, so the two can't disagree. A payment
 * with neither amount nor currency comes out as '0'.
 */
const written = ({ amount, currency }: RecordSummary) =>
  formatMoney(amount, currency, currencyFractionDigits(currency), 0)

/** `digits` is the longest fraction among the amounts, so that their points line up. */
const tableWith = (digits: number): RecordTable<RecordSummary> => ({
  columns: [
    {
      title: 'Party',
      width: 'minmax(240px, 1.6fr)',
      // Party type and company are joined without whichever is missing: 'Customer · North Wind',
      // or just one of them. With neither, the id takes the line.
      cell: ({ id, title, metadata }) => (
        <NameCell mark={initialFrom(title || id)} title={title || id}>
          {[metadata?.partyType, metadata?.company].filter(Boolean).join(' · ') || id}
        </NameCell>
      ),
    },
    {
      title: 'Date / reference',
      width: 'minmax(150px, 0.9fr)',
      cell: ({ id, date, metadata }) => <StackedCell title={date || '—'}>{metadata?.reference || id}</StackedCell>,
    },
    {
      title: 'Type / status',
      width: 'minmax(200px, 1fr)',
      // `||` rather than `??`, because a subtitle or status may come as an empty string, which has
      // to fall back as well.
      cell: ({ subtitle, status, metadata }) => (
        <StackedCell title={metadata?.paymentType || subtitle || 'Payment Entry'}>
          <Badge tone={statusTone(status || 'Draft')}>{status || 'Draft'}</Badge>
          {metadata?.modeOfPayment && ` · ${metadata.modeOfPayment}`}
        </StackedCell>
      ),
    },
    {
      title: 'Payment amount',
      width: 'minmax(160px, 0.8fr)',
      numeric: true,
      cell: one => <Money digits={digits}>{written(one)}</Money>,
    },
  ],
  minWidth: 820,
  open: { path: ({ id }) => `/wallet/${pathSegment(id)}`, label: ({ id }) => `View payment entry ${id}` },
})

export const WalletListPage = () => {
  const filters = useAppStore(state => state.filters)
  const [search, setSearch] = useState('')
  // The field shows each key at once, while the request waits until the typing pauses.
  const payments = usePayments(filters, useDebouncedValue(search))
  const { rows } = payments
  const table = useMemo(() => {
    // 'USD 12.5' has one digit after the point; '0' has no point and counts as none. Together they
    // give 1.
    const fractions = rows.map(one => written(one).split('.')[1]?.length ?? 0)
    // Without the leading 0 an empty list would give -Infinity.
    return tableWith(Math.max(0, ...fractions))
  }, [rows])
  return (
    <div className={styles.page}>
      <FilterBar walletOnly />
      <RecordListFrame
        title="All payment entries"
        count={`${payments.count} readable payment entries`}
        actions={
          <ListSearch
            label="Search payment entries"
            placeholder="Search payment entries, parties or references"
            value={search}
            onChange={setSearch}
          />
        }
        table={table}
        records={payments}
        texts={{
          loading: 'Loading Payment Entries…',
          emptyTitle: 'No Payment Entries found',
          emptyText:
            search === '' ? 'Your readable Payment Entries will appear here.' : 'Try a different payment entry search.',
        }}
      />
    </div>
  )
}
