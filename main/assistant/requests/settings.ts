import {
  MAX_STANDING_PROMPT_LENGTH,
  READ_ALOUD_MODES,
  type VynAiSettingsInput,
} from '../../../shared/assistant/index.ts'
import { compact, fields } from '../../../shared/checks.ts'
import { noInput } from '../../core/index.ts'
import { fail } from './input.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const readSettings = (value: unknown): VynAiSettingsInput => {
  const { standing_prompt, persona, show_token_usage, read_aloud_mode } = fields(value)
  const prompt = typeof standing_prompt === 'string' ? standing_prompt : ''
  if (prompt.length > MAX_STANDING_PROMPT_LENGTH) return fail('Standing instructions may be at most 4,000 characters.')
  return compact({
    standing_prompt: prompt,
    persona: typeof persona === 'string' && /^[a-z0-9_]{1,40}$/.test(persona) ? persona : 'general',
    show_token_usage: show_token_usage === undefined ? undefined : show_token_usage !== false,
    read_aloud_mode:
      read_aloud_mode === undefined
        ? undefined
        : (READ_ALOUD_MODES.find(mode => mode === read_aloud_mode) ??
          fail('Choose how Vyn AI should read answers aloud.')),
  })
}

export const registerSettings = (services: AssistantRequestServices): void => {
  const { requests, vynAi } = services
  const calls = new AssistantCalls(services)
  requests.handle('vynAiSettings', noInput, () => calls.read(session => vynAi.settings(session)))
  requests.handle('vynAiSaveSettings', readSettings, settings =>
    calls.change((session, key) => vynAi.saveSettings(session, settings, key)),
  )
}
