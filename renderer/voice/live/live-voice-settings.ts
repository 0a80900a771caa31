/*
 * Reads, keeps and narrows the choices for live voice. What lies in storage is treated as unknown:
 * readLiveVoiceSettings checks it field by field, so one bad value costs only itself. A kept id
 * may still name something the service no longer offers, which availableLiveVoiceSettings settles
 * against a catalog without writing anything back.
 */
import { isLiveVoiceProfileId, type VynAiLiveVoiceCatalog } from '../../../shared/assistant/index.ts'
import type { LiveVoiceVisualMode } from '../../../shared/live-voice.ts'
import { fields, parseJson } from '../../../shared/plain-checks.ts'

/** Kept on this computer. */
export interface LiveVoiceSettings {
  visualMode: LiveVoiceVisualMode
  /** How the sound is drawn. */
  audioVisual: 'pulses' | 'spectrum'
  /** Null for the service's own choice. */
  voiceProfileId: string | null
  avatarProfileId: string | null
}

type Store = Pick<Storage, 'getItem' | 'setItem'>

const KEY = 'orvanta:vyn-ai:live-voice-settings'

export const defaultLiveVoiceSettings: LiveVoiceSettings = {
  visualMode: 'audio',
  audioVisual: 'pulses',
  voiceProfileId: null,
  avatarProfileId: null,
}

const stored = (store?: Store): unknown => {
  // Merely naming localStorage can throw where a browser denies it, so the lookup has to stand
  // inside the try.
  try {
    return parseJson((store ?? localStorage).getItem(KEY) ?? '')
  } catch {
    return null // The storage is out of reach: the defaults hold.
  }
}

export const readLiveVoiceSettings = (store?: Store): LiveVoiceSettings => {
  const { visualMode, audioVisual, voiceProfileId, avatarProfileId } = fields(stored(store))
  return {
    visualMode: visualMode === 'avatar' ? 'avatar' : 'audio',
    audioVisual: audioVisual === 'spectrum' ? 'spectrum' : 'pulses',
    voiceProfileId: isLiveVoiceProfileId(voiceProfileId) ? voiceProfileId : null,
    avatarProfileId: isLiveVoiceProfileId(avatarProfileId) ? avatarProfileId : null,
  }
}

export const writeLiveVoiceSettings = (settings: LiveVoiceSettings, store?: Store): void => {
  try {
    ;(store ?? localStorage).setItem(KEY, JSON.stringify(settings))
  } catch {
    // They hold for as long as the page is there.
  }
}

/** The settings as far as the service offers what they name. */
export const availableLiveVoiceSettings = (
  { voices, avatars, default_voice_profile_id, default_avatar_profile_id }: VynAiLiveVoiceCatalog,
  { visualMode, audioVisual, voiceProfileId, avatarProfileId }: LiveVoiceSettings,
): LiveVoiceSettings => {
  // Null matches no id, so a missing choice falls through to the default just as an unlisted one
  // does.
  const isListed = (list: readonly { id: string }[], chosen: string | null) => list.some(({ id }) => id === chosen)
  // The chosen avatar comes first, then the default, then the first in the list. Null comes out
  // only if there is none of them, and then the view below has to be audio.
  const avatar = isListed(avatars, avatarProfileId)
    ? avatarProfileId
    : (default_avatar_profile_id ?? avatars[0]?.id ?? null)
  return {
    visualMode: visualMode === 'avatar' && avatar !== null ? 'avatar' : 'audio',
    audioVisual,
    voiceProfileId: isListed(voices, voiceProfileId) ? voiceProfileId : default_voice_profile_id,
    avatarProfileId: avatar,
  }
}
