import { Monitor } from 'lucide-react'
import { Fragment, type ReactNode, useEffect, useRef, useState } from 'react'
import type { ConsentRequest } from '../../shared/computer-control/records.ts'
import type { ConsentDecision } from '../../shared/computer-control/tools.ts'
import { consentCopy } from '../../shared/computer-control/words.ts'
import { Button, type ButtonProps, messageOf, Notice, QuestionDialog } from '../kit/index.ts'
import styles from './consent-dialog.module.css'

const withBold = (text: string, name: string | null): ReactNode =>
  (name ? text.split(name) : [text]).map((part, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one sentence never change their places
    <Fragment key={at}>
      {at > 0 && <b>{name}</b>}
      {part}
    </Fragment>
  ))

/** Asks the person before the assistant does something on this computer. Without an answer nothing happens. */
export const VynAiComputerControlConsent = ({
  request,
  onDecide,
}: {
  request: ConsentRequest
  onDecide: (decision: ConsentDecision) => Promise<void>
}) => {
  const [sending, setSending] = useState<ConsentDecision | null>(null)
  const [error, setError] = useState('')
  const refusal = useRef<HTMLButtonElement>(null)
  // Another question must not inherit the focus of this one, and a failed answer has taken it from every button.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (!sending) refusal.current?.focus()
  }, [request.id, sending])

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
      disabled={sending !== null}
      loading={sending === decision}
      onClick={({ detail }) => {
        // The second click of a double one was meant for the question that stood here before.
        if (detail < 2) void decide(decision)
      }}
    >
      {words}
    </Button>
  )

  const { title, body } = consentCopy(request)
  return (
    <QuestionDialog
      open
      title={title}
      mark={<Monitor />}
      question={withBold(body, request.app)}
      busy={sending !== null}
      initialFocus={refusal}
      onClose={() => void decide('deny')}
      answers={
        <>
          {answer('deny', "Don't allow", { variant: 'danger', ref: refusal })}
          {answer('allow_once', 'Allow once')}
          {request.grantable && answer('allow_chat', 'Allow for this chat', { variant: 'primary' })}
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
