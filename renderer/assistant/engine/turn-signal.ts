/*
 * Condenses what is known about the open chat's turn into one signal for the page.
 * `deriveTurnSignal` settles stopping and sending first, then goes by the status and hands over to
 * a helper for queued, working, waiting or failed turns. The helpers choose a state by elapsed
 * time or by what is pending, and fill the texts from `TURN_TEXTS`. No clock is read here: the
 * time comes in as `now`, so a label moves on only when the signal is derived again.
 */
import type { VynAiAdmissionNotice } from '../../../shared/assistant/index.ts'
import type { ChatActivity } from './conversation-state.ts'
import { admissionActions } from './notices.ts'
import { fillTurnText, TURN_TEXTS, type TurnAction } from './turn-texts.ts'

/**
 * Each limit belongs to the more serious side: a wait of exactly 30,000 ms is already amber, one
 * of 300,000 ms red, and a silence of 180,000 ms counts as stalled.
 */
const QUEUED_AMBER_MS = 30_000
const QUEUED_NOT_RESPONDING_MS = 300_000
const WORKING_STALL_MS = 180_000

/** Where the open chat's turn stands, and what can be done about it. */
export interface TurnSignal {
  state:
    | 'stopping'
    | 'sending'
    | 'queued'
    | 'queued_delayed'
    | 'queued_not_responding'
    | 'queued_not_started'
    | 'working'
    | 'working_stalled'
    | 'waiting_approval'
    | 'waiting_question'
    | 'not_started'
    | 'blocked'
    | 'blocked_without_reply'
    | 'stopped'
    | 'idle'
  /** Empty for "idle". */
  pill: string
  meta: string
  actions: readonly TurnAction[]
  severity: 'none' | 'info' | 'amber' | 'red'
}

export interface TurnSignalInput
  extends Partial<Pick<ChatActivity, 'startedAt' | 'queuedAt' | 'queuedSince' | 'lastProgressAt' | 'delayed'>> {
  /**
   * Compared without outer spaces and in lower case, so " Queued " counts as queued.
   */
  status: string
  sending: boolean
  stopping: boolean
  failureReason: string | null
  /** The assistant has replied to the owner's message. */
  replyAfterOwner: boolean
  /**
   * Looked at before `replyAfterOwner`; it adds `retry_with_guidance` to what is offered.
   */
  blockedReplyAfterOwner: boolean
  /** Why the message was not run, and how its notice puts it. */
  admission: VynAiAdmissionNotice | null
  admissionText?: string
  waitingKind: 'question' | 'approval' | null
  approvalDocument: { doctype: string; name: string } | null
}

