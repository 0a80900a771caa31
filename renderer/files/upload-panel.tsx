/*
 * Shows the progress of an upload: a header with totals and buttons, a progress bar and a
 * scrolling list of entries. The panel derives its figures from the entries on every render and
 * passes the index of the active one to the list. The list keeps only its scroll position as state
 * and draws a window of lines, placed absolutely inside a box as high as all of them together.
 * Retrying, cancelling and clearing are left to the caller.
 */
import { Check, CircleAlert, X } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { Button, cells, classes, fileSize, IconButton, ProgressBar, Spinner, tellCutText } from '../kit/index.ts'
import styles from './upload-panel.module.css'
import { batchesFor, batchSummary, statusLabel, type UploadEntry } from './upload-queue.ts'

/**
 * In pixels. The offsets, the full height and the scroll sums rest on it, so the lines must be
 * drawn exactly this high.
 */
const LINE_HEIGHT = 40
/** Drawn above and below those in view, which are six at most. */
const SPARE_LINES = 6

const marks: Record<UploadEntry['status'], ReactNode> = {
  queued: <span className={styles.dot} />,
  uploading: <Spinner />,
  done: <Check className={styles.done} />,
  failed: <CircleAlert className={styles.failed} />,
  skipped: <CircleAlert />,
}

/** How an upload stands, between the toolbar and the table and in the table's columns. */
export const FilesUploadPanel = ({
  entries,
  running,
  isComplete,
  onRetry,
  onRetryFailed,
  onCancel,
  onClear,
}: {
  entries: readonly UploadEntry[]
  running: boolean
  /** All folders are there. */
  isComplete: boolean
  onRetry: (id: string) => void
  onRetryFailed: () => void
  onCancel: () => void
  onClear: () => void
}) => {
  if (entries.length === 0) return null
  // Skipped entries stay out of the totals, otherwise the bar could not fill: of 45 entries with 5
  // skipped, 30 done and 10 failed make 40 of 40, or 100%.
  const uploads = entries.filter(({ status }) => status !== 'skipped')
  const count = (status: UploadEntry['status']) => entries.filter(entry => entry.status === status).length
  const [done, failed, skipped] = [count('done'), count('failed'), count('skipped')]
  // The first queued entry stands in when none is uploading; with neither, there is no active
  // line.
  const active =
    uploads.find(({ status }) => status === 'uploading') ?? uploads.find(({ status }) => status === 'queued')
  const batches = batchesFor(uploads.length)
  // Parts that do not apply are false and filtered out before joining, as in "45 files in 3
  // batches · batch 2 of 3 · 20 uploaded · 1 failed".
  const summary = [
    batchSummary(uploads.length),
    running && active && batches > 1 && `batch ${active.batch} of ${batches}`,
    `${done} uploaded`,
    failed > 0 && `${failed} failed`,
    skipped > 0 && `${skipped} skipped`,
  ]
  // A missing folder counts as an error even when no file failed, so that a retry is still
  // offered.
  const hasFailed = failed > 0 || !isComplete
  const finished = hasFailed ? 'Upload finished with errors' : 'Upload finished'

  return (
    <section aria-label="Upload progress" aria-live="polite" className={styles.panel}>
      <header className={styles.head}>
        <div>
          <h3>{running ? 'Uploading' : finished}</h3>
          <p>{summary.filter(Boolean).join(' · ')}</p>
        </div>
        {running && <Button onClick={onCancel}>Cancel remaining</Button>}
        {!running && hasFailed && <Button onClick={onRetryFailed}>Retry failed</Button>}
        {!running && <IconButton label="Close upload progress" icon={X} onClick={onClear} />}
      </header>
      {uploads.length > 0 && <ProgressBar label="Files uploaded" value={((done + failed) / uploads.length) * 100} />}
      <Lines entries={entries} active={running && active ? entries.indexOf(active) : -1} onRetry={onRetry} />
    </section>
  )
}

/** Draws only what is in view, and follows the line that is active unless somebody is reading. */
const Lines = ({
  entries,
  active,
  onRetry,
}: {
  entries: readonly UploadEntry[]
  /**
   * An index into all entries, skipped ones included, or -1 when there is no line to follow.
   */
  active: number
  onRetry: (id: string) => void
}) => {
  const list = useRef<HTMLDivElement>(null)
  // The index of the first line in view, not pixels, so scrolling within a line changes no state.
  const [top, setTop] = useState(0)
  useLayoutEffect(() => {
    const view = list.current
    // Leaves two lines above the active one: index 10 scrolls to 320. The first two give a value
    // of zero or less, which the browser treats as the top. Pointer or focus inside the list stops
    // the following.
    if (view && active >= 0 && !view.matches(':hover, :focus-within')) view.scrollTop = (active - 2) * LINE_HEIGHT
  }, [active])

  const first = Math.max(0, top - SPARE_LINES)
  return (
    <div
      ref={list}
      // The summary above tells enough.
      aria-live="off"
      role="list"
      className={styles.lines}
      onPointerOver={tellCutText}
      onScroll={event => setTop(Math.floor(event.currentTarget.scrollTop / LINE_HEIGHT))}
    >
      <div role="presentation" className={styles.all} style={{ height: entries.length * LINE_HEIGHT }}>
        {entries.slice(first, top + 2 * SPARE_LINES).map((entry, index) => (
          <Line
            key={entry.id}
            entry={entry}
            position={first + index}
            total={entries.length}
            onRetry={() => onRetry(entry.id)}
          />
        ))}
      </div>
    </div>
  )
}

const Line = ({
  entry,
  position,
  total,
  onRetry,
}: {
  entry: UploadEntry
  /**
   * Counted from 0 among all entries, not among those drawn. Position 7 sits 280 pixels down and
   * is announced as item 8, which keeps the count right for screen readers although most lines may
   * be absent.
   */
  position: number
  total: number
  onRetry: () => void
}) => {
  // A file without a folder shows its bare name, and a size of 0 is not shown.
  const { file, status } = entry
  return (
    <div
      role="listitem"
      aria-posinset={position + 1}
      aria-setsize={total}
      className={styles.line}
      style={{ top: position * LINE_HEIGHT }}
    >
      <span className={cells.primary}>
        <span className={styles.mark}>{marks[status]}</span>
        <span>
          <strong>{file.folder === '' ? file.name : `${file.folder}/${file.name}`}</strong>
          {file.size > 0 && <small>{fileSize(file.size)}</small>}
        </span>
      </span>
      <span className={styles.status}>
        <small className={classes((status === 'failed' || status === 'skipped') && styles.failed)}>
          {statusLabel(entry)}
        </small>
        {status === 'failed' && (
          <Button size="small" aria-label={`Retry ${file.name}`} onClick={onRetry}>
            Retry
          </Button>
        )}
      </span>
    </div>
  )
}
