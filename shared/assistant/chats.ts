import { compact, positiveId, z } from '../checks.ts'
import { activityLineText, activitySnapshot } from './activity.ts'
import {
  accept,
  count,
  type Described,
  dateIfSent,
  dateOrNull,
  later,
  optional,
  text,
  textOrNothing,
  trimmedText,
} from './fields.ts'
import { VYN_AI_PERMISSION_MODES } from './permission-modes.ts'

/** How far the current turn has come. Chats, transcripts and receipts carry these fields. */
export const executionMetadata = later(() => ({
  event_version: optional(count),
  execution_id: optional(textOrNothing(80).nullable()),
  execution_state: optional(textOrNothing(40).nullable()),
  execution_queued_at: dateIfSent,
  execution_started_at: dateIfSent,
  execution_first_output_at: dateIfSent,
  execution_last_progress_at: dateIfSent,
}))

/** Why a turn waits or has failed. */
export const turnContractMetadata = later(() => ({
  queued_since: dateIfSent,
  delayed: optional(z.object({ code: trimmedText(48), text: trimmedText(1_000) }).nullable()),
  last_failure_reason: optional(
    textOrNothing(1_000)
      .transform(reason => reason.trim() || null)
      .nullable(),
  ),
  stale: optional(z.boolean()),
}))

/** What the assistant is doing, in one line and step by step. */
export const activityLine = later(() => ({
  activity: activityLineText().nullish().catch(null),
  activity_snapshot: optional(activitySnapshot()),
}))

const workState = later(() =>
  z
    .string()
    .max(20)
    .trim()
    .toLowerCase()
    .pipe(z.enum(['queued', 'working'])),
)

const turn = later(() => ({
  ...activityLine(),
  ...executionMetadata(),
  ...turnContractMetadata(),
  work_state: optional(workState()),
}))

const named = later(() => ({
  id: positiveId,
  title: trimmedText(180).catch(''),
  permission_mode: optional(z.enum(VYN_AI_PERMISSION_MODES)),
  status: text(80).catch('unknown'),
  progress: count.transform(progress => Math.min(progress, 100)).catch(0),
}))

/** A turn that waits or runs says more of a chat than its own status, which outlives the turn. */
const settle = <C extends { id: number; title: string; status: string; work_state?: Described<typeof workState> }>({
  work_state,
  ...found
}: C) => compact({ ...found, title: found.title || `Chat ${found.id}`, status: work_state ?? found.status })

const chat = later(() =>
  z
    .object({
      ...named(),
      created_at: dateOrNull,
      last_activity_at: dateOrNull,
      /** Null for a chat outside all projects. */
      project_id: positiveId.nullable().catch(null),
      /** Null for a live chat. */
      archived_at: dateOrNull,
      ...turn(),
    })
    .transform(settle),
)

/** The chat as its transcript shows it. The service may say that a chat rests while its turn is still queued. */
const transcriptChat = later(() =>
  z
    .object({ ...named(), working: z.boolean().catch(false), ...turn(), last_activity_at: dateIfSent })
    .transform(found => {
      const working = found.working || found.work_state !== undefined || found.status.toLowerCase() === 'queued'
      return { ...settle(found), working }
    }),
)

export type VynAiChatSummary = Described<typeof chat>
export type VynAiTranscriptChat = Described<typeof transcriptChat>

export const normalizeChat = (value: unknown): VynAiChatSummary | null => accept(chat(), value)
export const normalizeTranscriptChat = (value: unknown): VynAiTranscriptChat | null => accept(transcriptChat(), value)

const working = new Set([
  'queued',
  'claimed',
  'starting',
  'working',
  'running',
  'streaming',
  'processing',
  'cancel_requested',
  'cancelling',
])

export const vynChatIsWorking = ({ execution_state, status }: VynAiChatSummary): boolean =>
  working.has((execution_state || status).trim().toLowerCase())
