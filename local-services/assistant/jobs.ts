// Work that the assistant comes back to until it is done.

import type { AssistantConditions } from '../switches.ts'
import { type Chats, now } from './chats.ts'
import type { Chat, Job, Owner } from './records.ts'
import type { Watch } from './skill.ts'
import { jobView } from './views.ts'

/**
 * Seconds between two checks, by kind of job.
 */
const SECONDS = { speech: 2, watch: 300, batch_documents: 4 } as const
const DAYS = 30

/**
 * `finish` leads out of these two states, and nothing leads back into them.
 */
const isActive = ({ status }: Job): boolean => status === 'waiting' || status === 'running'

const later = (seconds: number): string => new Date(Date.now() + seconds * 1000).toISOString()

/**
 * Each job runs in a circle: `plan` sets a timer, `check` asks the job, and then either plans
 * again or goes to `finish`. The map holds the latest timer of each job.
 */
export class Jobs {
  private readonly all: Job[] = []
  private readonly timers = new Map<Job, NodeJS.Timeout>()

  constructor(
    private readonly chats: Chats,
    private readonly conditions: AssistantConditions,
  ) {}

  /** Those of a deleted chat are gone with it. */
  of(owner: Owner): Job[] {
    // The newest comes first.
    return this.all.filter(({ chat }) => this.chats.find(owner, chat.id) === chat).toReversed()
  }

  start(chat: Chat, kind: keyof typeof SECONDS, watch: Watch, past?: string): Job {
    // `past` dates the job and its first event back; the next check and the expiry still count
    // from the present.
    const at = past ?? now()
    const job: Job = {
      id: 70 + this.all.length,
      chat,
      ...watch,
      status: kind === 'batch_documents' ? 'running' : 'waiting',
      kind,
      checks: 0,
      intervalSeconds: SECONDS[kind],
      lastCheckedAt: null,
      nextCheckAt: later(SECONDS[kind]),
      expiresAt: later(DAYS * 24 * 60 * 60),
      finishedAt: null,
      result: null,
      createdAt: at,
      updatedAt: at,
    }
    this.all.push(job)
    this.tell(job, past)
    this.plan(job)
    return job
  }

  cancelOf(chat: Chat): void {
    for (const job of this.all) if (job.chat === chat) this.cancel(job)
  }

  cancel(job: Job): void {
    // A job that has already ended is left alone, so its end isn't told twice.
    if (isActive(job)) this.finish(job, 'cancelled', null)
  }

  /** Looks after every job at once instead of when its time has come. */
  checkAll(): void {
    for (const job of this.all) if (isActive(job)) this.check(job)
  }

  end(): void {
    for (const timer of this.timers.values()) clearTimeout(timer)
  }

  private plan(job: Job): void {
    // The pace shortens or stretches the wait of every kind but 'watch': at a pace of 0.5 a batch
    // is checked after 2 seconds instead of 4, a watch still after 300.
    const wait = job.intervalSeconds * 1000 * (job.kind === 'watch' ? 1 : this.conditions.pace)
    this.timers.set(job, setTimeout(() => this.check(job), wait).unref())
  }

  private check(job: Job): void {
    // `checkAll` may come before the timer does. Left running, the old timer would start a second
    // circle beside the one planned below.
    clearTimeout(this.timers.get(job))
    job.checks++
    job.lastCheckedAt = now()
    // Null means that there is nothing to tell yet; any text, even an empty one, ends the job.
    const result = job.check()
    if (result !== null) {
      this.finish(job, 'finished', result)
      return
    }
    job.nextCheckAt = later(job.intervalSeconds)
    job.updatedAt = now()
    this.tell(job)
    this.plan(job)
  }

  private finish(job: Job, status: Job['status'], result: string | null): void {
    clearTimeout(this.timers.get(job))
    const at = now()
    Object.assign(job, { status, result, finishedAt: at, updatedAt: at, nextCheckAt: null })
    const extras = { job: { id: job.id, title: job.title, status } }
    // A job with its own `tellEnd` words its end itself, also when it is cancelled, which it sees
    // by the null result. Without one, only a watch that found something speaks up.
    if (job.tellEnd) job.tellEnd(result, result === null ? {} : extras)
    else if (result !== null && job.kind === 'watch') this.chats.say(job.chat, 'vyn', result, { extras })
    this.tell(job)
  }

  private tell(job: Job, past?: string): void {
    this.chats.record(job.chat, 'job', { job: jobView(job) }, job.chat.execution, past)
  }
}
