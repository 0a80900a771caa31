/*
 * Draws the open chat inside one scrolling element and keeps its end in view through the
 * `TranscriptEnd` it is given. Messages go through `transcriptRows` to become rows, of which only
 * those from `start` on are drawn, each with a divider or toggle above it where one is due. What
 * is not a stored message follows the rows: a notice for a missing outcome, control steps and the
 * reply in progress. Changed messages are followed after layout, while the growing reply asks to
 * be followed by itself.
 */
import { ArrowDown, History } from 'lucide-react'
import { Fragment, useEffect, useLayoutEffect, useMemo } from 'react'
import type { VynAiActivitySnapshot, VynAiMessage } from '../../../shared/assistant/index.ts'
import { Button, classes, dividerLabel, Spinner } from '../../kit/index.ts'
import { messageActivitySnapshots } from '../activity/message-activity.ts'
import { ControlSteps } from '../control/use-control.tsx'
import { useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { VynAiJobsStatus } from '../jobs-status.tsx'
import { VynAiSystemNotice } from '../system-notice.tsx'
import { useAwaitedJobs } from '../tasks/awaited-jobs.ts'
import { startOfDay } from '../times.ts'
import { useEarlierRows } from './earlier-rows.ts'
import { News } from './news.tsx'
import { OwnerRow } from './owner-row.tsx'
import { ReplyInProgress } from './reply-in-progress.tsx'
import { ReplyRow } from './reply-row.tsx'
import { RowAction } from './row-action.tsx'
import styles from './transcript.module.css'
import type { TranscriptEnd } from './transcript-end.ts'
import { startsGroup, type TranscriptRow, transcriptRows } from './transcript-rows.ts'
import { VynAiWelcome } from './welcome.tsx'

/** The open conversation, newest message last. */
export const Transcript = ({ end, onOpenTasks }: { end: TranscriptEnd; onOpenTasks: () => void }) => {
  // Serves as the key of `Rows`, so another chat mounts it afresh and nothing its hooks hold
  // carries over from the chat before.
  const chatId = useConversationState(state => state.chatId)
  const isEmpty = useConversationState(state => state.messages.length === 0)
  // Matters here only while there are no messages: a chat that is loading but already has some
  // keeps showing them.
  const isLoading = useConversationState(state => state.chatLoading)
  return (
    <div className={styles.frame}>
      <div
        ref={end.scroller}
        role="log"
        aria-label="Vyn AI conversation"
        // `News` tells what is new in it: by itself all that it draws would be read out, with every button.
        aria-live="off"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys must be able to scroll it
        tabIndex={0}
        className={styles.scroller}
        onScroll={end.onScroll}
      >
        <div className={classes(styles.content, isEmpty && styles.empty)}>
          {!isEmpty && <Rows key={chatId} end={end} />}
          {!isEmpty && <AwaitedJobs onOpenTasks={onOpenTasks} />}
          {isEmpty && !isLoading && <VynAiWelcome />}
          {isEmpty && isLoading && (
            <p role="status" className={styles.opening}>
              <Spinner />
              Opening conversation…
            </p>
          )}
        </div>
      </div>
      <News />
      {end.showJump && (
        <Button size="small" icon={ArrowDown} className={styles.jump} onClick={end.jumpToLatest}>
          Jump to latest
        </Button>
      )}
    </div>
  )
}

/**
 * A component of its own, so that `useAwaitedJobs` runs only while the chat has messages; the hook
 * could not be called conditionally in `Transcript`.
 */
const AwaitedJobs = ({ onOpenTasks }: { onOpenTasks: () => void }) => (
  <VynAiJobsStatus jobs={useAwaitedJobs()} onOpenTasks={onOpenTasks} />
)

const Rows = ({ end }: { end: TranscriptEnd }) => {
  const messages = useConversationState(state => state.messages)
  const showSuperseded = useConversationState(state => state.showSuperseded)
  const today = useConversationState(state => startOfDay(state.now))
  const working = useTurn(turn => turn.working)
  // Recomputed only when the list or the flag is another value, so `messages` has to be replaced
  // and not changed in place.
  const { rows, superseded, toggleAt } = useMemo(
    () => transcriptRows(messages, showSuperseded),
    [messages, showSuperseded],
  )
  const inProgress = useTurn(turn => turn.responseInProgress)
  // Steps of a turn under way stand with the reply in progress, and change often.
  const observed = useConversationState(state => (inProgress ? null : state.liveActivity))
  // `observed` stays null during a turn, so live steps do not cause this to be worked out again
  // until the turn is over.
  const activities = useMemo(
    () => messageActivitySnapshots(messages, observed, inProgress),
    [messages, observed, inProgress],
  )
  const { start, sentinel } = useEarlierRows(rows.length, end)

  // `end` is a new object at each render, but these two functions stay the same. Depending on
  // `end` instead would start a new observer and follow the end after every render, even when no
  // message had changed.
  const { follow, watchSize } = end
  // Runs once the scroller's ref is set, since `watchSize` observes nothing without it. The stop
  // it returns is the cleanup of the effect.
  useEffect(() => watchSize(), [watchSize])
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever changes the end is followed
  useLayoutEffect(() => follow(), [messages, working, follow])

  // `toggleAt` counts all rows while `place` counts from `start`: with start 40 and toggleAt 42
  // the toggle stands above the third row drawn. The check on `superseded` is needed because
  // without superseded messages `toggleAt` is 0 when there are rows, not null. The reply in
  // progress follows with `instant`, which leaves a reader alone who has begun to scroll up.
  return (
    <>
      {start > 0 && <div ref={sentinel} />}
      {rows.slice(start).map((row, place) => (
        <Fragment key={row.message.id}>
          {superseded > 0 && toggleAt === start + place && <SupersededToggle count={superseded} />}
          {startsGroup(row) && <TimeDivider createdAt={row.message.created_at} today={today} />}
          <Row row={row} activity={activities.get(row.message.id)} />
        </Fragment>
      ))}
      <MissingOutcome />
      {superseded > 0 && toggleAt === null && <SupersededToggle count={superseded} />}
      <ControlSteps />
      <ReplyInProgress onGrowth={() => follow({ instant: true })} />
    </>
  )
}

const Row = ({ row, activity }: { row: TranscriptRow; activity: VynAiActivitySnapshot | undefined }) => {
  const { message, repeatsResult, answers } = row
  // Owner and system are picked out first; a message of any other role is drawn as a reply.
  if (message.role === 'owner') return <OwnerRow message={message} activity={activity} />
  if (message.role === 'system') return <Notice message={message} />
  return <ReplyRow {...{ message, repeatsResult, answers, activity }} />
}

const Notice = ({ message }: { message: VynAiMessage }) => {
  const { systemNoticeAction } = useConversation()
  const isOpening = useConversationState(state => state.chatLoading || state.settingsLoading)
  const disabled = useTurn(turn => turn.busy) || isOpening
  // A notice is past once the owner has written after it: with the latest owner message at 12,
  // notice 9 is past and 13 is not. No owner message counts as 0, which makes none past, while a
  // negative id there makes every notice with a positive id past. Notices with a negative id are
  // never past.
  const isPast = useTurn(({ ownerMessage }) => {
    const latest = ownerMessage?.id ?? 0
    return message.id > 0 && (latest < 0 || message.id < latest)
  })
  return <VynAiSystemNotice {...{ message, disabled, isPast }} onAction={systemNoticeAction} />
}

const TimeDivider = ({ createdAt, today }: { createdAt: string | null; today: number }) => {
  // `startsGroup` lets only messages with a readable time get here, although the type allows null.
  // The label is given twice because a separator takes no accessible name from its content.
  const label = dividerLabel(createdAt, today)
  return (
    <div role="separator" aria-label={label} className={styles.divider}>
      {label}
    </div>
  )
}

const SupersededToggle = ({ count }: { count: number }) => {
  const { change } = useConversation()
  const shown = useConversationState(state => state.showSuperseded)
  // Two messages read "Show previous attempt (2 messages)"; one gets no number, and neither does
  // the label for hiding.
  const many = count > 1 ? ` (${count} messages)` : ''
  return (
    <RowAction
      icon={History}
      aria-pressed={shown}
      className={styles.toggle}
      onClick={() => change({ showSuperseded: !shown })}
    >
      {shown ? 'Hide previous attempt' : `Show previous attempt${many}`}
    </RowAction>
  )
}

/** The turn has failed and left no message that says so. */
const MissingOutcome = () => {
  // The notice is made up here and never enters the list of messages. Its id of -2 keeps `Notice`
  // from taking it for past. While the chat loads nothing is shown, even if the outcome counts as
  // missing.
  const isLoading = useConversationState(state => state.chatLoading)
  const isMissing = useTurn(turn => turn.isOutcomeMissing)
  const body = useTurn(turn => turn.signal.meta)
  if (isLoading || !isMissing) return null
  return (
    <Notice
      message={{
        id: -2,
        role: 'system',
        body,
        requires_owner_action: true,
        created_at: null,
        recovery: { code: 'missing_terminal_message', occurred_at: null },
      }}
    />
  )
}
