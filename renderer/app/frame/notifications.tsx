import { Bell, ChevronRight, Zap } from 'lucide-react'
import { Button, dateAndTimeLabel, IconButton, Popover, tellCutText } from '../../kit/index.ts'
import { navigate } from '../../shell/index.ts'
import styles from './notifications.module.css'
import type { Notification } from './realtime-feed.ts'
import topBar from './top-bar.module.css'

export const Notifications = ({
  notifications,
  open,
  onOpenChange,
  onClear,
}: {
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
    {notifications.map(({ event: { id, doctype, action, document, occurred_at }, route }) => (
      <button
        key={id}
        type="button"
        className={styles.row}
        onPointerOver={tellCutText}
        onClick={() => {
          onOpenChange(false)
          navigate(route)
        }}
      >
        <Zap />
        <span>
          <strong>
            {doctype} {action}
          </strong>
          <span className={styles.detail}>
            <small>{document}</small>
            <small>{` · ${dateAndTimeLabel(occurred_at, occurred_at)}`}</small>
          </span>
        </span>
        <ChevronRight />
      </button>
    ))}
  </Popover>
)
