import { Monitor } from 'lucide-react'
import { Fragment, type ReactNode, type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import type { ConsentRequest } from '../../shared/computer-control/records.ts'
import type { ConsentDecision } from '../../shared/computer-control/tools.ts'
import { consentCopy } from '../../shared/computer-control/words.ts'
import { CLICKED_AGAIN_MS } from '../../shared/reading-time.ts'
import { Button, type ButtonProps, messageOf, Notice, QuestionDialog } from '../kit/index.ts'
import styles from './consent-dialog.module.css'
import { useHasStood } from './has-stood.ts'

const withBold = (text: string, name: string | null): ReactNode =>
  (name ? text.split(name) : [text]).map((part, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one sentence never change their places
    <Fragment key={at}>
      {at > 0 && <b>{name}</b>}
      {part}
    </Fragment>
  ))

/** Where an answer was clicked, and when. */
export interface AnswerPress {
  x: number
  y: number
  at: number
}

/** So many pixels beside a button still count as on it. */
const AROUND = 16

/** Asks the person before the assistant does something on this computer. Without an answer nothing happens. */
export const VynAiComputerControlConsent = ({
  request,
  lastPress,
  onDecide,
}: {
  request: ConsentRequest
  /** Outlives the question: no button that allows something comes up where the one before was answered. */
  lastPress: RefObject<AnswerPress | null>
  onDecide: (decision: ConsentDecision) => Promise<void>
}) => {
  const [sending, setSending] = useState<ConsentDecision | null>(null)
  const [error, setError] = useState('')
  const [lift, setLift] = useState(0)
  const hasStood = useHasStood()
  const refusal = useRef<HTMLButtonElement>(null)
  const keepClear = useCallback(
    (button: HTMLButtonElement | null) => {
      const press = lastPress.current
      if (!button || !press || performance.now() - press.at > CLICKED_AGAIN_MS) return
      const { left, right, top, bottom } = button.getBoundingClientRect()
      const isBeside = press.x < left - AROUND || press.x > right + AROUND
      if (!isBeside && press.y >= top - AROUND && press.y <= bottom + AROUND) setLift(bottom - top + 2 * AROUND)
    },
    [lastPress],
  )
  // Another question must not inherit the focus of this one, and a failed answer has taken it from every button.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (!sending) refusal.current?.focus()
  }, [request.id, sending])
  // A window that comes back withholds the others for a moment, and one of them may have had the focus.
  useEffect(() => {
    if (!hasStood) refusal.current?.focus()
  }, [hasStood])

  const decide = async (decision: ConsentDecision) => {
    if (sending) return
    setSending(decision)
    setError('')
    try {
      await onDecide(decision)
    } catch (failure) {
      setError(messageOf(failure, 'That could not be recorded.'))
      setSending(null)
    }
  }
  const answer = (decision: ConsentDecision, words: string, more: ButtonProps = {}) => (
    <Button
      {...more}
      disabled={sending !== null || (decision !== 'deny' && !hasStood)}
      loading={sending === decision}
      onClick={({ clientX, clientY, detail }) => {
        // The second click of a double one was meant for the question that stood here before, and so was a key that
        // was pressed while the person still wrote.
        if (detail > 1 || (detail === 0 && !hasStood)) return
        if (detail === 1) lastPress.current = { x: clientX, y: clientY, at: performance.now() }
        void decide(decision)
      }}
    >
      {words}
    </Button>
  )

  const { title, body } = consentCopy(request)
  return (
    <QuestionDialog
      open
      lift={lift}
      title={title}
      mark={<Monitor />}
      question={withBold(body, request.app)}
      busy={sending !== null}
      initialFocus={refusal}
      onClose={() => void decide('deny')}
      answers={
        <>
          {answer('deny', "Don't allow", { variant: 'danger', ref: refusal })}
          {answer('allow_once', 'Allow once', { ref: keepClear })}
          {request.grantable && answer('allow_chat', 'Allow for this chat', { variant: 'primary', ref: keepClear })}
        </>
      }
    >
      <div className={styles.summary}>
        <small>Vyn's request</small>
        <p>{request.summary}</p>
      </div>
      {request.detail !== null && request.kind !== 'file' && <code className={styles.detail}>{request.detail}</code>}
      {error !== '' && <Notice tone="danger">{error}</Notice>}
    </QuestionDialog>
  )
}
