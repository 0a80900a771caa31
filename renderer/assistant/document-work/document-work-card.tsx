/*
 * Shows a document request with its state, its documents and, once it is completed, a form for
 * feedback. The card owns the feedback state and passes it to the form, so the outcome can be
 * shown after the form has gone. Opening a document and sending feedback each have a run and a
 * failure of their own. The form also follows the open conversation and is disabled while a turn
 * is busy or the chat or its settings load.
 */
import { CircleCheck, ExternalLink, MessageSquare, ShieldCheck } from 'lucide-react'
import { type FormEvent, useEffect, useRef, useState } from 'react'
import {
  VYN_AI_FEEDBACK_MAX_LENGTH,
  type VynAiDocumentWork,
  type VynAiWorkDocument,
} from '../../../shared/assistant/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import {
  Button,
  classes,
  comeIntoView,
  isFocusLost,
  Notice,
  Spinner,
  TextArea,
  useFocusKept,
  useOneRun,
} from '../../kit/index.ts'
import { Link } from '../../shell/index.ts'
import { fillTurnText, TURN_TEXTS, useConversationState, useTurn } from '../engine/index.ts'
import { type DocumentFeedback, useDocumentFeedback } from './document-feedback.ts'
import styles from './document-work.module.css'

/**
 * Keyed by the state's own type, so a new state does not compile until it has a label.
 */
const documentWorkLabels: Record<VynAiDocumentWork['state'], string> = {
  pending_approval: 'Waiting for approval',
  in_progress: 'In progress',
  completed: 'Completed · please review',
  rejected: 'Approval declined',
  stale: 'Needs a fresh review',
}

/** Business documents that the assistant has prepared: how they stand, where they are, and what is to be changed. */
export const VynAiDocumentWorkCard = ({
  work,
  chatId,
  framed = true,
}: {
  work: VynAiDocumentWork
  chatId: number
  /** False where something else frames it already. */
  framed?: boolean
}) => {
  const { iteration_id: iterationId, state, summary, documents, can_give_feedback } = work
  // Held here because the form is unmounted as soon as `isAccepted` turns true, and the
  // confirmation still needs that value.
  const feedback = useDocumentFeedback({ chatId, iterationId })
  // The position of the document that is being opened. 0 is a valid one, so it is compared with
  // null and not tested for truth.
  const [opening, setOpening] = useState<number | null>(null)
  // The pressed button is disabled while its document opens, and a disabled button can't hold the
  // focus.
  useFocusKept(opening !== null)
  const { failure, run } = useOneRun('The document could not be opened.')
  const isCompleted = state === 'completed'
  const Icon = isCompleted ? CircleCheck : ShieldCheck
  // The document is named by its place in `documents`, so the list must be shown in the order in
  // which it came: the second one is sent as 1.
  const open = (documentIndex: number) =>
    run(async () => {
      setOpening(documentIndex)
      // Cleared after a failure too, or every document button would stay disabled. The error
      // itself goes on to `run`.
      try {
        await desktopBridge().vynAi.openWorkDocument({ chatId, iterationId, documentIndex })
      } finally {
        setOpening(null)
      }
    })
  // Documents are buttons only in a completed request, otherwise plain names. Both failures can
  // show at once, and an empty one is filtered out. With the sentence as its key, a different
  // sentence mounts a new element, so `comeIntoView` is called for it.
  return (
    <section aria-label="Document request" className={classes(styles.card, framed && styles.framed)}>
      <h3 className={classes(isCompleted && styles.completed)}>
        <Icon />
        {documentWorkLabels[state]}
      </h3>
      <p>{summary}</p>
      {documents.length > 0 && (
        <ul aria-label="Documents in this request">
          {documents.map((document, index) => (
            <li key={`${document.doctype} ${document.name}`}>
              {isCompleted ? (
                <button
                  type="button"
                  aria-label={`Open ${document.doctype} ${document.name}`}
                  disabled={opening !== null}
                  onClick={() => void open(index)}
                >
                  <DocumentName document={document} />
                  {opening === index ? <Spinner /> : <ExternalLink />}
                </button>
              ) : (
                <DocumentName document={document} />
              )}
            </li>
          ))}
        </ul>
      )}
      {state === 'pending_approval' && (
        <small>
          {`${fillTurnText(TURN_TEXTS.documentWork.pendingApproval, { approver: TURN_TEXTS.documentWork.anApprover })}. `}
          The requested work will continue after the required approvals.{' '}
          <Link to="/native-approvals">Open Approvals</Link>
        </small>
      )}
      {isCompleted && can_give_feedback && !feedback.isAccepted && <FeedbackForm feedback={feedback} />}
      {feedback.isAccepted && <p role="status">Feedback sent. Vyn AI will review the requested changes.</p>}
      {[feedback.failure, failure].filter(Boolean).map(sentence => (
        <div key={sentence} ref={comeIntoView}>
          <Notice tone="danger">{sentence}</Notice>
        </div>
      ))}
    </section>
  )
}

