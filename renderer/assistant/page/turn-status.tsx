/*
 * Chooses the one status that the header shows, out of the turn, the chat and the awaited jobs.
 * The first check that holds wins, so the order of the returns is the order of importance. A
 * running turn has a component of its own, because its signal can also offer actions; the other
 * pills only tell.
 */
import { Button, classes } from '../../kit/index.ts'
import { ControlStatus, useIsControlling } from '../control/use-control.tsx'
import { TURN_TEXTS, useConversation, useConversationState, useTurn } from '../engine/index.ts'
import { VynAiJobsStatus } from '../jobs-status.tsx'
import { StatusDot } from '../status-dot.tsx'
import { useAwaitedJobs } from '../tasks/awaited-jobs.ts'
import { chatStatusLabel } from './page-words.ts'
import styles from './turn-status.module.css'
import { openQuestion, useAwaitingAnswer } from './waiting.ts'

/** How the open chat's turn stands, in the header. Without a turn there is nothing to say. */
export const TurnStatus = ({ onOpenTasks }: { onOpenTasks: () => void }) => {
  const busy = useTurn(turn => turn.busy)
  const { state, pill } = useTurn(turn => turn.signal)
  const isLoading = useConversationState(({ chatLoading }) => chatLoading)
  const awaitingAnswer = useAwaitingAnswer()
  const asks = useConversationState(openQuestion) !== null
  const jobs = useAwaitedJobs()
  // Every hook is called before the first return, as React needs the same hooks in the same order
  // on each render.
  const isControlling = useIsControlling()
  if (isControlling) return <ControlStatus />
  if (busy) return <RunningTurn />
  // While a chat is loading its turn's state is not reported as a failure, and the checks below
  // decide.
  if (!isLoading && ['blocked', 'blocked_without_reply', 'not_started'].includes(state))
    return <Pill tone="red">{pill}</Pill>
  // A question goes before the jobs: with two jobs and a question as the last message of a loaded
  // chat, the amber pill shows. A chat that waits by its status alone still shows its jobs.
  if (jobs.length > 0 && !asks) return <VynAiJobsStatus compact jobs={jobs} onOpenTasks={onOpenTasks} />
  return awaitingAnswer && <Pill tone="amber">{chatStatusLabel('waiting')}</Pill>
}

const Pill = ({ tone, children }: { tone: 'amber' | 'red'; children: string }) => (
  <span className={classes(styles.status, styles[tone])} title={children}>
    <StatusDot state={tone === 'red' ? 'failed' : 'waiting'} />
    <span>{children}</span>
  </span>
)

/**
 * The signal decides which buttons are there, and canSendAgain only whether the second can be
 * pressed. A severity other than red or amber gets the dot of a working turn.
 */
const RunningTurn = () => {
  const { checkStatus, sendAgain } = useConversation()
  const { pill, severity, actions } = useTurn(turn => turn.signal)
  const canSendAgain = useTurn(turn => turn.canSendAgain)
  return (
    <>
      <span className={classes(styles.status, styles[severity])} title={pill}>
        <StatusDot state={severity === 'red' ? 'failed' : severity === 'amber' ? 'waiting' : 'working'} />
        <span>{pill}</span>
      </span>
      {actions.includes('check_status') && (
        <Button variant="text" className={styles.action} onClick={() => checkStatus()}>
          {TURN_TEXTS.actions.check_status}
        </Button>
      )}
      {actions.includes('send_again') && (
        <Button variant="text" className={styles.action} disabled={!canSendAgain} onClick={() => void sendAgain()}>
          {TURN_TEXTS.actions.send_again}
        </Button>
      )}
    </>
  )
}
