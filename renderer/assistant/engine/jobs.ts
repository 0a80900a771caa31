// Work that the assistant goes on with in the background, of all chats together.

import { isActiveVynAiJob, type VynAiJob } from '../../../shared/assistant/index.ts'
import { dateTimeMs } from '../../../shared/plain-checks.ts'
import { messageOf } from '../../kit/index.ts'
import type { Clock } from './clock.ts'
import type { ConversationStore } from './conversation-store.ts'
import type { AssistantService, ConversationPage, Stop } from './outside.ts'

const FALLBACK_DELAY_MS = 60_000
const MAX_SETTLED_CHATS = 5

/** The jobs that an answer speaks for in full: what it doesn't name of them is gone. */
export interface JobScope {
  chatId?: number
  status: 'all' | 'active' | 'finished'
}

const isInScope = (job: VynAiJob, { chatId, status }: JobScope): boolean =>
  (chatId === undefined || job.chat_id === chatId) &&
  (status === 'all' || isActiveVynAiJob(job) === (status === 'active'))

/** A job that has ended never runs again, and an older record never replaces a newer one. */
const supersedes = (incoming: VynAiJob, held: VynAiJob): boolean =>
  (isActiveVynAiJob(held) || !isActiveVynAiJob(incoming)) &&
  !(dateTimeMs(incoming.updated_at) < dateTimeMs(held.updated_at))

export const mergeJobs = (
  current: readonly VynAiJob[],
  incoming: readonly VynAiJob[],
  scope?: JobScope,
): readonly VynAiJob[] => {
  const named = new Set(incoming.map(({ id }) => id))
  const kept = current.filter(job => !scope || named.has(job.id) || !isInScope(job, scope))
  const merged = new Map(kept.map(job => [job.id, job]))
  for (const job of incoming) {
    const held = merged.get(job.id)
    if (!held || supersedes(job, held)) merged.set(job.id, job)
  }
  return [...merged.values()]
}

export class Jobs {
  private knownActive = new Set<number>()
  private poll: Stop | null = null

  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      service: Pick<AssistantService, 'jobs' | 'cancelJob'>
      page: Pick<ConversationPage, 'onJobStarted'>
      clock: Pick<Clock, 'after'>
      /** A job has ended, and no event told of it: what it has brought is unread as well. */
      onMissedEnd: () => void
    },
  ) {}

  /** `isNews`: a job that wasn't known has just begun. One that is found as a chat is opened ran before. */
  apply(incoming: readonly VynAiJob[], scope?: JobScope, isNews = true): void {
    if (!this.store.isShown) return
    const jobs = mergeJobs(this.store.get().jobs, incoming, scope)
    this.store.set({ jobs })
    const active = new Set(jobs.filter(isActiveVynAiJob).map(({ id }) => id))
    const hasStarted = [...active].some(id => !this.knownActive.has(id))
    this.knownActive = active
    if (hasStarted && isNews) this.parts.page.onJobStarted()
    if (active.size === 0) this.stop()
    else this.poll ??= this.parts.clock.after(FALLBACK_DELAY_MS, () => void this.refreshActive())
  }

  async load(chatId: number | null): Promise<void> {
    await this.reading('Background tasks are unavailable right now.', async () => {
      if (chatId === null) this.apply((await this.parts.service.jobs({ status: 'active' })).jobs, undefined, false)
      else await this.loadAll(chatId)
    })
  }

  /** Fails with the service's sentence. */
  async cancel(jobId: number): Promise<void> {
    this.apply([await this.parts.service.cancelJob({ jobId })])
  }

  stop(): void {
    this.poll?.()
    this.poll = null
  }

  private async loadAll(chatId: number): Promise<void> {
    const scope = { chatId, status: 'all' } as const
    this.apply((await this.parts.service.jobs(scope)).jobs, scope, false)
  }

  /** Events keep the jobs up to date; this finds those whose last event was lost. */
  private async refreshActive(): Promise<void> {
    const running = this.poll
    await this.reading('Background tasks could not be refreshed.', async () => {
      const { jobs } = await this.parts.service.jobs({ status: 'active' })
      this.apply(jobs)
      const listed = new Set(jobs.map(({ id }) => id))
      const vanished = this.store.get().jobs.filter(job => isActiveVynAiJob(job) && !listed.has(job.id))
      const chats = [...new Set(vanished.map(job => job.chat_id))].slice(0, MAX_SETTLED_CHATS)
      for (const chatId of chats) {
        if (!this.store.isShown) return
        await this.loadAll(chatId)
      }
      if (chats.length > 0) this.parts.onMissedEnd()
    })
    if (this.poll !== running) return
    this.poll = null
    this.apply([])
  }

  private async reading(fallback: string, read: () => Promise<void>): Promise<void> {
    if (!this.store.isShown) return
    try {
      await read()
      if (this.store.isShown) this.store.set({ jobsError: '' })
    } catch (failure) {
      if (this.store.isShown) this.store.set({ jobsError: messageOf(failure, fallback) })
    }
  }
}
