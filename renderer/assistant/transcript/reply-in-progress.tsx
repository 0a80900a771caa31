/*
 * Shows the reply while it is still being made. ReplyInProgress picks one of two views: the
 * written part as soon as there is a preview or a recorded step, before that a line that says what
 * is being waited for. Both read the conversation state directly, and `onGrowth` tells the parent
 * whenever the written part has been drawn.
 */
import { useLayoutEffect } from 'react'
import { VynAiActivity } from '../activity/activity.tsx'
import { useConversationState, useTurn } from '../engine/index.ts'
import { useBusinessName } from '../page/account-words.ts'
import { RichText } from '../rich-text/rich-text.tsx'
import { elapsedLabel } from '../times.ts'
import styles from './reply-in-progress.module.css'
import { VynSpeech } from './vyn-speech.tsx'

/** The reply as far as it has come. It takes its place in the transcript once it is saved. */
const WrittenReply = ({ onGrowth }: { onGrowth: () => void }) => {
  const preview = useConversationState(state => state.preview)
  const steps = useConversationState(state => state.liveActivity)
  const stopping = useTurn(turn => turn.stopping)
  const line = useTurn(turn => turn.activity?.activity)
  // Without steps, progress, answer or a settled preview there would be an empty bubble, so a line
  // of text stands in for them.
  const isEmpty = !steps?.entries.length && !preview?.progress && !preview?.answer && !preview?.settled

  // No dependency list on purpose: it runs after each render, as any of them may have changed the
  // height, and before the browser paints.
  useLayoutEffect(onGrowth)

  return (
    <VynSpeech label="In-progress response">
      <VynAiActivity snapshot={steps} text={preview?.progress} live={!stopping && !preview?.settled} />
      {isEmpty && <p>{line || 'Request accepted'}</p>}
      {preview?.answer && <RichText text={preview.answer} streaming />}
      {preview?.answerCut && <p>Vyn AI is still writing. The rest appears with the finished reply.</p>}
    </VynSpeech>
  )
}

/** Nothing of the reply is there yet. */
const Thinking = () => {
  const business = useBusinessName()
  const activity = useTurn(turn => turn.activity)
  const now = useConversationState(state => state.now)
  // Three stages: no activity yet means the request is still being sent, an activity without words
  // gets a general line, and otherwise its own words are shown. With an activity the time is
  // added, for example 1m 05s after 65 seconds.
  const text = activity?.activity || (activity ? `Working through ${business}’s records` : 'Sending your request…')
  return (
    <VynSpeech>
      <p className={styles.thinking}>
        <span className={styles.dots} aria-hidden="true">
          <i />
          <i />
          <i />
        </span>
        {text}
        {activity && <span> · {elapsedLabel(activity.startedAt, now)}</span>}
      </p>
    </VynSpeech>
  )
}

/** Between the owner's message and the saved reply to it. */
export const ReplyInProgress = ({ onGrowth }: { onGrowth: () => void }) => {
  const isExpected = useTurn(turn => turn.responseInProgress)
  const isSending = useTurn(turn => turn.sending)
  // A preview is enough by itself, even when no response is expected any more. Steps count only
  // while one is expected, so those left from an earlier turn don't bring the view back.
  const isWritten = useConversationState(
    ({ preview, liveActivity }) => preview !== null || (isExpected && (liveActivity?.entries.length ?? 0) > 0),
  )
  if (isWritten) return <WrittenReply onGrowth={onGrowth} />
  return (isExpected || isSending) && <Thinking />
}
