import { ChevronLeft, ChevronRight } from 'lucide-react'
import {
  type ButtonHTMLAttributes,
  type HTMLAttributes,
  type ReactNode,
  type Ref,
  useLayoutEffect,
  useRef,
} from 'react'
import { Button } from './button.tsx'
import { classes } from './classes.ts'
import { tellCutText } from './cut-text.ts'

import { ErrorState, StateView, type StateViewProps } from './page-states.tsx'

import { PageTitle } from './page-title.tsx'

import { ReadNotice, type ReadProblem, RetryButton } from './reading.tsx'
import styles from './record-list.module.css'
import { Spinner } from './spinner.tsx'

// The parts from which every list page is laid out. Cell styles for rows are in `cells`.

type Block = HTMLAttributes<HTMLDivElement>

export const cells = {
  primary: styles.primary ?? '',
  avatar: styles.avatar ?? '',
  round: styles.round ?? '',
  stacked: styles.stacked ?? '',
  numeric: styles.numeric ?? '',
  value: styles.value ?? '',
  actions: styles.actions ?? '',
}

export const RecordList = ({ className, ...rest }: HTMLAttributes<HTMLElement>) => (
  <section {...rest} className={classes(styles.list, className)} />
)

export const RecordListHeader = ({
  title,
  isPage = false,
  description,
  actions,
  className,
}: {
  title: ReactNode
  /** Nothing else names the page. */
  isPage?: boolean
  description?: ReactNode
  actions?: ReactNode
  className?: string
}) => (
  <header className={classes(styles.header, className)}>
    <div>
      {isPage ? <PageTitle>{title}</PageTitle> : <h2>{title}</h2>}
      {description && <p>{description}</p>}
    </div>
    {actions && <div className={styles.headerActions}>{actions}</div>}
  </header>
)

export const RecordListToolbar = ({ className, ...rest }: Block) => (
  <div {...rest} className={classes(styles.toolbar, className)} />
)

/** Between the list's head and its rows, when these couldn't be read anew. */
export const RecordListNotice = ({ problem }: { problem: ReadProblem | null }) =>
  problem && (
    <div className={styles.notice}>
      <ReadNotice problem={problem} />
    </div>
  )

export const RecordListTable = ({
  label,
  rowCount,
  className,
  children,
}: {
  label: string
  /** With the headings; for a table that draws only some of its rows. */
  rowCount?: number
  className?: string
  children: ReactNode
}) => (
  <div className={styles.scroller} onPointerOver={tellCutText}>
    <div role="table" aria-label={label} aria-rowcount={rowCount} className={classes(styles.table, className)}>
      {children}
    </div>
  </div>
)

export const RecordListHead = ({ className, ...rest }: Block) => (
  // biome-ignore lint/a11y/useFocusableInteractive: a heading row takes no focus
  <div role="row" {...rest} className={classes(styles.head, className)} />
)

export const RecordListHeadCell = ({ numeric = false, children }: { numeric?: boolean; children: ReactNode }) => (
  // biome-ignore lint/a11y/useFocusableInteractive: a heading takes no focus
  <span role="columnheader" className={classes(numeric && styles.numericHead)}>
    {children}
  </span>
)

type RowProps = ({ as: 'button' } & ButtonHTMLAttributes<HTMLButtonElement>) | ({ as?: undefined } & Block)

export const RecordListRow = (props: RowProps) => {
  if (props.as === 'button') {
    const { as: _, className, ...rest } = props
    return <button type="button" role="row" {...rest} className={classes(styles.row, styles.interactive, className)} />
  }
  const { as: _, className, ...rest } = props
  // biome-ignore lint/a11y/useFocusableInteractive: the controls inside the row take the focus
  return <div role="row" {...rest} className={classes(styles.row, className)} />
}

/** Fills a row's first cell where the other cells hold controls of their own. */
export const RecordListRowLink = ({ className, ...rest }: ButtonHTMLAttributes<HTMLButtonElement>) => (
  <button type="button" {...rest} className={classes(styles.rowLink, className)} />
)

export const RecordListState = ({
  description,
  className,
  ...rest
}: Omit<StateViewProps, 'heading' | 'tone' | 'children'> & { description?: ReactNode }) => (
  <StateView {...rest} heading="h3" className={classes(styles.state, className)}>
    {description}
  </StateView>
)

export const RecordListLoading = ({ title }: { title: string }) => (
  <RecordListState role="status" icon={Spinner} title={title} />
)

/** In place of the rows, when there are none to show. */
export const RecordListFailure = ({ error, retry }: { error: Error; retry: () => void }) => (
  <ErrorState heading="h3" className={styles.state} message={error.message} retry={retry} />
)

export const RecordListFooter = ({ className, ...rest }: Block) => (
  <div {...rest} className={classes(styles.footer, className)} />
)

/** The end of an infinite list; seeing it loads the next page. */
export const RecordListLoadMore = ({
  loading,
  loadingLabel = 'Loading more…',
  endLabel,
  problem,
  sentinelRef,
  className,
}: {
  loading: boolean
  loadingLabel?: string
  endLabel?: string
  /** Why the next page isn't there. */
  problem?: ReadProblem | null
  sentinelRef?: Ref<HTMLDivElement>
  className?: string
}) => (
  <div
    ref={sentinelRef}
    role="status"
    aria-live="polite"
    aria-busy={loading}
    className={classes(styles.footer, styles.more, className)}
  >
    {loading ? (
      <>
        <Spinner /> {loadingLabel}
      </>
    ) : problem ? (
      <>
        {problem.message} <RetryButton {...problem} />
      </>
    ) : (
      endLabel
    )}
  </div>
)

export const RecordListPagination = ({
  page,
  pages,
  onPrevious,
  onNext,
}: {
  page: number
  pages: number
  onPrevious: () => void
  onNext: () => void
}) => {
  const place = useRef<HTMLSpanElement>(null)
  const isFirst = page <= 1
  const isLast = page >= pages
  // The way on ends in the button that led here. The next Tab goes on with the way back, but a key that is still held
  // down must not.
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever a button is switched off
  useLayoutEffect(() => {
    const { activeElement: pressed } = document
    if (pressed?.matches(':disabled') && pressed.parentElement === place.current?.parentElement) place.current?.focus()
  }, [isFirst, isLast])
  return (
    <div className={classes(styles.footer, styles.pagination)}>
      <span ref={place} tabIndex={-1}>
        Page {Math.min(page, pages)} of {pages}
      </span>
      <Button
        size="small"
        iconOnly
        aria-label="Previous page"
        title="Previous page"
        disabled={isFirst}
        onClick={onPrevious}
      >
        <ChevronLeft />
      </Button>
      <Button size="small" iconOnly aria-label="Next page" title="Next page" disabled={isLast} onClick={onNext}>
        <ChevronRight />
      </Button>
    </div>
  )
}
