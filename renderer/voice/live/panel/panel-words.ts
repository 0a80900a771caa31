/*
 * Turns the state of a conversation and its measured figures into the texts the panel shows.
 * panelWords picks one set of words by phase, and metricValue writes a figure whose unit follows
 * from its name.
 */
import type { LiveVoiceMetric } from '../../../../shared/live-voice.ts'
import type { LiveConversationState } from '../conversation-state.ts'

interface Words {
  status: string
  title: string
  hint: string
}

const UNMUTE = 'Unmute when you’re ready to speak.'

/** How the conversation stands, in words. */
export const panelWords = ({
  phase,
  muted,
  error,
}: Pick<LiveConversationState, 'phase' | 'muted' | 'error'>): Words => {
  // Left out while connecting and after an error; elsewhere 'Speaking', for one, becomes 'Speaking
  // · Microphone muted'.
  const status = (word: string) => (muted ? `${word} · Microphone muted` : word)
  switch (phase) {
    // An empty error gives way to the general hint.
    case 'error':
      return {
        status: 'Disconnected',
        title: 'Let’s reconnect',
        hint: error || 'Voice disconnected. You can try again when you’re ready.',
      }
    case 'connecting':
      return {
        status: 'Connecting',
        title: 'Getting ready…',
        hint: 'Your conversation will be ready in a moment.',
      }
    case 'speaking':
      return {
        status: status('Speaking'),
        title: 'Vyn AI is speaking',
        hint: 'You can speak anytime to interrupt.',
      }
    // Muted, this phase isn't called listening: the status reads 'Paused · Microphone muted' and
    // the hint asks for unmuting.
    case 'listening':
      return muted
        ? { status: status('Paused'), title: 'Take your time', hint: UNMUTE }
        : { status: 'Listening', title: 'I’m listening', hint: 'Talk naturally. I’m here to help.' }
    // Takes the remaining phases, such as 'checking'.
    default:
      return { status: status('Connected'), title: 'Live voice', hint: muted ? UNMUTE : 'You can speak anytime.' }
  }
}

/** The figures of a connection, in the order in which they are shown. */
export const metricLabels: readonly (readonly [LiveVoiceMetric, string])[] = [
  ['connection_ms', 'Connection'],
  ['capture_ready_ms', 'Microphone ready'],
  ['microphone_buffer_ms', 'Microphone buffer'],
  ['microphone_queue_ms', 'Microphone queue'],
  ['relay_round_trip_ms', 'Network round trip'],
  ['end_of_turn_ms', 'End of turn'],
  ['first_token_ms', 'First text'],
  ['first_audio_ms', 'First audio'],
  ['perceived_response_ms', 'Response delay'],
  ['tool_ms', 'Business lookup'],
  ['avatar_ready_ms', 'Avatar ready'],
  ['playback_buffer_ms', 'Audio queued'],
  ['interruption_ms', 'Local interruption'],
  ['manifest_age_ms', 'Business context age'],
  ['memory_retrieval_ms', 'Memory lookup'],
  ['ai_calls', 'AI calls'],
  ['tool_calls', 'Tool calls'],
  ['cache_hits', 'Cache hits'],
  ['cache_requests', 'Cache lookups'],
]

export const metricValue = (name: LiveVoiceMetric, value: number | undefined): string => {
  // Only a missing figure counts as not measured; a duration of 0 is written as '0 ms'.
  if (value === undefined) return 'Not measured'
  // Rounded to whole numbers: connection_ms with 12.5 gives '13 ms', ai_calls with 3 gives '3'. A
  // new duration has to end in _ms to get its unit.
  return `${Math.round(value)}${name.endsWith('_ms') ? ' ms' : ''}`
}
