// Why a turn gave no ordinary reply: it failed, it waits to start, or it was interrupted. Codes that this version
// doesn't know fall back to a general one, so that the service may learn new ones first.

import { beginning, dateTimeMs, z } from '../checks.ts'
import {
  accept,
  acceptEach,
  count,
  type Described,
  later,
  optional,
  record,
  withoutHiddenCharacters,
} from './fields.ts'

/**
 * 'unspecified' is also what `failure` falls back to for a code that isn't listed.
 */
export const VYN_AI_FAILURE_CODES = [
  'correction_gate',
  'payment_gate',
  'gate_refused',
  'verification_pending',
  'tool_error',
  'linked_documents',
  'permission_denied',
  'approval_required',
  'loop_detected',
  'discovery_exhausted',
  'records_unavailable',
  'tool_timeout',
  'outcome_unknown',
  'allowance_exhausted',
  'provider_error',
  'turn_budget',
  'no_answer',
  'model_reported_blocker',
  'internal_error',
  'unspecified',
] as const

export const VYN_AI_FAILURE_CATEGORIES = [
  'safety_gate',
  'site_error',
  'permission',
  'approval',
  'budget',
  'system',
] as const

/**
 * 'error' stands in for unknown kinds. Only 'approval' and 'permission' carry details of their
 * own.
 */
export const VYN_AI_NEXT_ACTION_KINDS = ['approval', 'question', 'permission', 'error'] as const

/** The turn waits and starts later by itself. */
export const VYN_AI_ADMISSION_DEFERRAL_CODES = [
  'previous_reply_settling',
  'allowance_reserved_by_others',
  'tenant_busy',
  'claim_error',
  'db_contention',
  'same_turn_dispatched',
  'previous_reply_settled_forced',
] as const

/** The turn will not run. */
export const VYN_AI_ADMISSION_TERMINAL_CODES = [
  'allowance_exhausted_daily',
  'allowance_below_minimum',
  'allowance_exhausted_window',
  'access_revoked',
  'identity_missing',
  'chat_unavailable',
  'not_started_timeout',
  'cancelled_request',
] as const

/**
 * `admission` looks codes up here. Unless the service says otherwise, a known code is terminal
 * only if it comes from the second list.
 */
export const VYN_AI_ADMISSION_CODES = [...VYN_AI_ADMISSION_DEFERRAL_CODES, ...VYN_AI_ADMISSION_TERMINAL_CODES] as const

export const VYN_AI_RECOVERY_CODES = [
  'interrupted',
  'publication_failed',
  'recovery_blocked',
  'route_unavailable',
  'worker_exception',
  'no_answer',
  'stalled',
  'access_revoked',
  'chat_unavailable',
  'stopped',
  'missing_terminal_message',
] as const

/** Cleaned, then cut to its limit. */
const notice = (maximum: number) =>
  z
    .string()
    .overwrite(value => beginning(withoutHiddenCharacters(value).trim(), maximum))
    .min(1)

/**
 * Null is a value of its own here, and differs from a date that is missing or can't be read.
 */
const noticeDate = later(() =>
  notice(80)
    .refine(value => !Number.isNaN(dateTimeMs(value)))
    .nullable(),
)

/**
 * Without a doctype or name the document is refused. A bad `docstatus`, such as the string '1',
 * costs only itself.
 */
const involvedDocument = later(() =>
  record({
    doctype: notice(140),
    name: notice(140),
    docstatus: optional(z.literal([0, 1, 2])),
  }),
)

const approver = later(() => notice(120))

/**
 * Each name is checked by itself and the first ten good ones are kept: 'Ann', ' ', 7, 'Bo' gives
 * Ann and Bo. What is no list gives an empty one.
 */
const approval = later(() =>
  record({
    iteration_id: optional(notice(120)),
    approvers: z
      .array(z.unknown())
      .catch([])
      .transform(names => acceptEach(names, name => accept(approver(), name)).slice(0, 10)),
  }),
)

