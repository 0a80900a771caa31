import type { OrvantaBridge } from '../../../bridge/index.ts'
import type { VynAiPreferences } from '../../../shared/assistant/index.ts'
import { messageOf } from '../../kit/index.ts'
import type { Conversation } from '../engine/index.ts'

type Asked = Pick<Conversation, 'get' | 'change' | 'readSettings'>

/** How the assistant sounds from now on. It shows at once and is taken back when it can't be saved. */
export const savePersona = async (
  { get, change, readSettings }: Asked,
  saveSettings: OrvantaBridge['vynAi']['saveSettings'],
  persona: string,
): Promise<void> => {
  const previous = get().settings?.preferences.persona
  if (previous === undefined || previous === persona || get().savingPersona) return
  const take = (preferences: Partial<VynAiPreferences>) => {
    const { settings } = get()
    if (settings) change({ settings: { ...settings, preferences: { ...settings.preferences, ...preferences } } })
  }
  take({ persona })
  change({ savingPersona: true, error: '' })
  try {
    // They are saved together: what another computer has changed meanwhile must not be put back.
    const { standing_prompt, show_token_usage } = (await readSettings()).preferences
    const { preferences } = await saveSettings({ standing_prompt, persona, show_token_usage })
    take({ standing_prompt, show_token_usage, ...preferences, persona: preferences?.persona || persona })
  } catch (failure) {
    take({ persona: previous })
    change({ error: messageOf(failure, 'The Vyn AI persona could not be saved.') })
  }
  change({ savingPersona: false })
}
