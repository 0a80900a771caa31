/*
 * Draws one approval review: the evidence for it and, when its mode and phase call for one, a
 * decision next to it. The review passed in selects what appears; the panel itself holds nothing
 * but a ref to its section. In manual mode the form prepares a choice, and a confirm step then
 * sends the confirmationId that the review carries. The buttons call the desk with the viewId on
 * show, or with the requestId to open the native request.
 */
import { Mic, Volume2, X } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import type { ApprovalReviewState } from '../../shared/approvals.ts'
import { Button, classes, IconButton } from '../kit/index.ts'
import styles from './approvals.module.css'
import type { ApprovalsDesk, ApprovalsView } from './approvals-desk.ts'
import { DecisionForm } from './decision-form.tsx'
import { DocumentChanges } from './document-changes.tsx'

/**
 * Listening outranks speaking, and both outrank the phase. A completed review whose request is
 * still being read aloud therefore says "Reading the native request" until the sound ends, and
 * "Native decision completed" after that.
 */
const Microphone = ({
  phase,
  listening,
  speaking,
}: Pick<ApprovalsView, 'listening' | 'speaking'> & {
  phase: ApprovalReviewState['phase']
}) => {
  const text = listening
    ? 'Microphone on'
    : speaking
      ? 'Reading the native request'
      : phase === 'completed'
        ? 'Native decision completed'
        : 'Microphone off'
  return (
    <p className={classes(styles.microphone, (listening || speaking) && styles.live)}>
      {listening ? <Mic /> : <Volume2 />}
      {text}
    </p>
  )
}

/** The request under review with all that a decision would do, and the decision beside it. */
export const ReviewPanel = ({
  desk,
  review,
  busy,
  listening,
  speaking,
}: { desk: ApprovalsDesk; review: ApprovalReviewState } & Pick<ApprovalsView, 'busy' | 'listening' | 'speaking'>) => {
  const { actionLabel, confirmationId, documentAction, message, mode, phase, reason, requestId, viewId } = review
  const panel = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each review that begins comes into view
  useEffect(() => {
    // Runs on mount and when viewId changes, but not on a change of phase, so the page does not
    // jump between the steps of one review.
    panel.current?.scrollIntoView({ block: 'start' })
  }, [viewId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the button that led to each phase is gone or disabled
  useEffect(() => {
    // The section has tabIndex -1, so it can take focus from code without being a tab stop.
    // preventScroll leaves the scrolling to the effect above; without it a new phase could move
    // the page.
    panel.current?.focus({ preventScroll: true })
  }, [viewId, phase])

  let decision: ReactNode = null
  // The first two branches need manual mode, but the third does not test it for 'uncertain', so a
  // spoken review with an unclear outcome can be checked too. A manual review that is submitting,
  // or confirming without a confirmationId, matches none and keeps null. The form's key gives a
  // new viewId a fresh form, so input does not carry over. In the confirm button, detail is 0 for
  // a keyboard click and 1 for a single one, and both pass; the second click of a double one has 2
  // and is ignored.
  if (mode === 'manual' && phase === 'reviewing')
    decision = (
      <DecisionForm
        key={viewId}
        review={review}
        busy={busy}
        onPrepare={(choiceId, given) => void desk.prepare(viewId, choiceId, given)}
      />
    )
  else if (mode === 'manual' && phase === 'confirming' && confirmationId)
    decision = (
      <div className={styles.decision}>
        <p>
          Confirm <strong>{actionLabel}</strong> with the reason shown above.
        </p>
        <Button
          variant="primary"
          disabled={busy}
          wide
          onClick={({ detail }) => {
            // The second click of a double one was meant for the button that stood here before.
            if (detail < 2) void desk.confirm(viewId, confirmationId)
          }}
        >
          Confirm decision
        </Button>
      </div>
    )
  else if (phase === 'uncertain' || (phase === 'manual' && requestId !== ''))
    decision = (
      <div className={styles.decision}>
        {phase === 'uncertain' && (
          <Button variant="primary" disabled={busy} wide onClick={() => void desk.reconcile(viewId)}>
            Check native receipt
          </Button>
        )}
        {requestId !== '' && (
          <Button disabled={busy} wide onClick={() => void desk.openNative(requestId)}>
            Open native request
          </Button>
        )}
      </div>
    )

  return (
    <section ref={panel} tabIndex={-1} className={styles.review} aria-label="Current native approval review">
      <header>
        <h2>Current review</h2>
        {/* What was sent can't be taken back: its outcome follows. */}
        <IconButton
          label="Close approval review"
          icon={X}
          disabled={phase === 'submitting'}
          onClick={() => void desk.dismiss(viewId)}
        />
      </header>
      <div className={classes(styles.columns, decision !== null && styles.withDecision)}>
        <div className={styles.evidence}>
          <p className={styles.summary}>{review.summary}</p>
          {actionLabel !== undefined && (
            <p>
              Native action: <strong>{actionLabel}</strong>
            </p>
          )}
          {reason !== undefined && (
            <p className={styles.reason}>
              Reason: <strong>{reason || 'No reason provided.'}</strong>
            </p>
          )}
          {mode !== 'manual' && <Microphone {...{ phase, listening, speaking }} />}
          <p role="status">{message}</p>
          {documentAction && <DocumentChanges action={documentAction} />}
        </div>
        {decision}
      </div>
    </section>
  )
}
