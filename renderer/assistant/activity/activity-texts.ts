import type { VynAiObservedActivity } from '../../../shared/assistant/index.ts'
import { fillTurnText, TURN_TEXTS } from '../engine/index.ts'

const texts = TURN_TEXTS.activity

/** All that was done, in one line. `steps` are those of a turn that has told them in plain text only. */
export const activitySummary = (
  entries: readonly VynAiObservedActivity[],
  steps: readonly string[],
  live: boolean,
  failedTurn = true,
): string | undefined => {
  const [first, ...more] = entries.filter(({ status }) => status === 'failed')
  if (live || !first) return entries.at(-1)?.label ?? steps.at(-1)
  const [one, several] = failedTurn
    ? [texts.couldNotComplete, texts.stepsCouldNotComplete]
    : [texts.stepRecovered, texts.stepsRecovered]
  return fillTurnText(more.length === 0 ? one : several, { label: first.label, count: more.length + 1 })
}

export const entryStatus = ({ status }: Pick<VynAiObservedActivity, 'status'>, live: boolean): string =>
  ({
    completed: 'Completed',
    failed: 'Needs attention',
    waiting: 'Waiting',
    started: live ? 'In progress' : 'Started',
  })[status]
