import { useMemo } from 'react'
import type { VynAiJob } from '../../../shared/assistant/index.ts'
import { useConversationState, useTurn } from '../engine/index.ts'
import { activeJobsOf } from './task-labels.ts'

/** What the open chat waits for in the background, the oldest first. Nothing while a turn runs. */
export const useAwaitedJobs = (): readonly VynAiJob[] => {
  const jobs = useConversationState(state => state.jobs)
  const chatId = useConversationState(state => state.chatId)
  const isLoading = useConversationState(state => state.chatLoading)
  const busy = useTurn(turn => turn.busy)
  return useMemo(() => (busy || isLoading ? [] : activeJobsOf(jobs, chatId)), [jobs, chatId, isLoading, busy])
}
