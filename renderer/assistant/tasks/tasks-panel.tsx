/*
 * Lists the background jobs held in the conversation state, in a side panel with three groups:
 * running in the open chat, ended in it, and those of other chats. `groupJobs` does the sorting,
 * and one clock, `useNow`, gives all rows of the open chat the same time to count from.
 * Cancelling, reloading and opening another chat go through `useConversation`, and the panel
 * redraws when the state changes.
 */
import { ChevronRight } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { isActiveVynAiJob, type VynAiJob } from '../../../shared/assistant/index.ts'
import { Button } from '../../kit/index.ts'
import { useConversation, useConversationState } from '../engine/index.ts'
import { SidePanel } from '../side-panel.tsx'
import { ActivityDot, RunningTask } from './running-task.tsx'
import { SettledIcon, SettledTask } from './settled-task.tsx'
import { groupJobs, settledLabel } from './task-labels.ts'
import styles from './tasks.module.css'
import type { Tasks } from './tasks-place.ts'

/** Moves every second while it runs. */
const useNow = (runs: boolean): number => {
  // `Date.now` is handed over uncalled, so React calls it for the first render only.
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!runs) return
    const tick = () => setNow(Date.now())
    // The clock may have stood still for long before this run. Without this first tick the labels
    // would show the old time for another second.
    tick()
    const timer = setInterval(tick, 1_000)
    // Runs when `runs` changes and on unmounting, so two timers never go side by side.
    return () => clearInterval(timer)
  }, [runs])
  return now
}

/** What the assistant goes on with in the background, of this chat and of all others. */
export const VynAiTasksPanel = ({ tasks: { open, close } }: { tasks: Tasks }) => {
  const { loadJobs } = useConversation()
  const jobs = useConversationState(state => state.jobs)
  const chatId = useConversationState(state => state.chatId)
  // A failed load can leave earlier jobs in the state, so the error stands above the list and
  // doesn't replace it. With no jobs, the note that there are none yet is held back, because after
  // an error an empty list proves nothing.
  const error = useConversationState(state => state.jobsError)
  const [showsFinished, setShowsFinished] = useState(false)
  // Counts every chat, while the "Running" group counts the open one: one job here and two
  // elsewhere give "3 running" at the top and 1 beside the group's title.
  const active = jobs.filter(isActiveVynAiJob).length
  // The side panel keeps its content mounted while closed, so the clock has to be stopped here. It
  // also rests when no job is active, as then nothing counts down.
  const now = useNow(open && active > 0)
  // While the clock runs the panel renders every second; the memo spares it from filtering and
  // sorting again unless the jobs or the chat change.
  const { running, finished, elsewhere } = useMemo(() => groupJobs(jobs, chatId), [jobs, chatId])

  return (
    <SidePanel
      id="vyn-ai-tasks"
      label="Vyn AI background tasks"
      side="right"
      open={open}
      title="Tasks"
      text={active > 0 ? `${active} running` : error ? '\u00a0' : 'Nothing running'}
      closeLabel="Close tasks panel"
      onClose={close}
    >
      <div className={styles.content}>
        {error && (
          <p role="status" className={styles.problem}>
            {error}{' '}
            <Button variant="text" onClick={() => void loadJobs(chatId)}>
              Retry
            </Button>
          </p>
        )}
        {jobs.length === 0 ? (
          !error && (
            <p className={styles.note}>
              No background tasks yet. Vyn AI creates one when it has to wait for something.
            </p>
          )
        ) : (
          <>
            <section aria-label="Running tasks" className={styles.group}>
              <Title title="Running" count={running.length} />
              {running.length === 0 && (
                <p className={styles.note}>
                  {chatId === null ? 'Nothing running for a new conversation.' : 'Nothing running in this chat.'}
                </p>
              )}
              {running.map(job => (
                <RunningTask key={job.id} job={job} now={now} />
              ))}
            </section>
            {finished.length > 0 && (
              <div className={styles.group}>
                <button
                  type="button"
                  aria-expanded={showsFinished}
                  className={styles.toggle}
                  onClick={() => setShowsFinished(!showsFinished)}
                >
                  <ChevronRight size={14} />
                  Finished <small>{finished.length}</small>
                </button>
                {showsFinished && (
                  <ul aria-label="Finished tasks" className={styles.settled}>
                    {finished.map(job => (
                      <SettledTask key={job.id} job={job} now={now} />
                    ))}
                  </ul>
                )}
              </div>
            )}
            {elsewhere.length > 0 && (
              <section aria-label="Tasks in other chats" className={styles.group}>
                <Title title="Other chats" count={elsewhere.length} />
                <div className={styles.settled}>
                  {elsewhere.map(job => (
                    <TaskElsewhere key={job.id} job={job} />
                  ))}
                </div>
              </section>
            )}
          </>
        )}
      </div>
    </SidePanel>
  )
}

/**
 * The comparison matters: with a bare `count &&`, React would draw the number 0.
 */
const Title = ({ title, count }: { title: string; count: number }) => (
  <h3 className={styles.title}>
    {title} {count > 0 && <small>{count}</small>}
  </h3>
)

/**
 * A job of another chat is one button that opens that chat; it can't be cancelled or unfolded from
 * here.
 */
const TaskElsewhere = ({ job }: { job: VynAiJob }) => {
  const { openChat } = useConversation()
  // Undefined when the chat is not among the loaded ones; the row then reads, say, "Chat 12". An
  // ended job has its outcome added, as in "Chat 12 · Failed", while an active one is told by its
  // dot.
  const chat = useConversationState(({ chats }) => chats.find(({ id }) => id === job.chat_id)?.title)
  const isActive = isActiveVynAiJob(job)
  return (
    <button type="button" className={styles.elsewhere} onClick={() => void openChat(job.chat_id)}>
      {isActive ? <ActivityDot status={job.status} /> : <SettledIcon status={job.status} />}
      <strong>{job.title}</strong>
      <small>{`${chat ?? `Chat ${job.chat_id}`}${isActive ? '' : ` · ${settledLabel(job.status)}`}`}</small>
    </button>
  )
}
