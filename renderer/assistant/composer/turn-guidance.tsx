/*
 * Shows one sentence below the composer and the actions that go with it. A composer hint comes
 * first, then the signal of an outcome that isn't told elsewhere, then the idle sentence; a hint
 * or a told outcome also takes the buttons away.
 */
import { Button } from '../../kit/index.ts'
import { Link } from '../../shell/index.ts'
import { TURN_TEXTS, type TurnAction, useConversation, useConversationState, useTurn } from '../engine/index.ts'
import styles from './turn-guidance.module.css'

/** In the order in which they stand. */
const offered: readonly TurnAction[] = ['check_status', 'send_again', 'open_approvals']

/** Below the composer: how the turn stands, and what can be done about it, unless the transcript's last row says so. */
export const TurnGuidance = () => {
  const hint = useConversationState(state => state.composerHint)
  const isTold = useTurn(turn => turn.isOutcomeTold)
  const { meta, severity, actions } = useTurn(turn => turn.signal)
  // Filtering offered instead of actions fixes the order: send_again and check_status come out as
  // check_status, send_again. An action that offered lacks isn't shown.
  const shown = hint === '' && !isTold ? offered.filter(action => actions.includes(action)) : []
  return (
    <div className={styles.guidance} data-severity={isTold ? 'none' : severity}>
      <p>{hint || (!isTold && meta) || TURN_TEXTS.idle.meta}</p>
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
  // Sending or a barred resend turns off send_again alone; check_status stays usable meanwhile.
  const isOff = useTurn(({ sending, canSendAgain }) => action === 'send_again' && (sending || !canSendAgain))
  const label = TURN_TEXTS.actions[action]
  if (action === 'open_approvals') return <Link to="/native-approvals">{label}</Link>
  return (
    <Button variant="text" disabled={isOff} onClick={() => turnAction(action)}>
      {label}
    </Button>
  )
}