/**
 * The text is required: without it the action fails, and `failure` puts null in its place. Details
 * are kept only for their own kind. An approval always has a list of approvers, perhaps empty, but
 * an action of kind 'permission' may lack its `permission`, since one blank field in it drops the
 * whole.
 */
const nextAction = later(() =>
  z
    .object({
      kind: z.enum(VYN_AI_NEXT_ACTION_KINDS).catch('error'),
      text: notice(300),
      approval: approval().catch({ approvers: [] }),
      permission: optional(z.object({ doctype: notice(140), perm: notice(40), user: notice(320) })),
    })
    .transform(({ kind, text, approval, permission }) => ({
      kind,
      text,
      ...(kind === 'approval' && { approval }),
      ...(kind === 'permission' && permission && { permission }),
    })),
)

/**
 * Nearly everything has a fallback, so that a partly unknown failure is still shown. Only the last
 * check refuses an object: with neither a step nor a reason left after cleaning, there is nothing
 * to tell. Documents are cut to five before they are checked, the reverse of approvers, so bad
 * ones use up places.
 */
const failure = later(() =>
  record({
    schema_version: z.literal(1).catch(1),
    code: z.enum(VYN_AI_FAILURE_CODES).catch('unspecified'),
    category: z.enum(VYN_AI_FAILURE_CATEGORIES).catch('system'),
    step_label: notice(120).catch(''),
    public_reason: notice(300).catch(''),
    /** What the workspace itself said. */
    native_message: optional(notice(160)),
    documents: z
      .array(z.unknown())
      .catch([])
      .transform(documents => acceptEach(documents.slice(0, 5), document => accept(involvedDocument(), document))),
    confirmed_state: notice(200).catch(''),
    next_action: nextAction().nullable().catch(null),
    attempt: count.catch(1),
  }).refine(({ step_label, public_reason }) => step_label !== '' || public_reason !== ''),
)

/**
 * `some` and not `includes`, whose parameter would accept only the listed codes and not just any
 * string.
 */
const isTerminal = (code: string) => VYN_AI_ADMISSION_TERMINAL_CODES.some(terminal => terminal === code)

/**
 * An unknown code stays null until the second step, because by then 'chat_unavailable' alone
 * couldn't tell it from a known one. It is terminal whatever was sent. For a known code the sent
 * flag wins over the list: 'tenant_busy' with true is terminal, without a flag it isn't.
 */
const admission = later(() =>
  z
    .object({
      code: z.string().transform(code => VYN_AI_ADMISSION_CODES.find(known => known === code) ?? null),
      category: notice(48).catch('unspecified'),
      terminal: optional(z.boolean()),
      retry_at: optional(noticeDate()),
    })
    .transform(({ code, category, terminal, retry_at }) => ({
      code: code ?? ('chat_unavailable' as const),
      category,
      terminal: code === null || (terminal ?? isTerminal(code)),
      ...(retry_at !== undefined && { retry_at }),
    })),
)

/**
 * The fallback covers only the inner list: an unknown string is read as 'interrupted', but a
 * missing code or a number refuses the notice. With the fallback outside, `{}` would pass for an
 * interruption.
 */
const recovery = later(() =>
  record({
    code: z.string().pipe(z.enum(VYN_AI_RECOVERY_CODES).catch('interrupted')),
    detail: optional(notice(300)),
    occurred_at: noticeDate().catch(null),
  }),
)

export type VynAiNextAction = Described<typeof nextAction>
export type VynAiMessageFailure = Described<typeof failure>
export type VynAiAdmissionNotice = Described<typeof admission>
export type VynAiRecoveryNotice = Described<typeof recovery>

/**
 * Like the two below, answers null for what can't be read instead of throwing, so a caller can
 * simply leave the notice out.
 */
export const normalizeVynAiMessageFailure = (value: unknown): VynAiMessageFailure | null => accept(failure(), value)
export const normalizeVynAiAdmissionNotice = (value: unknown): VynAiAdmissionNotice | null => accept(admission(), value)
export const normalizeVynAiRecoveryNotice = (value: unknown): VynAiRecoveryNotice | null => accept(recovery(), value)
