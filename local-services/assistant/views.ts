// The forms in which the service answers what it keeps.

import type { Attachment, Chat, Execution, Job, Message, Project, ProjectFile } from './records.ts'
import { isWorking } from './records.ts'

/** The newest steps are the ones that count. */
const SNAPSHOT_ENTRIES = 128

/**
 * Undefined until the execution is claimed, and JSON then leaves the field out. Of 130 steps, the
 * two oldest are dropped and `truncated` is true.
 */
export const snapshotView = ({ message, claimedAt, activities }: Execution) =>
  claimedAt === null
    ? undefined
    : {
        schema_version: 1,
        owner_message_id: message.id,
        claimed_at: claimedAt,
        entries: activities.slice(-SNAPSHOT_ENTRIES),
        truncated: activities.length > SNAPSHOT_ENTRIES,
      }

/**
 * Turns the states of an unfinished execution into what the client sees. A state that isn't
 * listed, such as "completed" or "cancelled", passes through `statusOf` under its own name.
 */
const STATUS: Record<string, string> = {
  queued: 'queued',
  retry_scheduled: 'queued_delayed',
  claimed: 'working',
  running: 'working',
  streaming: 'working',
  cancel_requested: 'cancelling',
}
export const statusOf = ({ execution }: Chat): string =>
  execution === null ? 'active' : (STATUS[execution.state] ?? execution.state)

/**
 * Shared by the chat view and the replay snapshot. The version is the number of events so far, so
 * it grows with every event added, and a chat without an execution gives null for the rest.
 */
export const executionView = (chat: Chat) => {
  const { execution } = chat
  return {
    event_version: chat.events.length,
    execution_id: execution?.id ?? null,
    execution_state: execution?.state ?? null,
    execution_queued_at: execution?.queuedAt ?? null,
    execution_started_at: execution?.startedAt ?? null,
    execution_first_output_at: execution?.firstOutputAt ?? null,
    execution_last_progress_at: execution?.lastProgressAt ?? null,
  }
}

/**
 * The prefix covers "queued" and "queued_delayed", so a scheduled retry counts as waiting.
 * Everything else that is still at work is "working", and a chat at rest gives null.
 */
const workState = (chat: Chat): string | null =>
  isWorking(chat) ? (statusOf(chat).startsWith('queued') ? 'queued' : 'working') : null

/**
 * The execution stays on the chat after it has ended. That is why the activity is shown only while
 * the chat is working, and the queue fields only while it waits, whereas the progress keeps its
 * last value.
 */
export const chatView = (chat: Chat) => {
  const { execution } = chat
  const queued = workState(chat) === 'queued'
  return {
    id: chat.id,
    title: chat.title,
    permission_mode: chat.mode,
    status: statusOf(chat),
    work_state: workState(chat),
    working: isWorking(chat),
    progress: execution?.progress ?? 0,
    created_at: chat.createdAt,
    last_activity_at: chat.lastActivityAt,
    project_id: chat.projectId,
    archived_at: chat.archivedAt,
    activity: isWorking(chat) ? (execution?.activity ?? null) : null,
    activity_snapshot: execution ? snapshotView(execution) : undefined,
    ...executionView(chat),
    queued_since: queued ? (execution?.queuedAt ?? null) : null,
    delayed: queued ? (execution?.delayed ?? null) : null,
    last_failure_reason: chat.lastFailure,
    stale: false,
  }
}

/** The state that a replay starts from when it can't give the events themselves. */
export const replaySnapshotView = (chat: Chat) => {
  const { businessId, userId } = chat.owner
  const { execution } = chat
  // The version is taken out because it is given under two names below; the remaining execution
  // fields are spread in at the end.
  const { event_version, ...work } = executionView(chat)
  // One chat id and one business id appear under several names. The elapsed time runs from the
  // claim to the present moment and never falls below zero, even if the claim time lies ahead of
  // the clock.
  return {
    schema_version: 1,
    tenant_id: businessId,
    business_id: businessId,
    user_id: userId,
    owner_user_id: userId,
    task_id: chat.id,
    chat_id: chat.id,
    conversation_id: chat.id,
    version: event_version,
    event_version,
    status: statusOf(chat),
    progress: execution?.progress ?? 0,
    owner_message_pending: isWorking(chat),
    working: isWorking(chat),
    work_state: workState(chat),
    cancelled_at: execution?.state === 'cancelled' ? execution.lastProgressAt : null,
    last_activity_at: chat.lastActivityAt,
    claimed_at: execution?.claimedAt ?? null,
    elapsed_seconds: execution?.claimedAt
      ? Math.max(0, Math.round((Date.now() - Date.parse(execution.claimedAt)) / 1000))
      : null,
    ...work,
  }
}

/**
 * The size is in bytes. The content itself isn't included, only the path under which it can be
 * fetched.
 */
export const attachmentView = ({ id, name, type, content, sha256 }: Attachment, apiPath: string) => ({
  id,
  name,
  mime_type: type,
  size: content.byteLength,
  sha256,
  download_url: `${apiPath}/vyn-ai/attachments/${id}/download`,
})

/**
 * The extras are spread last, so a key in them would replace a field of the same name above. A
 * question among them is what marks the message as waiting for the owner.
 */
export const messageView = (message: Message, apiPath: string) => ({
  id: message.id,
  role: message.role,
  body: message.body,
  requires_owner_action: message.extras.question !== undefined,
  created_at: message.at,
  superseded_at: message.supersededAt,
  attachments: message.attachments.map(one => attachmentView(one, apiPath)),
  references: message.references,
  ...message.extras,
})

export const jobView = (job: Job) => ({
  id: job.id,
  chat_id: job.chat.id,
  title: job.title,
  status: job.status,
  kind: job.kind,
  detail: job.detail,
  checks: job.checks,
  interval_seconds: job.intervalSeconds,
  last_checked_at: job.lastCheckedAt,
  next_check_at: job.nextCheckAt,
  expires_at: job.expiresAt,
  finished_at: job.finishedAt,
  result: job.result,
  created_at: job.createdAt,
  updated_at: job.updatedAt,
})

/**
 * Archived chats aren't counted, so the number can be lower than that of all chats belonging to
 * the project.
 */
export const projectView = (project: Project, chats: readonly Chat[]) => ({
  id: project.id,
  name: project.name,
  description: project.description,
  instructions: project.instructions,
  chat_count: chats.filter(chat => chat.projectId === project.id && chat.archivedAt === null).length,
  file_count: project.files.length,
  created_at: project.createdAt,
  updated_at: project.updatedAt,
})

/**
 * The id is that of the entry in the project, not of the attachment behind it, from which name,
 * size and type are taken.
 */
export const projectFileView = ({ id, attachment, at }: ProjectFile) => ({
  id,
  name: attachment.name,
  size: attachment.content.byteLength,
  mime_type: attachment.type,
  created_at: at,
})