/** Minutes and seconds; an hour is 60:00. */
export const clockLabel = (milliseconds: number): string => {
  // A start that lies ahead of `now` reads 0:00, not a negative time. Part seconds are dropped:
  // 75,999 ms read 1:15.
  const seconds = Math.max(0, Math.floor(milliseconds / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

const delayReason = (code: string): string => {
  const { delayReasons } = TURN_TEXTS
  // Looks at own keys only, so a code such as `toString` can't pick up an inherited member. A code
  // that isn't listed gets the default reason.
  return Object.hasOwn(delayReasons, code) ? delayReasons[code as keyof typeof delayReasons] : delayReasons.default
}

const signal = (
  state: TurnSignal['state'],
  severity: TurnSignal['severity'],
  { pill, meta }: Pick<TurnSignal, 'pill' | 'meta'>,
  actions: readonly TurnAction[] = [],
  values: Record<string, string | number> = {},
): TurnSignal => ({
  state,
  severity,
  pill: fillTurnText(pill, values),
  meta: fillTurnText(meta, values),
  actions,
})

/** How long the turn waits decides by this computer's clock; the label may show a longer wait that the service knows. */
const queuedSignal = ({ queuedAt, startedAt, queuedSince, delayed }: TurnSignalInput, now: number): TurnSignal => {
  // Without a queue time the start counts. Without either the wait is zero, and the turn reads as
  // just queued.
  const wait = Math.max(0, now - (queuedAt ?? startedAt ?? now))
  const elapsed = clockLabel(Math.max(wait, now - (queuedSince ?? now)))
  // Comes before the look at `delayed`, so a wait with a reason also starts out as plainly queued.
  if (wait < QUEUED_AMBER_MS) return signal('queued', 'info', TURN_TEXTS.queued, ['stop'])
  // A wait with a reason never turns red: after 360 seconds it is still amber and offers no
  // `send_again`, which a wait without one offers from 300 seconds.
  if (delayed) {
    const pill = fillTurnText(TURN_TEXTS.queuedDelayed.pill, { elapsed, reason: delayReason(delayed.code) })
    // Built without `signal`, which would treat the service's text as a template to fill.
    return { state: 'queued_delayed', severity: 'amber', pill, meta: delayed.text, actions: ['stop', 'check_status'] }
  }
  return wait < QUEUED_NOT_RESPONDING_MS
    ? signal('queued_not_started', 'amber', TURN_TEXTS.queuedNotStarted, ['stop', 'check_status'], { elapsed })
    : signal('queued_not_responding', 'red', TURN_TEXTS.queuedNotResponding, ['stop', 'check_status', 'send_again'], {
        elapsed,
      })
}

const workingSignal = ({ startedAt, lastProgressAt }: TurnSignalInput, now: number): TurnSignal => {
  const start = startedAt ?? now
  const elapsed = clockLabel(now - start)
  // Before any progress is known, silence counts from the start. A turn that began an hour ago and
  // last moved 180 seconds ago is stalled for 3 minutes.
  const silence = now - (lastProgressAt ?? start)
  return silence < WORKING_STALL_MS
    ? signal('working', 'info', TURN_TEXTS.working, ['stop'], { elapsed })
    : signal('working_stalled', 'amber', TURN_TEXTS.workingStalled, ['stop', 'check_status', 'send_again'], {
        elapsed,
        minutes: Math.floor(silence / 60_000),
      })
}

const waitingSignal = ({ waitingKind, approvalDocument }: TurnSignalInput): TurnSignal => {
  // The status `waiting` can lead here with no `waitingKind`, and that is treated as a question.
  if (waitingKind !== 'approval') return signal('waiting_question', 'amber', TURN_TEXTS.waitingQuestion)
  const { pill, meta, metaWithoutDocument } = TURN_TEXTS.waitingApproval
  return approvalDocument
    ? signal('waiting_approval', 'amber', { pill, meta }, ['open_approvals'], {
        document: `${approvalDocument.doctype} ${approvalDocument.name}`,
      })
    : signal('waiting_approval', 'amber', { pill, meta: metaWithoutDocument }, ['open_approvals'])
}

const failedSignal = ({
  admission,
  admissionText,
  blockedReplyAfterOwner,
  replyAfterOwner,
  failureReason,
}: TurnSignalInput): TurnSignal => {
  // Outranks any reply: the message was not run, so the turn reads as not started and the notice
  // decides what can be done.
  if (admission) {
    const { pill, meta } = TURN_TEXTS.notStarted
    // `||` and not `??`, so that a text of nothing but spaces also gives way to the standard one.
    const text = admissionText?.trim() || meta
    return { state: 'not_started', severity: 'red', pill, meta: text, actions: admissionActions(admission) }
  }
  if (blockedReplyAfterOwner)
    return signal('blocked', 'red', TURN_TEXTS.blocked, ['retry_with_guidance', 'what_blocked'])
  if (replyAfterOwner) return signal('blocked', 'red', TURN_TEXTS.blocked, ['what_blocked'])
  // The colon below is part of the value: "The site is down. . " becomes ": The site is down", and
  // without a reason no colon is left behind.
  const reason = withoutFullStop(failureReason ?? '')
  return signal('blocked_without_reply', 'red', TURN_TEXTS.blockedWithoutReply, ['send_again'], {
    reason: reason && `: ${reason}`,
  })
}

/** A sentence as it stands within another one. */
export const withoutFullStop = (sentence: string): string => {
  const text = sentence.trim()
  let end = text.length
  // Goes back over full stops and white space in any mix, which one trim can't do. A sentence of
  // nothing but stops ends up empty.
  while (end > 0 && (text[end - 1] === '.' || text[end - 1]?.trim() === '')) end--
  return text.slice(0, end)
}

export const deriveTurnSignal = (input: TurnSignalInput, now: number): TurnSignal => {
  // Goes before the status, which may still say `working` while the stop is under way.
  if (input.stopping) return signal('stopping', 'info', TURN_TEXTS.stopping)
  // A message that waits behind a running turn shows how that turn stands.
  if (input.sending && input.startedAt === undefined) return signal('sending', 'info', TURN_TEXTS.sending)
  switch (input.status.trim().toLowerCase()) {
    // The status `queued_delayed` isn't enough for the state of that name, which also takes a
    // `delayed` entry and a wait of 30 seconds.
    case 'queued':
    case 'queued_delayed':
      return queuedSignal(input, now)
    case 'working':
    case 'running':
    case 'processing':
    case 'streaming':
    case 'claimed':
    case 'starting':
      return workingSignal(input, now)
    case 'waiting':
      return waitingSignal(input)
    case 'failed':
    case 'expired':
    case 'dead_lettered':
      // A turn may have ended with a question or an approval still open. That comes first, as it
      // is what the owner can act on.
      return input.waitingKind ? waitingSignal(input) : failedSignal(input)
    case 'cancelled':
    case 'stopped':
      return input.waitingKind ? waitingSignal(input) : signal('stopped', 'info', TURN_TEXTS.stopped, ['send_again'])
    default:
      // Takes `completed` and any status not listed above. So `cancelling` with nothing pending
      // shows as idle, with no actions.
      return input.waitingKind ? waitingSignal(input) : signal('idle', 'none', TURN_TEXTS.idle)
  }
}
