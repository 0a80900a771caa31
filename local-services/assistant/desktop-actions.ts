// What the assistant wants done on its owner's computer: queued here, taken over by the computer, answered by it once.

import { randomBytes } from 'node:crypto'
import { posNotFound } from '../contract.ts'
import { type Chats, now, sameOwner } from './chats.ts'
import type { Chat, Execution, Owner } from './records.ts'

/** A computer as it has described itself. */
export interface Device {
  id: string
  mode: string
  capabilities: string[]
  apps: string[]
}

interface DesktopStep {
  tool: string
  app?: string
  /** What it is for, as the owner will read it. */
  summary: string
  arguments: Record<string, unknown>
}

/**
 * A computer that finishes a claimed action passes its status on to the action, while the whole
 * outcome goes to whoever awaits `do`.
 */
export interface DesktopOutcome {
  status: 'done' | 'failed' | 'denied'
  reason?: string
  result?: { summary: string; screen_text?: string | null; data?: unknown }
}

/** The owner's computer, as a reply may use it. */
export interface Computer {
  /** Null when none is there. */
  device(): Device | null
  /** Resolves once the computer has answered, or can't any more; rejects when the turn has ended before. */
  do(step: DesktopStep): Promise<DesktopOutcome>
}

/**
 * One queued step. Its status starts as 'requested', turns to 'claimed' when the computer takes
 * it, and then to the status of the outcome; the timer sets 'expired' and the end of the turn
 * 'cancelled'. `settle` hands the outcome to the promise that `do` returned.
 */
interface DesktopAction {
  id: number
  chat: Chat
  device: string
  step: DesktopStep
  status: string
  claimToken: string
  requestedAt: string
  expiresAt: string
  finishedAt: string | null
  settle(outcome: DesktopOutcome): void
}

/**
 * Five minutes, 300,000 ms. Both the timer and `expiresAt` are reckoned from it, so they have to
 * go on sharing it.
 */
const LIFE_MS = 5 * 60_000
/**
 * Tools that get by with the mode 'observe'. Whatever isn't listed demands 'act', so a new tool
 * that only reads has to be added here.
 */
const READING = ['desktop_status', 'desktop_apps_list', 'desktop_windows_list', 'desktop_read', 'desktop_find']

/**
 * Leaves out the claim token on purpose of its use: this view also goes into the chat's events,
 * and `claim` alone adds the token.
 */
export const desktopActionView = (action: DesktopAction) => ({
  id: action.id,
  chat_id: action.chat.id,
  device_id: action.device,
  tool: action.step.tool,
  app: action.step.app ?? null,
  summary: action.step.summary,
  status: action.status,
  mode_required: READING.includes(action.step.tool) ? 'observe' : 'act',
  requested_at: action.requestedAt,
  expires_at: action.expiresAt,
  finished_at: action.finishedAt,
  arguments: action.step.arguments,
})

/**
 * Joins two sides that never call each other: a reply awaits `do`, while the computer asks for
 * work with `claim` and answers with `finish`. Actions are never taken off the list, only their
 * status changes.
 */
export class DesktopActions {
  private readonly devices: { owner: Owner; device: Device }[] = []
  private readonly all: DesktopAction[] = []

  constructor(private readonly chats: Chats) {}

  register(owner: Owner, device: Device): void {
    // A computer that registers again loses its old entry and goes to the end of the list, which
    // is what makes the search from the end in `for` find the latest one.
    const known = this.devices.findIndex(one => sameOwner(one.owner, owner) && one.device.id === device.id)
    if (known >= 0) this.devices.splice(known, 1)
    this.devices.push({ owner, device })
  }

  for(chat: Chat, execution: Execution): Computer {
    /** The one that was heard of last. */
    const device = () => this.devices.findLast(({ owner }) => sameOwner(owner, chat.owner))?.device ?? null
    return {
      device,
      do: step =>
        new Promise((resolve, reject) => {
          const { signal } = execution.ended
          // Thrown inside the promise's executor, this rejects the promise, so a turn that has
          // already ended queues nothing.
          signal.throwIfAborted()
          // The callback may name `action` although it is declared below, because it can't run
          // before this function is through. `unref` keeps a waiting action from holding the
          // process open.
          const expiry = setTimeout(() => {
            action.status = 'expired'
            const summary = 'Your computer didn’t answer.'
            resolve({ status: 'failed', reason: 'timeout', result: { summary } })
          }, LIFE_MS).unref()
          const action: DesktopAction = {
            id: this.all.length + 1,
            chat,
            device: device()?.id ?? '',
            step,
            status: 'requested',
            claimToken: randomBytes(32).toString('hex'),
            requestedAt: now(),
            expiresAt: new Date(Date.now() + LIFE_MS).toISOString(),
            finishedAt: null,
            // Stops the timer first, so that an answered action can't turn 'expired' later. After
            // an expiry or an abort the promise is already settled, and `resolve` does nothing
            // more.
            settle(outcome) {
              clearTimeout(expiry)
              resolve(outcome)
            },
          }
          this.all.push(action)
          // The listener stays on after an answer, hence the look at `finishedAt`: a turn that
          // ends later must not turn a finished action into a cancelled one. The `reject` has no
          // effect then either.
          signal.addEventListener('abort', () => {
            clearTimeout(expiry)
            if (action.finishedAt === null) action.status = 'cancelled'
            reject(signal.reason)
          })
          this.tell(action)
        }),
    }
  }

  pending(owner: Owner, device: string): DesktopAction[] {
    // The time is compared as well as the status, since a timer may fire later than it is due. The
    // list keeps the order of the requests, so the oldest come first.
    return this.all.filter(
      one =>
        one.status === 'requested' &&
        one.device === device &&
        sameOwner(one.chat.owner, owner) &&
        Date.parse(one.expiresAt) > Date.now(),
    )
  }

  /** From now on the computer owes an outcome for each. */
  claim(owner: Owner, device: string, most: number) {
    return this.pending(owner, device)
      .slice(0, most)
      .map(action => {
        // Changing the status takes the action out of `pending`, so the next claim doesn't hand it
        // out again.
        action.status = 'claimed'
        return { ...desktopActionView(action), claim_token: action.claimToken }
      })
  }

  finish(owner: Owner, id: number, token: unknown, outcome: DesktopOutcome): DesktopAction {
    const action = this.all.find(one => one.id === id && sameOwner(one.chat.owner, owner))
    // An unknown id, somebody else's action, a wrong token and an action that nobody has claimed
    // all give the same error, so the caller learns nothing about which it was.
    if (!action || action.claimToken !== token || action.status === 'requested') throw posNotFound('desktop action')
    // A repeated answer gets the action as the first one left it; its own outcome is dropped.
    if (action.finishedAt !== null) return action
    action.finishedAt = now()
    // An action that expired or was cancelled after the claim keeps that status, but still notes
    // when the answer came.
    if (action.status === 'claimed') action.status = outcome.status
    action.settle(outcome)
    return action
  }

  private tell(action: DesktopAction): void {
    this.chats.record(action.chat, 'desktop_action', { desktop_action: desktopActionView(action) })
  }
}
