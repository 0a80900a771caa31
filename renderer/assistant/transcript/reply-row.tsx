/*
 * Draws a reply of the assistant with its outcome and the actions it allows. ReplyRow works out
 * once whether the reply is blocked, and the banner, the failure details, the steps and the
 * footer's actions follow from that. The row is memoized; the small components around the actions
 * subscribe to the turn themselves, so that a change of `busy` redraws them and not the whole
 * text. What they start goes through the conversation, and its result comes back as state or as a
 * new message.
 */
import { Check, CircleQuestionMark, MessageSquareReply, RotateCcw, X } from 'lucide-react'
import { memo } from 'react'
import type { VynAiActivitySnapshot, VynAiMessage, VynAiQuestion } from '../../../shared/assistant/index.ts'
import { Badge, classes, clockLabel, Notice } from '../../kit/index.ts'
import { VynAiActivity } from '../activity/activity.tsx'
import { MessageDocuments } from '../document-work/message-documents.tsx'
import { TURN_TEXTS, useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { statusOfChat } from '../page/open-chat.ts'
import { tokensLabel } from '../page/page-words.ts'
import { VynAiQuestionCard } from '../question-card.tsx'
import { MessageNote } from '../reading/message-note.tsx'
import { ReadingActions } from '../reading/reading-actions.tsx'
import { RichText } from '../rich-text/rich-text.tsx'
import { CopyAction } from './copy-action.tsx'
import { FailureDetails } from './failure-details.tsx'
import { MessageAttachments } from './message-attachments.tsx'
import { RowAction } from './row-action.tsx'
import styles from './rows.module.css'
import type { TranscriptRow } from './transcript-rows.ts'
import { VynSpeech } from './vyn-speech.tsx'

const { actions, blockedReply: texts } = TURN_TEXTS

/** Why the turn ended without what was asked for. */
const BlockedBanner = ({ failure }: Pick<VynAiMessage, 'failure'>) => {
  // The turn's remembered reason is for replies without a failure of their own. One that has a
  // failure shows its own reason or none, never that of another turn.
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

/**
 * Not awaited and without a busy look of its own, unlike a plain retry; it is only held back while
 * a turn runs.
 */
const GuidanceAction = ({ message }: { message: VynAiMessage }) => {
  const { retryWithGuidance } = useConversation()
  const busy = useTurn(turn => turn.busy)
  return (
    <RowAction
      icon={MessageSquareReply}
      disabled={busy}
      aria-label="Retry with guidance: tell Vyn what to change and try again"
      title="Retry with guidance: tell Vyn what to change and try again"
      onClick={() => retryWithGuidance(message)}
    >
      {actions.retry_with_guidance}
    </RowAction>
  )
}

const BlockedAction = ({ message }: { message: VynAiMessage }) => {
  const { whatBlocked } = useConversation()
  const busy = useTurn(turn => turn.busy)
  const isOpen = useConversationState(state => state.blockedDetailsOpen.has(message.id))
  // Decides what the button does. With a failure the details are already here and can be opened
  // even during a turn. Without one Vyn has to be asked, which must wait until the turn is over,
  // and there is nothing to expand, so `aria-expanded` is left out.
  const { failure } = message
  return (
    <RowAction
      icon={CircleQuestionMark}
      disabled={busy && !failure}
      aria-expanded={failure && isOpen}
      title={failure ? 'Show the step, the reason and the confirmed state' : 'Ask Vyn what blocked this request'}
      onClick={() => whatBlocked(message)}
    >
      {actions.what_blocked}
    </RowAction>
  )
}

const RetryAction = ({ message }: { message: VynAiMessage }) => {
  const { retryMessage } = useConversation()
  const busy = useTurn(turn => turn.busy)
  // Holds the id of the one message being retried. Its button shows as busy, and those of all
  // other replies are disabled meanwhile.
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

/**
 * A question is left out because its card already asks for the answer. A failure counts only if
 * its next step is the user's: one with `permission` does, one without a `next_action` compares as
 * an empty text and doesn't.
 */
const needsReview = ({ requires_owner_action, question, failure }: VynAiMessage): boolean =>
  requires_owner_action &&
  !question &&
  (!failure || ['question', 'approval', 'permission'].includes(failure.next_action?.kind ?? ''))

/**
 * An answer is sent like any other message, so it waits until the settings are loaded and no turn
 * is running.
 */
const Question = ({ question, answers }: { question: VynAiQuestion; answers: readonly string[] }) => {
  const { send } = useConversation()
  const isLoading = useConversationState(state => state.settingsLoading)
  const busy = useTurn(turn => turn.busy)
  return (
    <VynAiQuestionCard
      question={question}
      answers={answers}
      disabled={isLoading || busy}
      onAnswer={text => void send(text)}
    />
  )
}

/** The turn's outcome belongs to the steps of the newest one only. */
const ReplyActivity = ({
  snapshot,
  isBlocked,
  isSuperseded,
}: {
  snapshot: VynAiActivitySnapshot
  isBlocked: boolean
  isSuperseded: boolean
}) => {
  // The owner's message alone isn't enough: a superseded reply to it would match as well and show
  // the status of the turn that replaced it.
  const isCurrent = useTurn(({ ownerMessage }) => ownerMessage?.id === snapshot.owner_message_id) && !isSuperseded
  const chatStatus = useConversationState(statusOfChat)
  // A blocked reply reads as failed whatever the chat's status has become since.
  const turnStatus = isBlocked ? 'failed' : chatStatus
  return <VynAiActivity snapshot={snapshot} turnStatus={isCurrent ? turnStatus : undefined} openByDefault={isBlocked} />
}

interface ReplyRowProps extends Pick<TranscriptRow, 'message' | 'repeatsResult' | 'answers'> {
  activity: VynAiActivitySnapshot | undefined
}

/** What the assistant answered, what became of it, and what can be done with it. */
export const ReplyRow = memo(({ message, repeatsResult, answers, activity }: ReplyRowProps) => {
  const { id, body, body_cut, failure, job, question, attachments, created_at, superseded_at, usage } = message
  // A superseded reply is never blocked, even with a failure, so it loses the banner and the
  // actions that belong to it. Otherwise its own failure decides, or the turn naming this very
  // reply as the blocked one.
  const isBlocked = useTurn(({ blockedReply }) => !superseded_at && (failure !== undefined || blockedReply?.id === id))
  const showsDetails = useConversationState(state => state.blockedDetailsOpen.has(id))
  // Only an explicit false hides the usage. While the settings aren't loaded the value is
  // undefined, and it is shown.
  const showsUsage = useConversationState(state => state.settings?.preferences.show_token_usage !== false)
  const time = clockLabel(created_at)
  // A reply that repeats an earlier result gets a short line in place of its text, and with it go
  // the notice of a cut text and the reading actions; copying still gives the full body. Both ways
  // to retry need an id above 0, and the plain one also a reply that isn't superseded.
  return (
    <VynSpeech
      time={time && <time dateTime={created_at ?? undefined}>{time}</time>}
      className={classes(superseded_at && styles.superseded)}
    >
      {isBlocked && <BlockedBanner failure={failure} />}
      {repeatsResult && <p>{texts.sameResult}</p>}
      {job && (
        <Badge tone={job.status === 'finished' ? 'success' : 'danger'}>
          {job.status === 'finished' ? <Check size={12} /> : <X size={12} />}
          {`Background task · ${job.title}`}
        </Badge>
      )}
      <MessageNote message={message} kind="assistant" />
      {body && (repeatsResult ? <p>{texts.sameBody}</p> : <RichText text={body} />)}
      {body_cut && !repeatsResult && (
        <Notice tone="neutral">This reply is too long to be shown in full. Its end is missing here.</Notice>
      )}
      {isBlocked && failure && showsDetails && <FailureDetails message={message} failure={failure} />}
      {activity && <ReplyActivity snapshot={activity} isBlocked={isBlocked} isSuperseded={Boolean(superseded_at)} />}
      {attachments && <MessageAttachments attachments={attachments} />}
      <MessageDocuments message={message} />
      {question && <Question question={question} answers={answers} />}
      {needsReview(message) && <p className={styles.review}>{texts.needsReview}</p>}
      <footer className={styles.actions}>
        {body && <CopyAction message={message} />}
        {isBlocked && id > 0 && <GuidanceAction message={message} />}
        {id > 0 && !superseded_at && <RetryAction message={message} />}
        {isBlocked && <BlockedAction message={message} />}
        {body && !repeatsResult && <ReadingActions message={message} />}
        {showsUsage && usage && (
          <span title="Billed Vyn AI tokens" className={styles.usage}>
            {tokensLabel(usage.total_tokens)}
          </span>
        )}
      </footer>
    </VynSpeech>
  )
})
