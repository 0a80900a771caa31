// Automations that the assistant proposes for a workspace: what the user reviews, decides on and sees run. Of a rule
// that this application can't show exactly, nothing is shown.

import { isUuid, z } from '../checks.ts'
import { automationRunStates, customizationStates } from './control-plane-events.ts'
import { accept, type Described, date, later, text, textOrNothing, uuid } from './fields.ts'

/**
 * Small letters only, so a checksum in capitals is refused and not converted. There is no global
 * flag, so test() keeps no position between calls and the pattern can be shared.
 */
const CHECKSUM = /^[0-9a-f]{64}$/
const checksum = z.string().regex(CHECKSUM)
/**
 * Null is accepted, but the member itself must be present.
 */
const dateOrNothing = date.nullable()
/**
 * The first number limits the entries, the second the length of each one.
 */
const listOf = (items: number, length = 500) => z.array(text(length)).max(items)
const version = z.int().min(1)
const risk = z.enum(['low', 'medium'])

/**
 * Counts nested objects and arrays, with the outermost as the first.
 */
const MAX_JSON_DEPTH = 6
/**
 * Holds for each object or array by itself, not for the whole value.
 */
const MAX_JSON_MEMBERS = 100
/**
 * Measured on the JSON text in string units, not in bytes.
 */
const MAX_RESULT_LENGTH = 32_768

/** Small enough to be shown, and nothing but JSON. */
const isBoundedJson = (value: unknown, depth = 0): boolean => {
  // Plain values are decided before the depth is looked at, so a number may sit inside the sixth
  // array, while a seventh array is refused at depth 6. The depth limit also ends the recursion
  // for a value that contains itself. Undefined falls through to the typeof check and is refused,
  // as are NaN and Infinity.
  if (value === null || typeof value === 'boolean') return true
  if (typeof value === 'string') return value.length <= 4_000
  if (typeof value === 'number') return Number.isFinite(value)
  if (typeof value !== 'object' || depth >= MAX_JSON_DEPTH) return false
  // For an array the keys are its positions, which is why the rules for key names are skipped
  // there.
  const members = Object.entries(value)
  return (
    members.length <= MAX_JSON_MEMBERS &&
    members.every(
      ([key, member]) =>
        (Array.isArray(value) || (key !== '' && key.length <= 120)) && isBoundedJson(member, depth + 1),
    )
  )
}

/**
 * Keys are put in small letters before they are looked up, so an entry with a capital would match
 * nothing. Only the whole name counts: phone is refused, phones is not.
 */
const PRIVATE_KEYS = [
  'request_payload',
  'recipient',
  'phone',
  'phone_number',
  'rendered_message',
  'message_body',
  'authorization',
  'credential',
  'secret',
  'access_token',
  'refresh_token',
]

/**
 * Looks at names, not values, so a private key refuses the result even when it holds null. It has
 * no depth limit of its own: the result schema must call isBoundedJson first, and && keeps this
 * from running on anything deeper.
 */
const namesPrivate = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  Object.entries(value).some(([key, member]) => PRIVATE_KEYS.includes(key.toLowerCase()) || namesPrivate(member))

/** What a run tells of itself. Whom it wrote to, and what, must not reach the screens. */
const result = z
  .record(z.string(), z.unknown())
  .refine(value => isBoundedJson(value) && !namesPrivate(value) && JSON.stringify(value).length <= MAX_RESULT_LENGTH)
  .nullable()

/**
 * The path names one field, without further dots: a letter and up to 63 more characters after doc.
 * or event. A null value is fine, but a missing one is undefined, which isBoundedJson refuses.
 */
const condition = later(() =>
  z.object({
    path: z.string().regex(/^(doc|event)\.[A-Za-z][A-Za-z0-9_]{0,63}$/),
    operator: z.enum(['eq', 'ne', 'gt', 'gte', 'lt', 'lte', 'in', 'exists']),
    value: z.unknown().refine(value => isBoundedJson(value)),
  }),
)

/**
 * A number needs a plus, a first digit other than 0 and 8 to 15 digits in all. The only field that
 * may supply one is contact_mobile, so a rule that takes it from elsewhere isn't shown.
 */
