/*
 * Asks the service for one message again and again until its speech has arrived, then reports
 * once, through either `onSummary` or `onFailure`. A poll waits for its answer before it plans the
 * next one, so requests of one run don't overlap. The conversation is watched too: when the job
 * settles, polling starts over at once, with a new deadline.
 */
import type { OrvantaBridge } from '../../../bridge/index.ts'
import type { VynAiSpeech } from '../../../shared/assistant/index.ts'
import type { Clock } from '../engine/clock.ts'
import type { Conversation } from '../engine/index.ts'
import type { Stop } from '../engine/outside.ts'

const POLL_MS = 15_000
const DEADLINE_MS = 180_000

const LATE = 'The summary is taking longer than expected. Use Read Aloud now, or try Read Summary again later.'
const FAILED = 'Vyn could not prepare the spoken summary. Use Read Aloud to hear the response.'

interface SummaryPoll {
  conversation: Pick<Conversation, 'get' | 'subscribe'>
  service: Pick<OrvantaBridge['vynAi'], 'messages'>
  clock: Pick<Clock, 'after'>
  chatId: number
  messageId: number
  /** The job that writes the summary. */
  jobId: number
  onSummary: (speech: VynAiSpeech) => void
  onFailure: (message: string) => void
}

/** Looks for a summary until it is there, its job has failed, or it takes too long. */
export const pollSummary = ({
  conversation,
  service,
  clock,
  chatId,
  messageId,
  jobId,
  onSummary,
  onFailure,
}: SummaryPoll): Stop => {
  const jobStatus = () => conversation.get().jobs.find(job => job.id === jobId && job.chat_id === chatId)?.status ?? ''
  // A job that isn't in the list has the status '' and counts as unsettled.
  const hasSettled = () => !['', 'waiting', 'running'].includes(jobStatus())

  const read = async (): Promise<VynAiSpeech | null> => {
    // For message 1 this gives 0, and the bound is left out of the request.
    const after = messageId - 1
    const { messages } = await service.messages(after > 0 ? { chatId, after } : { chatId })
    return messages.find(({ id }) => id === messageId)?.speech ?? null
  }

  let waits: Stop[] = []
  /** Another one for each start: an answer to an earlier one changes nothing. */
  let run = {}
  const halt = () => {
    run = {}
    for (const end of waits) end()
    waits = []
  }
  const end = (tell: () => void) => {
    // Timers and subscription end before the callback runs, so nothing can report a second time.
    stop()
    tell()
  }
  const start = () => {
    halt()
    const own = run
    waits.push(clock.after(DEADLINE_MS, () => end(() => onFailure(LATE))))
    const poll = async () => {
      // What can't be read now may be read the next time.
      const speech = await read().catch(() => undefined)
      if (run !== own) return
      // A failed read gives undefined, a message without speech null. Only null lets a failed job
      // end the polling.
      if (speech) end(() => onSummary(speech))
      else if (speech === null && ['failed', 'cancelled'].includes(jobStatus())) end(() => onFailure(FAILED))
      else waits.push(clock.after(POLL_MS, poll))
    }
    void poll()
  }

  let isSettled = hasSettled()
  const unsubscribe = conversation.subscribe(() => {
    if (isSettled || !hasSettled()) return
    isSettled = true
    start()
  })
  const stop = () => {
    unsubscribe()
    halt()
  }
  start()
  return stop
}
