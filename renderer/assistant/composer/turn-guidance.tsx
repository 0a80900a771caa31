import { Button } from '../../kit/index.ts'
import { Link } from '../../shell/index.ts'
import { TURN_TEXTS, type TurnAction, useConversation, useConversationState, useTurn } from '../engine/index.ts'
import styles from './turn-guidance.module.css'

/** In the order in which they stand. */
const offered: readonly TurnAction[] = [
  'retry_with_guidance',
  'what_blocked',
  'check_status',
  'send_again',
  'open_approvals',
]

/** Below the composer: how the turn stands, and what can be done about it. */
export const TurnGuidance = () => {
  const hint = useConversationState(state => state.composerHint)
  const { state, meta, severity, actions } = useTurn(turn => turn.signal)
  const shown = hint === '' && state !== 'idle' ? offered.filter(action => actions.includes(action)) : []
  return (
    <div className={styles.guidance} data-severity={severity}>
      <p role="status">{hint || meta || TURN_TEXTS.idle.meta}</p>
      {shown.length > 0 && (
        <span className={styles.actions}>
          {shown.map(action => (
            <GuidanceAction key={action} action={action} />
          ))}
        </span>
      )}
    </div>
  )
}

const GuidanceAction = ({ action }: { action: TurnAction }) => {
  const { turnAction } = useConversation()
  const isOff = useTurn(
    ({ busy, sending, canSendAgain }) =>
      (action === 'retry_with_guidance' && busy) || (action === 'send_again' && (sending || !canSendAgain)),
  )
  const label = TURN_TEXTS.actions[action]
  if (action === 'open_approvals') return <Link to="/native-approvals">{label}</Link>
  return (
    <Button variant="text" disabled={isOff} onClick={() => turnAction(action)}>
      {label}
    </Button>
  )
}