const recipient = later(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('literal'), value: z.string().regex(/^\+[1-9]\d{7,14}$/) }),
    z.object({ kind: z.literal('field'), path: z.literal('doc.contact_mobile') }),
  ]),
)

/**
 * Used by the preview as it is, while the definition extends it with delivery_semantics. It
 * therefore has to stay a plain object schema, since extend needs one.
 */
const action = later(() =>
  z.object({ type: z.literal('sms.send'), recipient: recipient(), message_template: text(1_000) }),
)

const atMostOnce = z.literal('at_most_once')

/**
 * The literals are conditions for showing anything: another implementation text, even in other
 * capitals, or a single affected file refuses the whole customization. Conditions may be empty,
 * which the schema accepts, but there must be an action.
 */
const preview = later(() =>
  z.object({
    title: text(190),
    trigger: z.object({ label: text(190), type: z.literal('frappe.document') }),
    conditions: z.array(condition()).max(20),
    actions: z.array(action()).min(1).max(10),
    implementation: z.literal('Vyn deterministic automation engine'),
    files_affected: z.array(z.string()).length(0),
    database_changes: listOf(20),
    external_services: listOf(20),
    risk,
    requires_production_approval: z.literal(true),
    invokes_llm_after_deployment: z.boolean(),
  }),
)

/** The exact rule that the service runs. */
const definition = later(() =>
  z.object({
    schema_version: z.literal(1),
    name: text(190),
    slug: z
      .string()
      .max(100)
      .regex(/^[a-z0-9-]+$/),
    trigger: z.object({
      type: z.literal('frappe.document'),
      event: z.literal('after_insert'),
      doctype: z.literal('Sales Invoice'),
    }),
    conditions: z.array(condition()).max(20),
    actions: z
      .array(action().extend({ delivery_semantics: atMostOnce }))
      .min(1)
      .max(10),
    retry_policy: z.object({
      max_attempts: z.int().min(1).max(10),
      backoff_seconds: z.int().min(1).max(86_400),
    }),
    failure_policy: z.object({ on_exhausted: z.enum(['notify_owner', 'pause_automation']) }),
    requires_ai: z.boolean(),
  }),
)

/**
 * Validation and tests must have passed, or the customization that holds this revision is refused.
 * The security part is different: passed and deployable may be false, so such a revision still
 * reaches the reader together with its reason.
 */
const revision = later(() =>
  z.object({
    id: uuid,
    number: version,
    /** What approvals and deployments are bound to. */
    checksum,
    definition: definition(),
    change_manifest: z.object({
      implementation_type: z.literal('database_automation_definition'),
      files: z.array(z.string()).length(0),
      database: z.array(z.literal('vyn_ai_automations')).max(20),
      external_services: listOf(20),
      rollback: text(4_000),
    }),
    diff: textOrNothing(100_000).nullable(),
    validation: z.object({ passed: z.literal(true), schema_version: z.literal(1), checks: listOf(100) }),
    tests: z.object({
      passed: z.literal(true),
      mode: z.literal('isolated_pure_definition'),
      side_effects_performed: z.literal(false),
      checks: listOf(100),
    }),
    security: z.object({
      passed: z.boolean(),
      deployable: z.boolean(),
      requires_ai: z.boolean(),
      /** What of an invoice the automation may read. */
      document_projection: z
        .array(z.enum(['name', 'invoice_number', 'grand_total', 'amount', 'currency', 'contact_mobile']))
        .max(6),
      reason: textOrNothing(4_000),
    }),
  }),
)

/**
 * Preview, revision, approval, deployment and active_automation may each be null but not left out.
 * Each is checked on its own and not against state, so a reader has to handle null beside any
 * state.
 */
const customization = later(() =>
  z.object({
    id: uuid,
    kind: z.literal('automation'),
    state: z.enum(customizationStates),
    risk_level: risk,
    title: text(190),
    request_text: textOrNothing(100_000),
    preview: preview().nullable(),
    revision: revision().nullable(),
    approval: z
      .object({
        id: uuid,
        status: z.enum(['pending', 'approved', 'rejected', 'expired', 'consumed']),
        expires_at: dateOrNothing,
        decided_at: dateOrNothing,
      })
      .nullable(),
    deployment: z
      .object({
        id: uuid,
        state: z.enum([
          'queued',
          'deploying',
          'deployed',
          'verified',
          'suspended',
          'reconciliation_required',
          'failed',
          'rolled_back',
        ]),
        deployed_at: dateOrNothing,
        rolled_back_at: dateOrNothing,
      })
      .nullable(),
    active_automation: z
      .object({
        id: uuid,
        deployment_id: uuid,
        status: z.enum(['draft', 'active', 'paused', 'retired']),
        version,
        definition_checksum: checksum,
      })
      .nullable(),
    created_at: dateOrNothing,
    updated_at: dateOrNothing,
  }),
)

