// For tests: an automation that the assistant proposes, and one of its runs.

import type { VynAiAutomationExecution, VynAiCustomization } from './customizations.ts'

export const scriptedId = (at: number) => `00000000-0000-4000-8000-${String(at).padStart(12, '0')}`
export const scriptedChecksum = 'a1'.repeat(32)

const conditions = [{ path: 'doc.grand_total', operator: 'gte' as const, value: 5000 }]
const action = {
  type: 'sms.send' as const,
  recipient: { kind: 'field' as const, path: 'doc.contact_mobile' as const },
  message_template: 'Invoice {{ doc.name }}',
}

export const scriptedCustomization = (more: Partial<VynAiCustomization> = {}): VynAiCustomization => ({
  id: scriptedId(1),
  kind: 'automation',
  state: 'awaiting_approval',
  risk_level: 'low',
  title: 'Text the customer',
  request_text: 'Text customers about large invoices.',
  preview: {
    title: 'Text the customer',
    trigger: { label: 'New sales invoice', type: 'frappe.document' },
    conditions,
    actions: [action],
    implementation: 'Vyn deterministic automation engine',
    files_affected: [],
    database_changes: ['vyn_ai_automations'],
    external_services: ['SMS provider'],
    risk: 'low',
    requires_production_approval: true,
    invokes_llm_after_deployment: false,
  },
  revision: {
    id: scriptedId(2),
    number: 1,
    checksum: scriptedChecksum,
    definition: {
      schema_version: 1,
      name: 'Text the customer',
      slug: 'text-the-customer',
      trigger: { type: 'frappe.document', event: 'after_insert', doctype: 'Sales Invoice' },
      conditions,
      actions: [{ ...action, delivery_semantics: 'at_most_once' }],
      retry_policy: { max_attempts: 3, backoff_seconds: 300 },
      failure_policy: { on_exhausted: 'notify_owner' },
      requires_ai: false,
    },
    change_manifest: {
      implementation_type: 'database_automation_definition',
      files: [],
      database: ['vyn_ai_automations'],
      external_services: ['SMS provider'],
      rollback: 'Retire the deployed definition.',
    },
    diff: null,
    validation: { passed: true, schema_version: 1, checks: ['schema_version'] },
    tests: {
      passed: true,
      mode: 'isolated_pure_definition',
      side_effects_performed: false,
      checks: ['matching_invoice'],
    },
    security: { passed: true, deployable: true, requires_ai: false, document_projection: ['name'], reason: '' },
  },
  approval: { id: scriptedId(3), status: 'pending', expires_at: '2099-01-01T00:00:00Z', decided_at: null },
  deployment: null,
  active_automation: null,
  created_at: '2026-03-02T08:00:00Z',
  updated_at: '2026-03-02T08:00:00Z',
  ...more,
})

export const scriptedExecution = (more: Partial<VynAiAutomationExecution> = {}): VynAiAutomationExecution => ({
  id: scriptedId(11),
  event_id: scriptedId(12),
  deployment_id: scriptedId(4),
  automation_version: 1,
  definition_checksum: scriptedChecksum,
  state: 'succeeded',
  attempt: 1,
  result: { delivered: 1 },
  failure_reason: null,
  actions: [
    {
      index: 0,
      type: 'sms.send',
      state: 'succeeded',
      delivery_semantics: 'at_most_once',
      attempt: 1,
      provider_reference: 'SM-1',
      result: null,
      failure_reason: null,
      dispatch_started_at: null,
      completed_at: '2026-03-02T08:00:01Z',
      uncertain_at: null,
    },
  ],
  started_at: '2026-03-02T08:00:00Z',
  completed_at: '2026-03-02T08:00:01Z',
  uncertain_at: null,
  created_at: '2026-03-02T08:00:00Z',
  ...more,
})
