import { useEffect, useState } from 'react'
import type { ApprovalReviewState } from '../../../shared/approvals.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Button, Notice } from '../../kit/index.ts'
import { navigate, pathname, useLocation } from '../../shell/index.ts'
import styles from './shell.module.css'

const APPROVALS = '/native-approvals'

/** How a decision ended that was still on its way when the person left the approvals. */
export const DecisionOutcome = () => {
  const { pathname: path } = useLocation()
  const [outcome, setOutcome] = useState<ApprovalReviewState | null>(null)
  const reviews = desktopBridge().approvalManual

  useEffect(() => {
    let sent = ''
    return reviews.onEvent(event => {
      if (event.type !== 'state') return
      const { phase, viewId } = event.state
      if (phase === 'submitting') sent = viewId
      else if (sent === viewId) {
        sent = ''
        if (phase !== 'closed' && pathname() !== APPROVALS) setOutcome(event.state)
      }
    })
  }, [reviews])

  useEffect(() => {
    // On the approvals page the review itself tells.
    if (path === APPROVALS) setOutcome(null)
  }, [path])

  if (!outcome) return null
  return (
    <div className={styles.outcome}>
      <Notice
        tone={outcome.phase === 'completed' ? 'success' : 'warning'}
        action={
          <Button variant="text" onClick={() => navigate(APPROVALS)}>
            Open approvals
          </Button>
        }
        onDismiss={() => setOutcome(null)}
      >
        {/* On another page the site's reason alone would say nothing. */}
        {outcome.phase === 'manual' && 'The native decision was not made. '}
        {outcome.message}
      </Notice>
    </div>
  )
}