const DocumentName = ({ document: { doctype, name, company } }: { document: VynAiWorkDocument }) => (
  <span>
    {doctype} <strong>{name}</strong>
    <small>{company}</small>
  </span>
)

/** What is written stays while the form is closed. */
const FeedbackForm = ({ feedback }: { feedback: DocumentFeedback }) => {
  const { text, setText, isUnconfirmed, running, submit } = feedback
  const [isOpen, setIsOpen] = useState(false)
  const busy = useTurn(turn => turn.busy)
  const isLoading = useConversationState(state => state.chatLoading || state.settingsLoading)
  const disabled = busy || isLoading
  const field = useRef<HTMLTextAreaElement>(null)
  const form = useRef<HTMLFormElement>(null)
  // Its buttons come into view with it.
  useEffect(() => {
    // `nearest` scrolls no further than needed. The optional call allows for an environment
    // without `scrollIntoView`.
    if (isOpen) form.current?.scrollIntoView?.({ block: 'nearest' })
  }, [isOpen])
  // It can't hold the focus while the feedback is on its way.
  useEffect(() => {
    // Runs again when `disabled` ends. The field takes the focus back only if it was lost, so a
    // user who has moved on to something else is not pulled back.
    if (isOpen && !disabled && isFocusLost()) field.current?.focus()
  }, [isOpen, disabled])

  // Stands after the hooks, which must run in the same order whether the form is open or closed.
  if (!isOpen)
    return (
      <Button size="small" icon={MessageSquare} disabled={disabled} onClick={() => setIsOpen(true)}>
        Give feedback
      </Button>
    )
  const send = (event: FormEvent) => {
    // The browser would otherwise submit the form itself and load the page anew.
    event.preventDefault()
    // Blanks alone count as empty, because the text is trimmed before it is sent.
    if (!disabled && text.trim() !== '') void submit()
  }
  // The field is read-only while delivery is unconfirmed, since a retry sends the held request and
  // not what the field says. Closing is possible then, but not while a request is running.
  return (
    <form ref={form} onSubmit={send}>
      <TextArea
        ref={field}
        label="What needs changing?"
        hint="Your feedback stays linked to these documents. Further changes need fresh approval when required."
        autoFocus
        maxLength={VYN_AI_FEEDBACK_MAX_LENGTH}
        readOnly={running || isUnconfirmed}
        disabled={disabled}
        value={text}
        onChange={event => setText(event.target.value)}
      />
      {isUnconfirmed && (
        <p role="status">Delivery is not confirmed. Retry checks the same feedback without sending a second request.</p>
      )}
      <footer>
        <Button type="submit" variant="primary" disabled={disabled || running || text.trim() === ''}>
          {running ? 'Sending feedback…' : isUnconfirmed ? 'Retry feedback' : 'Send feedback'}
        </Button>
        <Button variant="ghost" disabled={running} onClick={() => setIsOpen(false)}>
          Close
        </Button>
      </footer>
    </form>
  )
}
