import { Check, CircleQuestionMark, MessageSquareReply, RotateCcw, X } from 'lucide-react'
import { memo } from 'react'
import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import { Badge, classes, Notice } from '../../kit/index.ts'
import { TURN_TEXTS, useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { tokensLabel } from '../page/page-words.ts'
import { CopyAction } from './copy-action.tsx'
import { FailureDetails } from './failure-details.tsx'
import { MessageAttachments } from './message-attachments.tsx'
import { messageTime } from './message-times.ts'
import { RowAction } from './row-action.tsx'
import styles from './rows.module.css'
import type { TranscriptRow } from './transcript-rows.ts'
import { VynSpeech } from './vyn-speech.tsx'

const { actions, blockedReply: texts } = TURN_TEXTS

/** Why the turn ended without what was asked for. */
const BlockedBanner = ({ failure }: Pick<VynAiMessage, 'failure'>) => {
  const remembered = useTurn(turn => turn.failureReason)
  const reason = failure ? failure.public_reason : remembered
  return (
    <Notice tone="warning">
      <strong>{texts.heading}</strong>
      {reason && <p>{reason}</p>}
      {failure?.next_action?.text && <small>{failure.next_action.text}</small>}
    </Notice>
  )
}

const BlockedActions = ({ message }: { message: VynAiMessage }) => {
  const { retryWithGuidance, whatBlocked } = useConversation()
  const busy = useTurn(turn => turn.busy)
  const isOpen = useConversationState(state => state.blockedDetailsOpen.has(message.id))
  const { failure } = message
  return (
    <>
      {message.id > 0 && (
        <RowAction
          icon={MessageSquareReply}
          disabled={busy}
          aria-label="Retry with guidance: tell Vyn what to change and try again"
          title="Retry with guidance: tell Vyn what to change and try again"
          onClick={() => retryWithGuidance(message)}
        >
          {actions.retry_with_guidance}
        </RowAction>
      )}
      <RowAction
        icon={CircleQuestionMark}
        disabled={busy && !failure}
        aria-expanded={failure && isOpen}
        title={failure ? 'Show the step, the reason and the confirmed state' : 'Ask Vyn what blocked this request'}
        onClick={() => whatBlocked(message)}
      >
        {actions.what_blocked}
      </RowAction>
    </>
  )
}

const RetryAction = ({ message }: { message: VynAiMessage }) => {
  const { retryMessage } = useConversation()
  const busy = useTurn(turn => turn.busy)
  const retrying = useConversationState(state => state.retrying)
  return (
    <RowAction
      icon={RotateCcw}
      busy={retrying === message.id}
      disabled={busy || retrying !== null}
      aria-label="Retry: roll back this answer and try again"
      title="Retry: roll back this answer and try again"
      onClick={() => void retryMessage(message)}
    >
      Retry
    </RowAction>
  )
}

const needsReview = ({ requires_owner_action, question, failure }: VynAiMessage): boolean =>
  requires_owner_action &&
  !question &&
  (!failure || ['question', 'approval', 'permission'].includes(failure.next_action?.kind ?? ''))

/** What the assistant answered, what became of it, and what can be done with it. */
export const ReplyRow = memo(({ message, repeatsResult }: Pick<TranscriptRow, 'message' | 'repeatsResult'>) => {
  const { id, body, failure, job, attachments, created_at, superseded_at, usage } = message
  const isBlocked = useTurn(({ blockedReply }) => !superseded_at && (failure !== undefined || blockedReply?.id === id))
  const showsDetails = useConversationState(state => state.blockedDetailsOpen.has(id))
  const showsUsage = useConversationState(state => state.settings?.preferences.show_token_usage !== false)
  const time = messageTime(created_at)
  return (
    <VynSpeech
      time={time && <time dateTime={created_at ?? undefined}>{time}</time>}
      className={classes(superseded_at && styles.superseded)}
    >
      {isBlocked && <BlockedBanner failure={failure} />}
      {repeatsResult && <p role="status">{texts.sameResult}</p>}
      {job && (
        <Badge tone={job.status === 'finished' ? 'success' : 'danger'}>
          {job.status === 'finished' ? <Check size={12} /> : <X size={12} />}
          {`Background task · ${job.title}`}
        </Badge>
      )}
      {body && (repeatsResult ? <p>{texts.sameBody}</p> : <p className={styles.plain}>{body}</p>)}
      {failure && showsDetails && <FailureDetails message={message} failure={failure} />}
      {attachments && <MessageAttachments attachments={attachments} />}
      {needsReview(message) && <p className={styles.review}>{texts.needsReview}</p>}
      <footer className={styles.actions}>
        {body && <CopyAction message={message} />}
        {isBlocked && <BlockedActions message={message} />}
        {id > 0 && !superseded_at && <RetryAction message={message} />}
        {showsUsage && usage && (
          <span title="Billed Vyn AI tokens" className={styles.usage}>
            {tokensLabel(usage.total_tokens)}
          </span>
        )}
      </footer>
    </VynSpeech>
  )
})
