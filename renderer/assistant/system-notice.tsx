/*
 * Draws a system message as a note, with a button for each thing the user can do about it. The
 * engine supplies the text and the possible actions; this component leaves out those that no
 * longer apply and labels the rest. A click runs nothing here but hands the action and the message
 * to `onAction`. A message with an empty text draws nothing.
 */
import { Info } from 'lucide-react'
import type { VynAiMessage } from '../../shared/assistant/index.ts'
import { dateTimeMs } from '../../shared/plain-checks.ts'
import { Button, classes, clockLabel } from '../kit/index.ts'
import { fillTurnText, systemNoticeActions, systemNoticeBody, TURN_TEXTS, type TurnAction } from './engine/index.ts'
import styles from './system-notice.module.css'

/** NaN when the notice names no time. */
const retryTime = ({ admission }: VynAiMessage): number => dateTimeMs(admission?.retry_at ?? '')

/**
 * Only the label of a timed retry has a gap to fill. Should the time come out empty, trimming
 * removes a space left at the end.
 */
const labelOf = (action: TurnAction, message: VynAiMessage): string => {
  if (action !== 'try_again_after') return TURN_TEXTS.actions[action]
  return fillTurnText(TURN_TEXTS.actions.try_again_after, { time: clockLabel(retryTime(message)) }).trimEnd()
}

const sendsAgain = new Set<TurnAction>(['send_again', 'try_again_after'])

/** What the service itself says in a chat: why a message was not run, or what became of a reply. */
export const VynAiSystemNotice = ({
  message,
  disabled = false,
  isPast = false,
  onAction,
}: {
  message: VynAiMessage
  disabled?: boolean
  /** More was written since: sending again would send that. */
  isPast?: boolean
  onAction: (action: TurnAction, message: VynAiMessage) => void
}) => {
  const body = systemNoticeBody(message)
  if (body === '') return null
  // Without a time the comparison is with NaN, which is false, so the button is not held back.
  const isTooEarly = (action: TurnAction) => action === 'try_again_after' && retryTime(message) > Date.now()
  const actions = systemNoticeActions(message).filter(action => !(isPast && sendsAgain.has(action)))
  return (
    <div
      role="note"
      aria-label="Vyn AI notice"
      className={classes(styles.notice, message.admission && styles.admission)}
    >
      <Info />
      <p>{body}</p>
      {actions.map(action => (
        <Button
          key={action}
          size="small"
          disabled={disabled || isTooEarly(action)}
          onClick={() => onAction(action, message)}
        >
          {labelOf(action, message)}
        </Button>
      ))}
    </div>
  )
}
