/*
 * Collects a choice and a reason and hands both to `onPrepare` once they are complete. The choice
 * lives in this component and goes with it, while the reason is written to the shared store on
 * every keystroke and read back from there, so it survives unmounting.
 */
import { useState } from 'react'
import { type ApprovalReviewState, MAX_APPROVAL_REASON_CHARACTERS } from '../../shared/approvals.ts'
import { Button, SelectField, TextArea } from '../kit/index.ts'
import styles from './approvals.module.css'
import { keepReason, useKeptReason } from './kept-reasons.ts'

/** Chooses an action and its reason. Nothing is decided by it: the confirmation follows. */
export const DecisionForm = ({
  review,
  busy,
  onPrepare,
}: {
  review: ApprovalReviewState
  busy: boolean
  onPrepare: (choiceId: string, reason: string) => void
}) => {
  const [choiceId, setChoiceId] = useState('')
  const reason = useKeptReason(review.requestId)
  // Undefined for the initial '' and also when the actions change and the chosen id is gone, so a
  // stale choice can't be submitted.
  const chosen = review.actions.find(action => action.choiceId === choiceId)
  // A required reason of blanks alone counts as missing. An optional one may stay empty.
  const isComplete = chosen !== undefined && !(chosen.reasonRequired && reason.trim() === '')
  return (
    <form
      className={styles.decision}
      onSubmit={event => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault()
        // Repeats the button's condition, so it holds however the submit event came about. The
        // reason is passed on untrimmed.
        if (isComplete && !busy) onPrepare(choiceId, reason)
      }}
    >
      <SelectField
        label="Decision"
        value={choiceId}
        disabled={busy}
        choices={[
          { value: '', label: 'Choose an action' },
          ...review.actions.map((action, at) => ({
            value: action.choiceId ?? `${at}`,
            label: action.available ? action.label : `${action.label} (unavailable)`,
            disabled: !action.available || !action.choiceId,
          })),
        ]}
        onChange={setChoiceId}
      />
      {review.actions.map(
        ({ available, choiceId: id, label, unavailableReason }) =>
          !available && unavailableReason && <p key={id}>{`${label}: ${unavailableReason}`}</p>,
      )}
      <TextArea
        label={`Reason ${chosen?.reasonRequired ? '(required)' : '(optional)'}`}
        value={reason}
        disabled={busy}
        limits={{ maximum: MAX_APPROVAL_REASON_CHARACTERS, severalLines: true }}
        onChange={event => keepReason(review.requestId, event.target.value)}
      />
      <Button variant="primary" type="submit" disabled={busy || !isComplete} wide>
        Review decision
      </Button>
    </form>
  )
}
