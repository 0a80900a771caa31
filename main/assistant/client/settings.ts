/*
 * Reads and saves the assistant preferences through the transport, and passes each answer through
 * a shared normalizer before the caller sees it.
 */
import { randomUUID } from 'node:crypto'
import {
  normalizeSavedVynAiPreferences,
  normalizeVynAiSettings,
  type VynAiPreferences,
  type VynAiSettings,
  type VynAiSettingsInput,
} from '../../../shared/assistant/index.ts'
import { compact } from '../../../shared/checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import type { AssistantTransport } from './transport.ts'

export const settingsMethods = (transport: AssistantTransport) => ({
  async settings(session: DesktopSession): Promise<VynAiSettings> {
    return normalizeVynAiSettings(await transport.request(session, 'GET', '/preferences'))
  },

  /** What isn't named stays as it was saved. */
  async saveSettings(
    session: DesktopSession,
    { standing_prompt, persona, show_token_usage, read_aloud_mode }: VynAiSettingsInput,
    key: string = randomUUID(),
  ): Promise<{ preferences?: Partial<VynAiPreferences> }> {
    // The four fields are picked by name, so anything else on the input object stays here. A
    // caller that wants to repeat a save must pass the same key, as the default is new for each
    // call.
    const body = compact({ standing_prompt, persona, show_token_usage, read_aloud_mode })
    return normalizeSavedVynAiPreferences(await transport.request(session, 'PUT', '/preferences', { body, key }))
  },
})
