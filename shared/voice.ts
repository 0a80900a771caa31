// What the screens, the main process and the speech process say to each other about voice.

import { boundedPositiveInteger, isRecord } from './plain-checks.ts'

/** The longest text of one speech request. */
export const VOICE_SPEECH_MAX_CHARS = 1200
/** The most samples in one chunk from the microphone: a second at the highest rate that is accepted. */
export const VOICE_AUDIO_CHUNK_MAX_SAMPLES = 96_000
/** The most bytes of one stored note. */
export const VOICE_NOTE_MAX_BYTES = 25 * 1024 * 1024
export const VOICE_PEAK_BUCKETS = 40

/** Samples a second of live conversations and spoken reviews: 16-bit mono, two bytes each, the low one first. */
export const LIVE_VOICE_SAMPLE_RATE = 24_000
/** The most bytes in one piece of such audio, either way: four seconds. */
export const LIVE_VOICE_MAX_AUDIO_BYTES = 192_000

/** Whether the bytes are whole samples, and not too many for one piece. */
export const isLiveAudio = (pcm: Uint8Array): boolean =>
  pcm.length > 0 && pcm.length % 2 === 0 && pcm.length <= LIVE_VOICE_MAX_AUDIO_BYTES

/** Whether this names a listening session, an utterance or a voice. */
export const isVoiceIdentifier = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/.test(value)

/** Whether this is the id of a chat or message that the server has confirmed. */
export const isPositiveId = (value: unknown): value is number => boundedPositiveInteger(value) > 0

export const samplesDurationMs = (count: number, sampleRate: number): number =>
  sampleRate > 0 ? Math.round((count / sampleRate) * 1000) : 0

/** Heights of the drawing of a sound, from 0 to 1; the loudest part is 1. */
export const audioPeaks = (samples: Float32Array, buckets: number = VOICE_PEAK_BUCKETS): number[] => {
  const count = Math.min(buckets, samples.length)
  if (count === 0) return Array.from({ length: buckets }, () => 0)
  const heights = Array.from({ length: count }, (_, slice) => {
    const start = Math.floor((slice * samples.length) / count)
    const end = Math.max(start + 1, Math.floor(((slice + 1) * samples.length) / count))
    let sum = 0
    for (let at = start; at < end; at++) sum += (samples[at] ?? 0) ** 2
    return Math.sqrt(sum / (end - start))
  })
  const highest = Math.max(...heights)
  return Array.from({ length: buckets }, (_, at) => {
    const height = heights[Math.floor((at * count) / buckets)] ?? 0
    return Math.round((highest > 0 ? Math.min(1, height / highest) : 0) * 1000) / 1000
  })
}

export type VoiceModelPhase = 'missing' | 'downloading' | 'verifying' | 'extracting' | 'error' | 'ready'

/** A model as the screens know it. */
export interface VoiceModelStatus {
  id: string
  kind: 'stt' | 'tts'
  label: string
  /** Of the download, in bytes. */
  size: number
  description?: string
  license?: string
  default?: true
  phase: VoiceModelPhase
  /** From 0 to 1. */
  progress: number
  error?: string
}

export type VoiceModelSnapshot =
  { manifestLoaded: true; models: VoiceModelStatus[] } | { manifestLoaded: false; error: string; models: [] }

export interface VoiceTranscript {
  sessionId: string
  text: string
  /** Nothing of it will change any more. */
  final: boolean
}

export interface SpokenAudio {
  utteranceId: string
  samples: Float32Array
  sampleRate: number
  durationMs: number
  peaks: number[]
}

export interface SpeakRequest {
  utteranceId: string
  text: string
  /** Without a voice that exists the default one speaks. */
  voice?: string
  /** Held to 0.7 to 1.5. */
  speed?: number
  /** Keeps what was spoken as the message's note. */
  saveAs?: { chatId: number; messageId: number; transcript?: string }
}

export interface VoiceNote {
  messageId: number
  kind: 'owner' | 'assistant'
  format: 'webm' | 'wav'
  durationMs: number
  peaks: number[]
  transcript: string
  /** ISO 8601, UTC. */
  createdAt: string
}

export interface VoiceNoteKey {
  chatId: number
  messageId: number
}

export type VoiceNoteInput = VoiceNoteKey &
  Pick<VoiceNote, 'durationMs' | 'peaks' | 'transcript'> & { bytes: Uint8Array }

/** Samples that came through a message, whatever view of the bytes they arrived as; null when they are none. */
export const samplesOf = (value: unknown): Float32Array | null => {
  if (value instanceof Float32Array) return value
  const bytes = bytesOf(value)
  if (!bytes || bytes.length % 4 !== 0) return null
  return new Float32Array(bytes.slice().buffer)
}

/** The bytes of any buffer or view of one; null for anything else. */
export const bytesOf = (value: unknown): Uint8Array | null => {
  if (value instanceof ArrayBuffer) return new Uint8Array(value)
  if (isRecord(value) && ArrayBuffer.isView(value))
    return new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
  return null
}

export interface VoiceShortcutPreferences {
  enabled: boolean
  /** As "Control+Shift+K". */
  accelerator: string
}

export interface VoiceShortcutStatus extends VoiceShortcutPreferences {
  signedIn: boolean
  supported: boolean
  /** The system hands the keys to the application now. */
  registered: boolean
  /** The state in words. */
  message: string
}
