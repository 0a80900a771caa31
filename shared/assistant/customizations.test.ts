/*
 * Takes the scripted customization and run, which are known to be good, changes one member at a
 * time and checks whether the normalizers still accept the record. The helper changed makes each
 * variant from a path such as preview.conditions.0.path, and the tables give the path, the
 * expected outcome and the new value. A row without a value removes the member, which is a
 * different case from setting it to null. Many rows stand in pairs just inside and just outside a
 * limit, so a changed limit in the schemas shows up here.
 */
import { expect, it } from 'vitest'
import {
  normalizeVynAiAutomationExecution,
  normalizeVynAiCustomization,
  normalizeVynAiCustomizationList,
} from './customizations.ts'
import { scriptedCustomization, scriptedExecution } from './scripted-automations.ts'

/** The record with the member at a path replaced, or removed when no value is given. */
const changed = (record: object, path: string, ...values: unknown[]): unknown => {
  // Works on a deep copy, so the record that was passed in stays as it was.
  const copy = structuredClone(record)
  const keys = path.split('.')
  // Splitting a string gives at least one part, so the empty fallback only satisfies the type
  // checker.
  const last = keys.pop() ?? ''
  // Array positions work as keys too: for preview.actions.0.recipient this walks to the first
  // action and leaves recipient as the last key. A null on the way would make the step after it
  // throw.
  const place = keys.reduce<Record<string, unknown>>(
    (inner, key) => inner[key] as Record<string, unknown>,
    copy as Record<string, unknown>,
  )
  // Counts the arguments instead of comparing with undefined, so that an explicit null is set and
  // only an omitted value deletes the member.
  if (values.length > 0) place[last] = values[0]
  else delete place[last]
  return copy
}

/**
 * Wraps the number 1 in that many arrays: nested(2) is [[1]].
 */
const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)])
/**
 * Comes from the definition, not the preview, so it already has the delivery_semantics that a
 * definition's actions need.
 */
const action = scriptedCustomization().revision?.definition.actions[0]
const literal = (value: string) => ({ kind: 'literal', value })

it('a customization passes whole, ids in lower case, without what nobody knows', () => {
  const customization = scriptedCustomization()
  // The capital letters must come back small and the member more must be gone, or the strict
  // comparison fails.
  const sent = { ...customization, id: customization.id.toUpperCase(), more: 1 }
  expect(normalizeVynAiCustomization(sent)).toStrictEqual(customization)
})

// The checksum row has the right length, 2 × 32 = 64, and fails on its capital A alone. Among the
// phone numbers, the last literal has 16 digits after the plus, one more than allowed. Six nested
// arrays pass and seven don't.
it.each<[path: string, passes: boolean, ...value: unknown[]]>([
  ['preview', true, null],
  ['preview', false],
  ['request_text', true, ''],
  ['request_text', false],
  ['updated_at', false],
  ['updated_at', false, 'soon'],
  ['preview.implementation', false, 'Vyn deterministic automation Engine'],
  ['preview.files_affected', false, ['a']],
  ['revision.checksum', false, 'A1'.repeat(32)],
  ['revision.definition.trigger.doctype', false, 'Purchase Invoice'],
  ['revision.definition.trigger.event', false, 'on_update'],
  ['revision.definition.actions', false, []],
  ['revision.definition.actions', true, Array(10).fill(action)],
  ['revision.definition.actions', false, Array(11).fill(action)],
  ['revision.definition.actions.0.delivery_semantics', false],
  ['revision.definition.retry_policy.backoff_seconds', true, 86_400],
  ['revision.definition.retry_policy.backoff_seconds', false, 86_401],
  ['revision.definition.retry_policy.max_attempts', false, 0],
  ['revision.change_manifest.database', true, []],
  ['revision.change_manifest.database', false, ['vyn_ai_automations', 'users']],
  ['revision.security.document_projection', false, ['name', 'customer']],
  ['preview.conditions.0.path', true, 'event.x'],
  ['preview.conditions.0.path', false, 'doc.'],
  ['preview.conditions.0.path', false, 'doc.1st'],
  ['preview.conditions.0.path', false, 'user.name'],
  ['preview.conditions.0.value', true, null],
  ['preview.conditions.0.value', false],
  ['preview.conditions.0.value', true, nested(6)],
  ['preview.conditions.0.value', false, nested(7)],
  ['preview.conditions.0.value', false, 'x'.repeat(4_001)],
  ['preview.actions.0.recipient', true, literal('+491234567890')],
  ['preview.actions.0.recipient', false, literal('491234567890')],
  ['preview.actions.0.recipient', false, literal('+091234567890')],
  ['preview.actions.0.recipient', false, literal('+4912345678901234')],
  ['preview.actions.0.recipient', false, { kind: 'field', path: 'doc.contact_email' }],
])('a customization with another %s passes: %j', (path, passes, ...value) => {
  expect(normalizeVynAiCustomization(changed(scriptedCustomization(), path, ...value)) !== null).toBe(passes)
})

// Nine texts of 4,000 characters are each short enough, but together they exceed the 32,768
// allowed for a result. Private keys are found at depth and in any case, while phones passes
// because only whole names count.
it.each<[path: string, passes: boolean, ...value: unknown[]]>([
  ['result', true, null],
  ['result', false],
  ['result', false, [1]],
  ['result', false, 'sent'],
  ['result', false, { sent: [{ to: { Phone_Number: '1' } }] }],
  ['result', true, { phones: 1 }],
  ['result', false, Object.fromEntries(Array.from({ length: 9 }, (_, at) => [at, 'x'.repeat(4_000)]))],
  ['actions.0.result', false, { SECRET: null }],
  ['actions.0.index', false, 10],
  ['actions', true, []],
  ['attempt', true, 0],
  ['attempt', false, 11],
  ['failure_reason', false, ''],
])('a run with another %s passes: %j', (path, passes, ...value) => {
  expect(normalizeVynAiAutomationExecution(changed(scriptedExecution(), path, ...value)) !== null).toBe(passes)
})

it('one bad customization, or one too many, refuses the list', () => {
  const list = [scriptedCustomization(), scriptedCustomization()]
  expect(normalizeVynAiCustomizationList(list, 2)).toHaveLength(2)
  expect(normalizeVynAiCustomizationList(list, 1)).toBeNull()
  // The limit of 50 leaves the empty record as the only reason for the refusal.
  expect(normalizeVynAiCustomizationList([...list, {}], 50)).toBeNull()
})
