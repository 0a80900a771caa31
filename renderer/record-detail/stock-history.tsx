import { Badge, Button, formatQuantity, Spinner, useNextPageRun, useReading } from '../kit/index.ts'
import { useAppStore } from '../shell/index.ts'
import styles from './record-detail.module.css'
import { useStockHistory } from './record-reads.ts'

/** How a product's stock came to be what it is. */
export const InventoryHistory = ({ id, enabled }: { id: string; enabled: boolean }) => {
  const { query, movements, total } = useStockHistory(id, enabled)
  // Vyn POS doesn't say what was left after a movement.
  const hasBalances = useAppStore(state => state.session?.backend !== 'vyn')
  const { loading, error, retry, nextProblem } = useReading(query)
  const { running, loadMore } = useNextPageRun(query)
  const count = movements.length

  return (
    <section aria-label="Recent stock history">
      <header className={styles.heading}>
        <h2>Recent stock history</h2>
        {query.data && <p>{count < total ? `showing ${count} of ${total} movements` : `${total} movements`}</p>}
      </header>
      {loading && (
        <p role="status" className={styles.quiet}>
          <Spinner /> Loading movements…
        </p>
      )}
      {error && (
        <div role="alert" className={styles.quiet}>
          {error.message}
          <Button size="small" onClick={retry}>
            Try again
          </Button>
        </div>
      )}
      {query.data && count === 0 && <p className={styles.quiet}>No stock movements recorded yet.</p>}
      <ul className={styles.movements}>
        {movements.map(({ id: key, quantity, voucherType, voucherNo, date, warehouse, balance }) => (
          <li key={key}>
            <Badge tone={quantity < 0 ? 'danger' : 'success'}>
              {quantity >= 0 && '+'}
              {formatQuantity(quantity)}
            </Badge>
            <span>
              <strong>{voucherType}</strong>
              <small>
                {voucherNo} · {date}
              </small>
            </span>
            <span>
              <strong>{warehouse}</strong>
              {hasBalances && <small>Balance {formatQuantity(balance)}</small>}
            </span>
          </li>
        ))}
      </ul>
      {nextProblem && !nextProblem.busy ? (
        <div role="alert" className={styles.quiet}>
          {nextProblem.message || 'More stock movements could not be loaded.'}
          <Button size="small" onClick={nextProblem.retry}>
            Retry loading history
          </Button>
        </div>
      ) : (
        query.hasNextPage && (
          <Button className={styles.more} loading={running} onClick={loadMore}>
            {running ? (
              <>
                <Spinner /> Loading…
              </>
            ) : (
              'Load more'
            )}
          </Button>
        )
      )}
    </section>
  )
}
