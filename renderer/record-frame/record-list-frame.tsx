import { ChevronRight, Inbox, type LucideIcon, Search } from 'lucide-react'
import { type CSSProperties, type MouseEvent, memo, type ReactNode, useId, useRef } from 'react'
import { search } from '../../shared/requests/common.ts'
import {
  cells,
  classes,
  RecordList,
  RecordListFailure,
  RecordListHead,
  RecordListHeadCell,
  RecordListHeader,
  RecordListLoading,
  RecordListLoadMore,
  RecordListNotice,
  RecordListPagination,
  RecordListRow,
  RecordListRowLink,
  RecordListState,
  RecordListTable,
  RecordListToolbar,
  TextField,
  Told,
  useNextPageSentinel,
} from '../kit/index.ts'
import { navigate } from '../shell/index.ts'
import styles from './record-list-frame.module.css'
import { RecordRows, type RowPlace } from './record-rows.tsx'
import type { Listed, Records } from './records-query.ts'

interface RecordColumn<Row> {
  title: ReactNode
  /** The track of the grid that the column takes. */
  width: string
  /** Figures stand at the right, under a heading at the right. */
  numeric?: boolean
  cell: (row: Row) => ReactNode
}

export interface RecordTable<Row> {
  columns: readonly RecordColumn<Row>[]
  /** Below this width the table scrolls sideways. */
  minWidth?: number
  /** What a click on a row shows, and how the row is called for those who can't see it, if not by its content. */
  open?: { path: (row: Row) => string; label?: (row: Row) => string }
  /** Rows hold controls of their own: then the first cell opens them, and a click beside the controls. */
  controls?: boolean
  /** No row opens for now. */
  locked?: boolean
  /** Rows that step back, such as those of an inactive record. */
  quiet?: (row: Row) => boolean
}

export interface ListTexts {
  loading: string
  emptyIcon?: LucideIcon
  emptyTitle: string
  emptyText: string
  /** Of a list that goes on as it is scrolled. */
  loadingMore?: string
  allLoaded?: string
}

interface RecordListFrameProps<Row extends Listed> {
  title: string
  /** Nothing else names the page. */
  isPage?: boolean
  description?: ReactNode
  /** In place of the description: how many records there are. Empty until there is an answer. */
  count?: string
  /** At the right of the title: the search, then the main action. */
  actions?: ReactNode
  /** Tabs. */
  toolbar?: ReactNode
  /** What is to be said above the table. */
  notice?: ReactNode
  /** How the table is called, if not by the title. */
  label?: string
  table: RecordTable<Row>
  records: Records<Row, unknown>
  texts: ListTexts
}

export const RecordListFrame = <Row extends Listed>(props: RecordListFrameProps<Row>) => {
  const { title, isPage, count, actions, toolbar, notice, table, records } = props
  const { pages, answer } = records
  const description =
    count === undefined ? props.description : <span aria-live="polite">{answer === undefined ? '\u00a0' : count}</span>
  const layout = {
    '--columns': table.columns.map(({ width }) => width).join(' '),
    ...(table.minWidth && { '--list-width': `${table.minWidth}px` }),
  } as CSSProperties
  return (
    <RecordList style={layout}>
      <RecordListHeader title={title} isPage={isPage} description={description} actions={actions} />
      {toolbar && <RecordListToolbar>{toolbar}</RecordListToolbar>}
      {notice && <div className={styles.notice}>{notice}</div>}
      <RecordListNotice problem={records.problem} />
      {count === undefined && <Told>{resultOf(records)}</Told>}
      <Body {...props} />
      {/* Nobody knows how many pages there are to a list that couldn't be read. */}
      {pages && !(records.error && pages.current === 1) && (
        <RecordListPagination
          page={pages.current}
          pages={pages.count}
          onPrevious={() => pages.turnTo(pages.current - 1)}
          onNext={() => pages.turnTo(pages.current + 1)}
        />
      )}
    </RecordList>
  )
}

/** What a search, a tab or a period has brought. */
const resultOf = ({ total, count, loading, error }: Records<Listed, unknown>): string =>
  loading || error ? '' : `${total === 0 ? 'No' : count} ${total === 1 ? 'result' : 'results'}`

