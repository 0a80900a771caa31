// What the service pushes when an automation that the assistant proposed, or one of its runs, has changed. Whoever
// shows it reads the full record again.

import { compact, positiveId, z } from '../checks.ts'
import { accept, type Described, date, later, uuid } from './fields.ts'

/**
 * The state of a pushed event and the state of a full customization record are both checked
 * against this one list, so a state added or removed here changes what both accept. A state that
 * is missing here makes the reader return null for the whole value.
 */
export const customizationStates = [
  'requested',
  'inspecting',
  'planning',
  'drafting',
  'validating',
  'testing',
  'awaiting_approval',
  'approved',
  'deploying',
  'deployed',
  'verification_failed',
  'rolled_back',
  'failed',
] as const

/**
 * Shared in the same way by the run events below and by the execution records.
 */
export const automationRunStates = ['queued', 'running', 'succeeded', 'failed', 'uncertain'] as const

// An event's type and its state need not agree.
const customization = later(() =>
  z
    .object({
      schema_version: z.literal(1),
      type: z.enum([
        'customization.awaiting_approval',
        'customization.approved',
        'customization.rejected',
        'customization.deployed',
        'customization.rolled_back',
        'customization.verification_failed',
        'customization.security_failed',
      ]),
      user_id: positiveId,
      customization_id: uuid,
      task_id: positiveId.nullable(),
      execution_id: uuid.nullable(),
      state: z.enum(customizationStates),
      occurred_at: date,
      revision_id: uuid.optional(),
      approval_request_id: uuid.optional(),
      deployment_id: uuid.optional(),
      automation_id: uuid.optional(),
      automatic_rollback: z.boolean().optional(),
    })
    .transform(event => compact({ kind: 'customization' as const, ...event })),
)

/**
 * Unlike a customization event, this one has no optional members: a run event without execution_id
 * is refused.
 */
const automation = later(() =>
  z
    .object({
      schema_version: z.literal(1),
      type: z.enum([
        'automation.queued',
        'automation.running',
        'automation.succeeded',
        'automation.failed',
        'automation.uncertain',
      ]),
      user_id: positiveId,
      automation_id: uuid,
      execution_id: uuid,
      state: z.enum(automationRunStates),
      occurred_at: date,
    })
    .transform(event => ({ kind: 'automation' as const, ...event })),
)

/**
 * The two type lists have no value in common, so an event can match at most one side. The kind is
 * set after the check, which lets readers tell the two apart without looking at type.
 */
const controlPlaneEvent = later(() => z.union([customization(), automation()]))

export type VynAiControlPlaneEvent = Described<typeof controlPlaneEvent>

/**
 * Null stands for an event that fits neither shape. Members that the schemas don't name are
 * dropped and do not cause a refusal.
 */
export const normalizeVynAiControlPlaneRealtimeEvent = (value: unknown): VynAiControlPlaneEvent | null =>
  accept(controlPlaneEvent(), value)