/**
 * Starts at 0, unlike max_attempts in the retry policy, and ends at the same 10.
 */
const attempt = z.int().min(0).max(10)

/**
 * The version and checksum say which definition this run belongs to. An action's index goes from 0
 * to 9, which fits the ten actions that a definition may have. A private key in any one result,
 * the run's own or an action's, refuses the whole run.
 */
const execution = later(() =>
  z.object({
    id: uuid,
    event_id: uuid,
    deployment_id: uuid,
    automation_version: version,
    definition_checksum: checksum,
    state: z.enum(automationRunStates),
    attempt,
    result,
    failure_reason: text(4_000).nullable(),
    actions: z
      .array(
        z.object({
          index: z.int().min(0).max(9),
          type: z.literal('sms.send'),
          state: z.enum(['pending', 'dispatching', 'succeeded', 'failed', 'uncertain']),
          delivery_semantics: atMostOnce,
          attempt,
          provider_reference: text(190).nullable(),
          result,
          failure_reason: text(4_000).nullable(),
          dispatch_started_at: dateOrNothing,
          completed_at: dateOrNothing,
          uncertain_at: dateOrNothing,
        }),
      )
      .max(10),
    started_at: dateOrNothing,
    completed_at: dateOrNothing,
    uncertain_at: dateOrNothing,
    created_at: dateOrNothing,
  }),
)

export type VynAiCustomization = Described<typeof customization>
export type VynAiAutomationExecution = Described<typeof execution>
export type VynAiAutomationCondition = Described<typeof condition>

export const isVynAiCustomizationId = isUuid
/**
 * Uses the pattern of the schemas, so a checksum taken from an accepted record passes here
 * unchanged.
 */
export const isVynAiCustomizationChecksum = (value: unknown): value is string =>
  typeof value === 'string' && CHECKSUM.test(value)

/**
 * Gives the cleaned copy, with ids in small letters and unknown members removed, or null when any
 * part fails.
 */
export const normalizeVynAiCustomization = (value: unknown): VynAiCustomization | null => accept(customization(), value)
export const normalizeVynAiAutomationExecution = (value: unknown): VynAiAutomationExecution | null =>
  accept(execution(), value)

// One bad entry refuses its list: a decision must not be taken on half of what is there.
export const normalizeVynAiCustomizationList = (value: unknown, limit: number): VynAiCustomization[] | null =>
  accept(z.array(customization()).max(limit), value)
/**
 * Follows the same rule as the list above: a list longer than the limit is refused as well, not
 * cut short.
 */
export const normalizeVynAiExecutionList = (value: unknown, limit: number): VynAiAutomationExecution[] | null =>
  accept(z.array(execution()).max(limit), value)

/**
 * What the three decisions below have in common.
 */
interface CustomizationTarget {
  customizationId: string
  /** One for each decision, the same at each attempt. */
  idempotencyKey: string
}

/** Approves or rejects exactly this revision, or asks for a fresh approval of it. */
export interface VynAiRevisionDecision extends CustomizationTarget {
  revisionChecksum: string
  reason?: string
}

/**
 * Names the approval as well as the checksum, so the request says which consent it relies on and
 * for which content. The literal word is checked by the type checker alone; nothing here tests it
 * at run time.
 */
export interface VynAiDeployDecision extends CustomizationTarget {
  revisionChecksum: string
  approvalId: string
  confirmation: 'DEPLOY'
}

/**
 * Names the automation by deployment, version and checksum, the same three values that
 * active_automation carries.
 */
export interface VynAiRollbackDecision extends CustomizationTarget {
  confirmation: 'ROLLBACK'
  deploymentId: string
  automationVersion: number
  definitionChecksum: string
}
