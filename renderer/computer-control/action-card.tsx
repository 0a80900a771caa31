/*
 * Lists what the assistant did on this computer for a chat, and draws nothing when there are no
 * steps. A step's status is turned into a label, a look and an icon by `stateOf`, unless the
 * pending consent question is about that very step. No state is kept here: a step changes its look
 * when new props arrive.
 */
import { Ban, Check, type LucideIcon, Monitor, X } from 'lucide-react'
import type { ConsentRequest, DesktopActionUpdate } from '../../shared/computer-control/records.ts'
import { Spinner } from '../kit/index.ts'
import styles from './action-card.module.css'
import { describeComputerControlTool, reasonText } from './words.ts'

/**
 * Without an icon a spinner is drawn instead, larger for `busy` than for `unknown`.
 */
interface StepState {
  label: string
  look: 'done' | 'denied' | 'failed' | 'busy' | 'unknown'
  icon?: LucideIcon
}

/**
 * Failed, expired and cancelled steps look alike and differ only in their label.
 */
const failed = (label: string): StepState => ({ label, look: 'failed', icon: X })
const states: Readonly<Record<string, StepState>> = {
  done: { label: 'Done', look: 'done', icon: Check },
  denied: { label: 'Not allowed', look: 'denied', icon: Ban },
  failed: failed('Failed'),
  expired: failed('Expired'),
  cancelled: failed('Cancelled'),
  running: { label: 'Running', look: 'busy' },
  approved: { label: 'Running', look: 'busy' },
  requested: { label: 'Waiting', look: 'busy' },
  claimed: { label: 'Waiting', look: 'busy' },
}
/**
 * The check for an own key keeps a status such as `constructor` from finding what objects inherit.
 * An unknown status reads "Waiting" too, but with a look of its own.
 */
const stateOf = (status: string): StepState =>
  (Object.hasOwn(states, status) && states[status]) || { label: 'Waiting', look: 'unknown' }

/**
 * Takes the place of the step's own status while the question is open.
 */
const awaitingConsent: StepState = { label: 'Waiting for your consent', look: 'busy' }

const Step = ({ action, awaitsConsent }: { action: DesktopActionUpdate; awaitsConsent: boolean }) => {
  const { tool, app, status, summary, reason, outcome } = action
  const { label, look, icon: Icon } = awaitsConsent ? awaitingConsent : stateOf(status)
  // Without a reason the outcome is shown. A reason is put into words if there are any for it;
  // otherwise the outcome stands in, and the bare reason comes last. If both are null, the line is
  // left out.
  const why = reason === null ? outcome : (reasonText(reason) ?? outcome ?? reason)
  const line = describeComputerControlTool(tool, app)
  return (
    <li>
      <span className={`${styles.mark} ${styles[look]}`} aria-hidden="true">
        {Icon ? <Icon size={11} strokeWidth={3} /> : <Spinner size={look === 'busy' ? 16 : 11} />}
      </span>
      <div>
        <p>{`${line} · ${label}`}</p>
        {summary !== '' && <small>{summary}</small>}
        {why !== null && <small className={styles.why}>{why}</small>}
      </div>
    </li>
  )
}

/** What the assistant has done on this computer for a chat. `consent` is the question that the person is asked now. */
export const VynAiDesktopActionCard = ({
  actions,
  consent = null,
}: {
  /**
   * Shown in the order given; `action_id` is the key and has to be unique within the list.
   */
  actions: readonly DesktopActionUpdate[]
  consent?: Pick<ConsentRequest, 'action_id'> | null
}) =>
  actions.length > 0 && (
    <section aria-label="Steps on this computer" className={styles.card}>
      <header>
        <Monitor />
        <strong>On this computer</strong>
        <span>{`${actions.length} step${actions.length === 1 ? '' : 's'}`}</span>
      </header>
      <ol>
        {actions.map(action => (
          <Step key={action.action_id} action={action} awaitsConsent={action.action_id === consent?.action_id} />
        ))}
      </ol>
    </section>
  )
