import { expect, it } from 'vitest'
import { normalizeVynAiSettings } from './settings.ts'

const preferences = { standing_prompt: '', persona: 'general', show_token_usage: true, read_aloud_mode: 'summary' }

it.each<[unknown, object]>([
  [null, {}],
  [{ preferences: { read_aloud_mode: 'FULL', persona: '' }, personas: {} }, {}],
  [{ preferences: { show_token_usage: false } }, { preferences: { ...preferences, show_token_usage: false } }],
  [
    { personas: [{ slug: 'sales' }, { slug: 'x'.repeat(41) }], skills: [{ slug: 'a' }] },
    { personas: [{ slug: 'sales', name: 'sales', blurb: '' }] },
  ],
  [{ chat_permissions: { default_permission_mode: 'auto', permission_modes: [{ value: 'all' }] } }, {}],
  [
    { chat_permissions: { default_permission_mode: 'auto', permission_modes: [{ value: 'auto', available: 'yes' }] } },
    {
      chat_permissions: {
        default_permission_mode: 'auto',
        permission_modes: [{ value: 'auto', label: 'auto', description: '', available: false }],
      },
    },
  ],
  [
    {
      read_aloud_modes: [
        { value: 'full', label: ' Whole ' },
        { value: 'x', label: 'X' },
      ],
    },
    {
      read_aloud_modes: [{ value: 'full', label: 'Whole' }],
    },
  ],
])('reads the settings %j', (sent, read) => {
  expect(normalizeVynAiSettings(sent)).toStrictEqual({ preferences, personas: [], skills: [], ...read })
})
