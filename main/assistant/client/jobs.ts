/*
 * Lists background tasks and cancels one of them through the transport that is handed in.
 * Arguments are checked before a request goes out and the answer is checked on its way back, so a
 * caller gets normalized jobs or a refusal.
 */
import {
  acceptEach,
  isActiveVynAiJob,
  MAX_JOBS,
  normalizeVynAiJob,
  VYN_AI_JOB_FILTERS,
  type VynAiJob,
  type VynAiJobFilter,
} from '../../../shared/assistant/index.ts'
import { fields, positiveId } from '../../../shared/checks.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { chatIdentifier } from './arguments.ts'
import { type AssistantTransport, refuse } from './transport.ts'

/** What the assistant does in the background. */
export const jobMethods = (transport: AssistantTransport) => ({
  async jobs(session: DesktopSession, chatId?: number, status: VynAiJobFilter = 'all'): Promise<{ jobs: VynAiJob[] }> {
    const chat = chatId === undefined ? undefined : chatIdentifier(chatId)
    if (!VYN_AI_JOB_FILTERS.includes(status)) return refuse('That background task filter is not available.')
    const { jobs } = fields(await transport.request(session, 'GET', `/jobs${query({ chat_id: chat, status })}`))
    if (!Array.isArray(jobs)) return refuse('Vyn returned an invalid background task list.', true)
    // The list is cut to MAX_JOBS before anything is dropped, so fewer may remain. Chat and status
    // are compared again here: with 'active' a job stays if isActiveVynAiJob is true, with a
    // filter other than 'all' if it is false.
    return {
      jobs: acceptEach(jobs.slice(0, MAX_JOBS), normalizeVynAiJob).filter(
        job =>
          (chat === undefined || job.chat_id === chat) &&
          (status === 'all' || isActiveVynAiJob(job) === (status === 'active')),
      ),
    }
  },

  async cancelJob(session: DesktopSession, jobId: number, key: string): Promise<VynAiJob> {
    if (!positiveId.safeParse(jobId).success) return refuse('That background task is not available.')
    const answer = fields(await transport.request(session, 'POST', `/jobs/${jobId}/cancel`, { key }))
    // The job may come under `job` or as the answer itself.
    const job = normalizeVynAiJob(answer.job ?? answer)
    return job?.id === jobId ? job : refuse('Vyn returned an invalid background task after cancelling it.')
  },
})
