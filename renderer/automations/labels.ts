// How the service's records read on the page of automations.

import type {
  VynAiAutomationCondition,
  VynAiAutomationExecution,
  VynAiCustomization,
} from '../../shared/assistant/index.ts'
import { dateAndTimeLabel, type Tone } from '../kit/index.ts'

export const conditionOperators: Readonly<Record<VynAiAutomationCondition['operator'], string>> = {
  eq: 'Equals',
  ne: 'Does not equal',
  gt: 'Greater than',
  gte: 'At least',
  lt: 'Less than',
  lte: 'At most',
  in: 'Is one of',
  exists: 'Exists',
}

/**
 * Holds only the states that stand out. The type promises a tone for any string, but a lookup can
 * still miss, which is why entryTone needs its fallback to neutral.
 */
const tones: Readonly<Record<string, Tone>> = {
  awaiting_approval: 'warning',
  approved: 'warning',
  deployed: 'success',
  verification_failed: 'danger',
  failed: 'danger',
}
/** In the list, where only what needs somebody and what runs stands out. */
export const entryTone = (state: VynAiCustomization['state']): Tone => tones[state] ?? 'neutral'
/**
 * Differs from the list in one state: "rolled_back" is violet here and neutral there.
 */
export const customizationTone = (state: VynAiCustomization['state']): Tone =>
  state === 'rolled_back' ? 'violet' : entryTone(state)
/**
 * An uncertain outcome is coloured like a failure, not like a run still in progress.
 */
export const executionTone = (state: VynAiAutomationExecution['state']): Tone =>
  state === 'succeeded' ? 'success' : state === 'failed' || state === 'uncertain' ? 'danger' : 'neutral'

/** "at_most_once" as "At Most Once" */
export const sentence = (code: string): string =>
  code.replace(/[._]/g, ' ').replace(/(?<![A-Za-z0-9])[a-z]/g, letter => letter.toUpperCase())

export const customizationDateLabel = (time: string | null): string => dateAndTimeLabel(time, 'Not recorded')

/**
 * Strings keep their quotes, so the text "5" can be told from the number 5. JSON.stringify gives
 * undefined for undefined, which becomes "Not set", while null reads "null".
 */
export const conditionValue = (value: unknown): string => {
  try {
    return JSON.stringify(value) ?? 'Not set'
  } catch {
    // JSON.stringify throws on cyclic structures and on bigint values; one such value must not
    // break the whole tab.
    return 'Unavailable'
  }
}

/**
 * The index is the action's place in the preview's own list. Each kind other than "literal" reads
 * as the customer's number.
 */
export const recipientLabel = ({ preview }: VynAiCustomization, index: number): string => {
  const recipient = preview?.actions[index]?.recipient
  if (!recipient) return 'Not available'
  return recipient.kind === 'literal' ? recipient.value : 'Invoice customer mobile number'
}

/**
 * Takes the furthest stage reached: a run that has started but not ended shows its start, and one
 * still waiting its creation.
 */
export const executionTime = ({
  completed_at,
  uncertain_at,
  started_at,
  created_at,
}: VynAiAutomationExecution): string => customizationDateLabel(completed_at ?? uncertain_at ?? started_at ?? created_at)

/**
 * A checksum of 64 characters shrinks to 21. Below 20 characters the two ends overlap and repeat
 * some of them.
 */
export const shortChecksum = (checksum: string): string => `${checksum.slice(0, 12)}…${checksum.slice(-8)}`
