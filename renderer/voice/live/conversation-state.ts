import type { VynAiLiveVoiceCatalog } from '../../../shared/assistant/index.ts'
import type { LiveVoiceMetrics, LiveVoiceState } from '../../../shared/live-voice.ts'
import type { LiveVoiceSettings } from './live-voice-settings.ts'

type LiveVoicePhase = 'connecting' | LiveVoiceState | 'error'

export interface LiveConversationState {
  /** Null until it has been read. */
  catalog: VynAiLiveVoiceCatalog | null
  catalogLoading: boolean
  catalogError: string
  settings: LiveVoiceSettings
  /** A conversation is wanted: it runs, or is about to. */
  active: boolean
  phase: LiveVoicePhase
  muted: boolean
  canInterrupt: boolean
  /** What each side said last. */
  userText: string
  assistantText: string
  /** Why the conversation ended; empty when it didn't fail. */
  error: string
  /** What has changed for the worse, without an end. */
  notice: string
  metrics: LiveVoiceMetrics
  avatarStream: MediaStream | null
  avatarState: 'idle' | 'connecting' | 'ready' | 'unavailable'
  /** The video stands still. */
  avatarPaused: boolean
}
