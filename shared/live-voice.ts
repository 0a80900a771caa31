// What the screens and the main process say to each other about a live conversation with the assistant.

import type { AvatarIceServer } from './avatar-ice-servers.ts'
import { isRecord } from './plain-checks.ts'

export type LiveVoicePermissionMode = 'auto' | 'read-only' | 'full-access'
export type LiveVoiceVisualMode = 'audio' | 'avatar'
/** What the service does. */
export type LiveVoiceState = 'listening' | 'thinking' | 'checking' | 'speaking'

export interface LiveVoiceStartInput {
  /** The screens' own name of the session. */
  sessionId: string
  /** Null for a new chat. */
  chatId: number | null
  permissionMode: LiveVoicePermissionMode
  visualMode?: LiveVoiceVisualMode
  voiceProfileId?: string
  avatarProfileId?: string
  /** Stays the same when a call goes on in another session. */
  clientCallId?: string
  /** The press of the voice shortcut that starts it. */
  shortcutRequestId?: string
}

export interface LiveVoiceStarted {
  sessionId: string
  chatId: number
  sampleRate: number
  voiceProfileId?: string
  avatarProfileId?: string | null
  clientCallId?: string
}

export const LIVE_VOICE_METRICS = [
  'connection_ms',
  'capture_ready_ms',
  'avatar_ready_ms',
  'microphone_buffer_ms',
  'microphone_queue_ms',
  'end_of_turn_ms',
  'first_token_ms',
  'first_audio_ms',
  'tool_ms',
  'perceived_response_ms',
  'ai_calls',
  'tool_calls',
  'cache_hits',
  'cache_requests',
  'manifest_age_ms',
  'memory_retrieval_ms',
  'relay_round_trip_ms',
  'playback_buffer_ms',
  'interruption_ms',
] as const

export type LiveVoiceMetric = (typeof LIVE_VOICE_METRICS)[number]
export type LiveVoiceMetrics = Partial<Record<LiveVoiceMetric, number>>

/** Seven days in milliseconds. */
const HIGHEST_METRIC = 604_800_000

/** With two decimals; null when there is none, or anything else among them. */
export const parseLiveVoiceMetrics = (value: unknown): LiveVoiceMetrics | null => {
  if (!isRecord(value)) return null
  const entries = Object.entries(value)
  const isMetric = ([name, figure]: [string, unknown]) =>
    (LIVE_VOICE_METRICS as readonly string[]).includes(name) &&
    typeof figure === 'number' &&
    figure >= 0 &&
    figure <= HIGHEST_METRIC
  if (entries.length === 0 || !entries.every(isMetric)) return null
  return Object.fromEntries(entries.map(([name, figure]) => [name, Math.round(Number(figure) * 100) / 100]))
}

/** What ends a conversation, in the user's words. */
export const liveVoiceErrors = {
  unavailable: 'Live voice is not available yet. Please try again later.',
  quota_exhausted: 'Your Vyn AI allowance is used up for now.',
  permission_denied: 'Live voice is not permitted for this chat.',
  session_expired: 'Your live voice session expired. Start voice mode again.',
  connection_failed: 'Live voice could not connect. Please try again.',
  audio_backpressure: 'Live voice lost its connection. Start voice mode again.',
} as const

export type LiveVoiceErrorCode = keyof typeof liveVoiceErrors

/** An "error" is always followed by "ended". */
export type LiveVoiceEvent = { sessionId: string } & (
  | { type: 'ready'; chatId: number }
  | { type: 'ended' }
  | { type: 'error'; code: LiveVoiceErrorCode; message: string }
  | { type: 'audio'; itemId: string; pcm: Uint8Array }
  | { type: 'performance'; metrics: LiveVoiceMetrics }
  | { type: 'avatar-unavailable'; message: string }
  | { type: 'avatar-ice'; iceServers: AvatarIceServer[] }
  | { type: 'avatar-answer'; serverSdp: string }
  | { type: 'state'; state: LiveVoiceState }
  | { type: 'transcript'; role: 'user' | 'assistant'; itemId: string; text: string; final: boolean }
  | { type: 'playback-start'; itemId: string; audioSource?: 'pcm' | 'avatar' }
  | { type: 'playback-done'; itemId: string }
  | { type: 'playback-clear'; itemId?: string }
)