const Body = <Row extends Listed>({ title, label = title, table, records, texts }: RecordListFrameProps<Row>) => {
  const { rows, loading, error, retry, next } = records
  if (loading) return <RecordListLoading title={texts.loading} />
  if (error) {
    return <RecordListFailure error={error} retry={retry} />
  }
  // A page may hold nothing that can be shown, and the next one something.
  if (rows.length === 0 && !next?.hasNextPage) {
    return <RecordListState icon={texts.emptyIcon ?? Inbox} title={texts.emptyTitle} description={texts.emptyText} />
  }
  return (
    <>
      <RecordListTable label={label} rowCount={rows.length + 1}>
        <RecordListHead>
          {table.columns.map(({ title: heading, numeric }, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the columns keep their places
            <RecordListHeadCell key={place} numeric={numeric}>
              {endsInArrow(table, place) ? <span className={styles.beforeArrow}>{heading}</span> : heading}
            </RecordListHeadCell>
          ))}
        </RecordListHead>
        <RecordRows rows={rows} onDraw={records.onDraw}>
          {(row, place) => <ListRow row={row} place={place} table={table} />}
        </RecordRows>
      </RecordListTable>
      <End records={records} texts={texts} />
    </>
  )
}

/** A row that is one button ends in an arrow; the headings above leave its place free. */
const endsInArrow = ({ open, controls, columns }: RecordTable<never>, place: number) =>
  open !== undefined && !controls && place === columns.length - 1

interface RowProps<Row> {
  row: Row
  place: RowPlace
  table: RecordTable<Row>
}

/** Where text is marked; nothing while none is. Other rows have the same words. */
const markedPlace = (): readonly unknown[] => {
  const marked = document.getSelection()
  if (!marked || String(marked) === '') return []
  return [marked.anchorNode, marked.anchorOffset, marked.focusNode, marked.focusOffset]
}

const DrawnRow = <Row,>({ row, place, table }: RowProps<Row>) => {
  const { columns, open, controls = false, locked = false, quiet } = table
  const show = () => {
    if (open && !locked) navigate(open.path(row))
  }
  const label = open?.label?.(row)
  const id = useId()
  /** When the mouse was pressed: marked text stays marked until a click on it has ended. */
  const markedBefore = useRef<readonly unknown[]>([])
  const content = columns.map(({ numeric, cell }, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the columns keep their places
    <span key={at} id={`${id}${at}`} role="cell" className={classes(numeric && cells.numeric)}>
      {at === 0 && open && controls ? (
        <>
          <RecordListRowLink aria-label={label} disabled={locked} className={styles.behind} onClick={show} />
          {cell(row)}
        </>
      ) : endsInArrow(table, at) ? (
        <span className={cells.value}>
          {cell(row)}
          <ChevronRight />
        </span>
      ) : (
        cell(row)
      )}
    </span>
  ))
  const className = classes(quiet?.(row) && styles.quiet)
  if (open && !controls) {
    return (
      <RecordListRow
        as="button"
        {...place}
        className={className}
        aria-label={label}
        // The name alone would be all that is heard of the row.
        aria-describedby={columns.map((_, at) => `${id}${at}`).join(' ')}
        onClick={show}
      >
        {content}
      </RecordListRow>
    )
  }
  const beside = ({ target, currentTarget }: MouseEvent) => {
    if (!(target instanceof Element) || target.closest('button, a')) return
    // Whoever has just marked text wants to copy it.
    if (markedPlace().some((part, at) => part !== markedBefore.current[at])) return
    // The focus comes back to where it was when the record is closed.
    currentTarget.querySelector('button')?.focus({ preventScroll: true })
    show()
  }
  return (
    <RecordListRow
      {...place}
      className={classes(open && styles.opens, className)}
      onMouseDown={() => {
        markedBefore.current = markedPlace()
      }}
      onClick={open && beside}
    >
      {content}
    </RecordListRow>
  )
}

/** While the list is scrolled, only the rows that come into view are drawn. */
const ListRow = memo(
  DrawnRow,
  (one, other) =>
    one.row === other.row && one.table === other.table && one.place['data-index'] === other.place['data-index'],
) as typeof DrawnRow

const End = <Row extends Listed>({ records, texts }: Pick<RecordListFrameProps<Row>, 'records' | 'texts'>) => {
  const { next, nextProblem } = records
  const sentinelRef = useNextPageSentinel(next ?? { hasNextPage: false, isFetchingNextPage: false, fetchNextPage() {} })
  return (
    next && (
      <RecordListLoadMore
        sentinelRef={sentinelRef}
        loading={next.isFetchingNextPage}
        loadingLabel={texts.loadingMore}
        problem={nextProblem}
        endLabel={next.hasNextPage ? undefined : texts.allLoaded}
      />
    )
  )
}

/** The search field of a list. What is sent is its text once it has settled: `useDebouncedValue`. */
export const ListSearch = ({
  label,
  placeholder = label,
  value,
  onChange,
}: {
  label: string
  placeholder?: string
  value: string
  onChange: (text: string) => void
}) => (
  // Wide enough for what it says while it is empty.
  <div className={styles.search} style={{ width: `max(260px, ${placeholder.length}ch)` }}>
    <TextField
      label={label}
      quietLabel
      icon={Search}
      placeholder={placeholder}
      limits={search}
      value={value}
      onChange={event => onChange(event.target.value)}
    />
  </div>
)
