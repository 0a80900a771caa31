/*
 * Makes the page's words from plain values, without any state; number format and hour follow the
 * user's own locale and time zone.
 */
import { terminalFailureStatus, waitingStatus } from '../engine/index.ts'

const shownStatuses: Record<string, string> = {
  queued: 'Queued',
  queued_delayed: 'Queued — not started yet',
  working: 'Working',
  running: 'Working',
  processing: 'Working',
  streaming: 'Working',
  cancelling: 'Stopping',
  cancelled: 'Stopped',
  completed: 'Completed',
}

/** What a chat's status is called on screen. One that nobody knows is shown as it came. */
export const chatStatusLabel = (status: string): string => {
  const name = status.trim().toLowerCase()
  // The engine's two checks go before the table, so a status that they claim never takes its label
  // from there.
  if (waitingStatus(name)) return 'Waiting for your answer'
  if (terminalFailureStatus(name)) return 'Failed'
  return Object.hasOwn(shownStatuses, name) ? (shownStatuses[name] as string) : status
}

export const tokensLabel = (count: number): string =>
  `${count.toLocaleString(undefined, { maximumFractionDigits: 0 })} Vyn AI token${count === 1 ? '' : 's'}`

export const greeting = (now: Date, name: string): string => {
  const hour = now.getHours()
  // Hour 11 is still morning, 12 to 16 are afternoon, and 17 is already evening.
  const time = hour < 12 ? 'morning' : hour < 17 ? 'afternoon' : 'evening'
  return `Good ${time}, ${name}.`
}
