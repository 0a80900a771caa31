import { expect, it, vi } from 'vitest'
import type { VynAiPermissionModeOption, VynAiSettings } from '../../../shared/assistant/index.ts'
import { openPage, settings } from '../engine/scripted-assistant.ts'
import { effectivePermissionMode, permissionModesOf } from './permission-modes.ts'
import { savePersona } from './save-persona.ts'

const mode = (value: VynAiPermissionModeOption['value'], available: boolean, more = {}) => ({
  value,
  label: value,
  description: '',
  available,
  ...more,
})
const offering = (...permission_modes: VynAiPermissionModeOption[]): VynAiSettings => ({
  ...settings,
  chat_permissions: { default_permission_mode: 'auto', permission_modes },
})

it.each([
  ['names none', settings, 'full-access', 'full-access'],
  ['refuses the chosen one', offering(mode('full-access', false), mode('auto', true)), 'full-access', 'auto'],
  ['refuses auto as well', offering(mode('full-access', false)), 'full-access', 'read-only'],
  ['refuses to read', offering(mode('read-only', false)), 'read-only', 'read-only'],
  ['offers the mode of developers', offering(mode('developer-mode', true)), 'developer-mode', 'developer-mode'],
  ['refuses the mode of developers', offering(mode('developer-mode', false)), 'developer-mode', 'read-only'],
] as const)('finds the permission mode when the service %s', (_, settings, permissionMode, effective) => {
  expect(effectivePermissionMode({ settings, permissionMode })).toBe(effective)
})

it('calls the modes as the service does', () => {
  const modes = permissionModesOf(offering(mode('auto', true, { label: 'Careful' }), mode('developer-mode', true)))
  expect(modes.map(({ label, available }) => [label, available])).toEqual([
    ['Full Access', false],
    ['Careful', true],
    ['Read Only', true],
    ['Developer Mode', true],
  ])
  expect(modes[1]?.description).toBe('Vyn chooses when to use your permitted business tools.')
})

it('saves a persona with the other preferences as they are now', async () => {
  const { conversation, assistant } = await openPage()
  const persona = () => conversation.get().settings?.preferences.persona
  const preferences = { ...settings.preferences, standing_prompt: 'Changed elsewhere', show_token_usage: false }
  const save = vi.fn<Parameters<typeof savePersona>[1]>(async () => ({}))
  assistant.instead.set('settings', [() => ({ ...settings, preferences })])
  const saving = savePersona(conversation, save, 'accountant')
  expect(persona()).toBe('accountant')
  await savePersona(conversation, save, 'adviser')
  await saving
  expect(save.mock.calls).toEqual([
    [{ standing_prompt: 'Changed elsewhere', persona: 'accountant', show_token_usage: false }],
  ])

  assistant.instead.set('settings', [() => new Error('')])
  await savePersona(conversation, save, 'adviser')
  expect([save.mock.calls.length, persona()]).toEqual([1, 'accountant'])
  expect(conversation.get()).toMatchObject({ savingPersona: false, error: 'The Vyn AI persona could not be saved.' })
})
