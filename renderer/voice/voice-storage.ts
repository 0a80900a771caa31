import { fields, parseJson } from '../../shared/plain-checks.ts'
import { unit } from '../audio/index.ts'

/** Kept on this computer. */
export interface VoiceSettings {
  music: boolean
  /** Of all that is heard, from 0 to 1. */
  volume: number
  /** The voice that reads aloud; null for the default one. */
  voice: string | null
}

const KEY = 'orvanta:vyn-ai:voice-settings'
const DEFAULT_VOLUME = 0.9

const stored = (): unknown => {
  try {
    return parseJson(localStorage.getItem(KEY) ?? '')
  } catch {
    return null // The storage is out of reach: the defaults hold.
  }
}

export const readVoiceSettings = (): VoiceSettings => {
  const { music, volume, voice } = fields(stored())
  return {
    music: music === true,
    volume: typeof volume === 'number' && Number.isFinite(volume) ? unit(volume) : DEFAULT_VOLUME,
    voice: typeof voice === 'string' && voice !== '' ? voice : null,
  }
}

export const writeVoiceSettings = (settings: VoiceSettings): void => {
  try {
    localStorage.setItem(KEY, JSON.stringify(settings))
  } catch {
    // They hold for as long as the page is there.
  }
}
