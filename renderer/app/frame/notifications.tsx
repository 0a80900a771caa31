/*
 * Shows the live events in a popover of the top bar, where a click on a row leads to the event's
 * record. The caller holds the list, whether the popover is open and what clearing does, so
 * nothing is kept here between renderings. Rows arrive with their route already worked out. For
 * the POS a row also asks the backend for the document's number, and shows the id when there is
 * none to be had.
 */
import { useQuery } from '@tanstack/react-query'
import { Bell, ChevronRight, Zap } from 'lucide-react'
import type { OrvantaEvent } from '../../../shared/realtime.ts'
import { numberOf } from '../../../shared/records.ts'
import { Button, dateAndTimeLabel, IconButton, Popover, tellCutText } from '../../kit/index.ts'
import { businessQuery, navigate, notificationDomains, useAppStore } from '../../shell/index.ts'
import styles from './notifications.module.css'
import type { Notification } from './realtime-feed.ts'
import topBar from './top-bar.module.css'

/** The POS tells of a document by its id. What people call it stands in the document. */
const DocumentNumber = ({ event: { doctype, document } }: { event: OrvantaEvent }) => {
  const isPos = useAppStore(({ session }) => session?.backend === 'vyn')
  // A doctype that the table doesn't know is looked up as a sale.
  const { [doctype]: domain = 'sales' } = notificationDomains
  const { data, isLoading } = useQuery({
    ...businessQuery(['document-number'], 'record_detail', { domain, name: document }),
    enabled: isPos && ['sales', 'purchases', 'expenses'].includes(domain),
    // It stays what it is, however often the document changes.
    staleTime: Number.POSITIVE_INFINITY,
  })
  // A query that is switched off isn't loading and has no data, so other backends show the
  // document's id at once. A failed reading ends there too.
  return <small>{isLoading ? '…' : data ? numberOf(data) : document}</small>
}

export const Notifications = ({
  notifications,
  open,
  onOpenChange,
  onClear,
}: {
  /**
   * Drawn in the order given; the event's id is the row's key, so no id may come twice.
   */
  notifications: readonly Notification[]
  open: boolean
  onOpenChange: (open: boolean) => void
  onClear: () => void
}) => (
  <Popover
    label="Live activity"
    open={open}
    onOpenChange={onOpenChange}
    width={360}
    trigger={
      <IconButton
        label="Notifications"
        icon={Bell}
        iconSize={18}
        className={topBar.tool}
        data-news={notifications.length > 0 || undefined}
        aria-description={notifications.length > 0 ? 'New activity' : undefined}
      />
    }
  >
    <header className={styles.head}>
      <div>
        <h2>Live activity</h2>
        <p>Permission-scoped updates</p>
      </div>
      {notifications.length > 0 && (
        <Button variant="ghost" size="small" onClick={onClear}>
          Clear
        </Button>
      )}
    </header>
    {notifications.length === 0 && <p className={styles.none}>No new activity in this session.</p>}
    {notifications.map(({ event, route }) => (
      <button
        key={event.id}
        type="button"
        className={styles.row}
        onPointerOver={tellCutText}
        onClick={() => {
          // The popover is controlled, so following the route wouldn't close it by itself.
          onOpenChange(false)
          navigate(route)
        }}
      >
        <Zap />
        <span>
          <strong>
            {event.doctype} {event.action}
          </strong>
          <span className={styles.detail}>
            <DocumentNumber event={event} />
            <small>{` · ${dateAndTimeLabel(event.occurred_at, event.occurred_at)}`}</small>
          </span>
        </span>
        <ChevronRight />
      </button>
    ))}
  </Popover>
)
