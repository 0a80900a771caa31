/*
 * Shows the approvals page and passes what is pressed to a desk, which holds the state and talks
 * to the bridge. The desk publishes a new view on each change, the page draws from that view, and
 * the button handlers call the desk without awaiting it, since failures come back as the view's
 * `error`. Mounting starts the desk and unmounting stops it, which also dismisses an open review.
 */
import { Info, Mic, RefreshCw } from 'lucide-react'
import { useEffect, useState, useSyncExternalStore } from 'react'
import type { ApprovalInboxStatus } from '../../shared/approvals.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { Button, CheckBox, Notice, PageTitle, useFocusKept } from '../kit/index.ts'
import { useLasting } from '../shell/index.ts'
import styles from './approvals.module.css'
import { ApprovalsDesk, type ApprovalsView, activeReview } from './approvals-desk.ts'
import { ReviewPanel } from './review-panel.tsx'

/**
 * Shown in place of the status line whenever there is no status or its message is empty, unless a
 * check is being shown.
 */
const UNAVAILABLE = 'Native approvals are unavailable in this desktop build.'

/** Whether new requests are announced, and how. */
const Settings = ({
  desk,
  status,
  busy,
}: {
  /**
   * The desk is asked directly whether the bridge offers voice, as that isn't part of the view.
   */
  desk: ApprovalsDesk
  /**
   * Null until a first status arrives. The alerts box is then unchecked and disabled, as its real
   * setting isn't known.
   */
  status: ApprovalInboxStatus | null
  /**
   * Only work under way blocks the alerts box. An active review doesn't, unlike the buttons of the
   * inbox.
   */
  busy: boolean
}) => {
  // Needs both the bridge part and the status flag. Being true also proves to TypeScript that
  // `status` isn't null, which the automatic prompts box relies on.
  const speaks = desk.hasVoice && status?.voiceSupported === true
  return (
    <>
      <section className={styles.settings} aria-label="Alerts">
        <div>
          <h2>Pending approval alerts</h2>
          <p>Show an alert while Orvanta is in the background. Opening an alert brings you here to review it.</p>
        </div>
        <CheckBox
          checked={status?.enabled ?? false}
          disabled={!status || busy}
          onChange={enabled => void desk.configure({ enabled })}
        >
          Enable alerts
        </CheckBox>
        {speaks && (
          <>
            <div>
              <h2>Automatic spoken prompts</h2>
              <p>
                Restore this review window and read a new pending request aloud, including when Orvanta is in the
                background or its window is closed. After the summary, the microphone opens for your response. Every
                decision still needs a separate spoken confirmation.
              </p>
            </div>
            {/* Whoever wants silence gets it, whatever else is under way. */}
            <CheckBox
              checked={status.automaticSpokenPrompts}
              onChange={automaticSpokenPrompts => void desk.configure({ automaticSpokenPrompts })}
            >
              Enable automatic prompts
            </CheckBox>
          </>
        )}
      </section>
      <p className={styles.note}>
        <Info />
        {speaks
          ? 'Orvanta stays in the tray while either setting is enabled. Spoken prompts require an unlocked Windows or Mac, a visible review window, and no other voice session. Voice review uses live speech. Custom workflow actions open in the native application.'
          : 'Orvanta stays in the tray while alerts are enabled. Review a request here and confirm your decision after checking its complete details.'}
      </p>
    </>
  )
}

/**
 * Lists the pending requests beneath a status line. The list stays visible during a check, and a
 * request offers only the ways of review that its own flags allow, with the native application
 * always among them.
 */
const Inbox = ({
  desk,
  view,
  locked,
  checking,
}: {
  desk: ApprovalsDesk
  view: ApprovalsView
  /**
   * True while something is busy or a review is active. It disables every button here, because
   * only one review may run at a time.
   */
  locked: boolean
  checking: boolean
}) => {
  const { status } = view
  const items = status?.items ?? []
  return (
    <>
      <p role="status" className={styles.line}>
        {checking ? 'Checking current native requests…' : status?.message || UNAVAILABLE}
      </p>
      {items.length > 0 && (
        <ul className={styles.inbox} aria-label="Pending requests">
          {items.map(({ requestId, summary, manualAvailable, voiceAvailable }) => (
            <li key={requestId}>
              <p>{summary}</p>
              {manualAvailable && (
                <Button size="small" disabled={locked} onClick={() => void desk.review(requestId)}>
                  Review request
                </Button>
              )}
              {desk.hasVoice && voiceAvailable && status?.voiceSupported && (
                <Button size="small" icon={Mic} disabled={locked} onClick={() => void desk.reviewByVoice(requestId)}>
                  Review by voice
                </Button>
              )}
              <Button size="small" variant="ghost" disabled={locked} onClick={() => void desk.openNative(requestId)}>
                Open native request
              </Button>
            </li>
          ))}
        </ul>
      )}
    </>
  )
}

const Approvals = ({ desk }: { desk: ApprovalsDesk }) => {
  // React compares snapshots by identity. `getView` returns the same object until the desk
  // replaces it, so editing the view in place would go unnoticed.
  const view = useSyncExternalStore(desk.observe, desk.getView)
  // The function that `start` returns becomes the cleanup. The desk can be started again after it,
  // as when an effect is run twice.
  useEffect(() => desk.start(), [desk])
  const { busy, ended, error, listening, recoveries, review, speaking, status } = view
  // A review in phase 'completed' is still displayed but no longer locks the page, so the next
  // request can be opened at once.
  const locked = busy || activeReview(review)
  const lasts = useLasting(status?.loading === true, 1_000)
  // Loading with no message yet counts as checking immediately. If an earlier message is there, it
  // stays until `useLasting` reports true, so the line need not change for every reload.
  const checking = lasts || (status?.loading === true && !status.message)
  // Other ended phases keep their panel, so that the outcome can be read and an uncertain one
  // checked. Only 'closed' removes it.
  const isReviewing = review !== null && review.phase !== 'closed'
  useFocusKept(busy || isReviewing)
  return (
    <div className={styles.page}>
      <header className={styles.heading}>
        <div>
          <p>Enterprise</p>
          <PageTitle>Native approvals</PageTitle>
          <p>Review requests assigned to you using your native workflow and permissions.</p>
        </div>
        <Button icon={RefreshCw} disabled={locked || checking} onClick={() => void desk.refresh()}>
          Refresh
        </Button>
      </header>
      <Settings desk={desk} status={status} busy={busy} />
      {error && <Notice tone="danger">{error}</Notice>}
      {ended && <Notice tone="info">{ended}</Notice>}
      {recoveries.length > 0 && (
        <section className={styles.recoveries} aria-label="Native decisions awaiting recovery">
          <h2>Check previous decisions</h2>
          <p>
            These saved attempts need their native receipts checked, even if the request has left the pending inbox.
          </p>
          <div>
            {recoveries.map(({ recoveryId, label }) => (
              <Button key={recoveryId} size="small" disabled={locked} onClick={() => void desk.recover(recoveryId)}>
                {label}
              </Button>
            ))}
          </div>
        </section>
      )}
      {isReviewing && <ReviewPanel {...{ desk, review, busy, listening, speaking }} />}
      <Inbox checking={checking} desk={desk} view={view} locked={locked} />
    </div>
  )
}

export const NativeApprovalsPage = () => {
  // The initializer runs once per mounted page. A desk made on every render would change the
  // effect's dependency, stopping the old desk and dismissing its review each time.
  const [desk] = useState(() => new ApprovalsDesk(desktopBridge()))
  return <Approvals desk={desk} />
}
