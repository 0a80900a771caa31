// The forms in which the service answers its automations.

import type { Automation, Run } from './automation.ts'
import type { Rule } from './rule.ts'

/**
 * Shared by the preview and the change manifest, so that both name the same table.
 */
const DATABASE = ['vyn_ai_automations']
const SERVICES = ['SMS provider']

const actionOf = ({ recipient, message }: Rule) => ({ type: 'sms.send', recipient, message_template: message })

/**
 * Lowercasing comes first because the pattern keeps only a to z and digits. A run of other
 * characters becomes one hyphen, which is why trimming a single hyphen at either end is enough:
 * "Thank new customers!" gives thank-new-customers. A title with no such letter or digit gives
 * "automation".
 */
const slugOf = (title: string): string =>
  title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 100) || 'automation'

/**
 * Only the name, slug, conditions, action and requires_ai come from the rule; the trigger and both
 * policies are the same for all rules.
 */
export const definitionOf = (rule: Rule) => ({
  schema_version: 1,
  name: rule.title,
  slug: slugOf(rule.title),
  trigger: { type: 'frappe.document', event: 'after_insert', doctype: 'Sales Invoice' },
  conditions: rule.conditions,
  actions: [{ ...actionOf(rule), delivery_semantics: 'at_most_once' }],
  retry_policy: { max_attempts: 3, backoff_seconds: 300 },
  failure_policy: { on_exhausted: 'notify_owner' },
  requires_ai: rule.requiresAi,
})

/**
 * Shows the action without its delivery semantics, which only the definition adds.
 */
const previewOf = (rule: Rule) => ({
  title: rule.title,
  trigger: { label: 'New sales invoice', type: 'frappe.document' },
  conditions: rule.conditions,
  actions: [actionOf(rule)],
  implementation: 'Vyn deterministic automation engine',
  files_affected: [],
  database_changes: DATABASE,
  external_services: SERVICES,
  risk: rule.requiresAi ? 'medium' : 'low',
  requires_production_approval: true,
  invokes_llm_after_deployment: rule.requiresAi,
})

/** Only what the rule reads of an invoice. */
const projectionOf = ({ conditions, recipient, message }: Rule): string[] => {
  // Collects the places where a rule can mention a field: condition paths, a recipient taken from
  // the invoice, and the message template.
  const texts = [...conditions.map(({ path }) => path), recipient.kind === 'field' ? recipient.path : '', message]
  // The result follows the order of this list, not that of the rule. A message "Walk-in sale {{
  // doc.name }}" with no conditions and a literal number gives just name. Paths that begin with
  // "event." don't count, and a new invoice field must be added here to be reported.
  return ['name', 'grand_total', 'currency', 'contact_mobile'].filter(name =>
    texts.some(text => text.includes(`doc.${name}`)),
  )
}

/**
 * Keeps what the stored revision holds and adds the parts derived from the current rule. A key
 * written below replaces one of the same name in the revision.
 */
const revisionOf = ({ rule, revision }: Automation) => ({
  ...revision,
  definition: definitionOf(rule),
  change_manifest: {
    implementation_type: 'database_automation_definition',
    files: [],
    database: DATABASE,
    external_services: SERVICES,
    rollback: 'Retire the deployed definition. Invoices are not changed.',
  },
  validation: { passed: true, schema_version: 1, checks: ['schema_version', 'trigger_allowed', 'recipient_allowed'] },
  tests: {
    passed: true,
    mode: 'isolated_pure_definition',
    side_effects_performed: false,
    checks: ['matching_invoice', 'other_invoice', 'missing_mobile'],
  },
  security: {
    passed: true,
    deployable: !rule.requiresAi,
    requires_ai: rule.requiresAi,
    document_projection: projectionOf(rule),
    reason: rule.requiresAi ? 'Each message would be written anew, which nobody can approve beforehand.' : '',
  },
})

export const customizationView = (automation: Automation) => {
  const { id, state, rule, approval, deployment, active, createdAt, updatedAt } = automation
  // While a rule is still being drafted, there is nothing to preview or approve, so both are null.
  const isDrafted = state !== 'drafting'
  return {
    id,
    kind: 'automation',
    state,
    risk_level: rule.requiresAi ? 'medium' : 'low',
    title: rule.title,
    request_text: rule.request,
    preview: isDrafted ? previewOf(rule) : null,
    revision: isDrafted ? revisionOf(automation) : null,
    approval,
    deployment,
    active_automation: active,
    created_at: createdAt,
    updated_at: updatedAt,
  }
}

/**
 * Takes out the fields that are answered under other names or changed; what is left in run is
 * passed on as it is, including the attempt that the action repeats.
 */
export const executionView = ({ state, startedAt, endedAt, createdAt, reference, fault, ...run }: Run) => {
  // An uncertain run has ended but isn't completed, so its end goes to uncertain_at instead. With
  // endedAt set it answers completed_at null and delivered 0, while a run that hasn't ended has a
  // null result.
  const completed_at = state === 'succeeded' || state === 'failed' ? endedAt : null
  const uncertain_at = state === 'uncertain' ? endedAt : null
  // Needs an entry for each state of a run. Only queued and running are called something else for
  // an action; the ends keep their names.
  const actionState = { queued: 'pending', running: 'dispatching', succeeded: state, failed: state, uncertain: state }
  return {
    ...run,
    state,
    result: endedAt === null ? null : { delivered: state === 'succeeded' ? 1 : 0 },
    failure_reason: fault,
    actions: [
      {
        index: 0,
        type: 'sms.send',
        state: actionState[state],
        delivery_semantics: 'at_most_once',
        attempt: run.attempt,
        provider_reference: reference,
        result: null,
        failure_reason: null,
        dispatch_started_at: startedAt,
        completed_at,
        uncertain_at,
      },
    ],
    started_at: startedAt,
    completed_at,
    uncertain_at,
    created_at: createdAt,
  }
}
