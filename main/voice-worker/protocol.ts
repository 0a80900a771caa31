// What the main process and the speech process say to each other. Loading a voice and speaking follow the order in which
// they were asked for; nothing else waits for them.

export type RecognizerPaths = { kind: 'stt' } & Record<'encoder' | 'decoder' | 'joiner' | 'tokens', string>
/** `dataDir` is a folder. */
export type SynthesizerPaths = { kind: 'tts' } & Record<'model' | 'tokens' | 'dataDir', string>

export type VoiceCommand =
  | { type: 'stt:load'; paths: RecognizerPaths }
  | { type: 'stt:start' | 'stt:reset' | 'stt:stop'; sessionId: string }
  | { type: 'tts:load'; voiceId: string; paths: SynthesizerPaths }
  | { type: 'tts:speak'; utteranceId: string; text: string; speed: number }
  | { type: 'tts:cancel'; utteranceId: string }

/** Sound from the microphone, mono; nobody waits for an answer. */
interface VoiceAudio {
  id: 0
  type: 'stt:audio'
  sessionId: string
  sampleRate: number
  samples: Float32Array
}

export type VoiceWorkerRequest = ({ id: number } & VoiceCommand) | VoiceAudio

export interface SynthesizedSpeech {
  samples: Float32Array
  sampleRate: number
  cancelled: boolean
}

/** Much sound at once would hold up whoever receives it: it goes ahead of its answer, which then has none. */
export interface SoundPiece {
  /** The id of the answer that the sound belongs to. */
  id: number
  piece: Float32Array
  /** Where it belongs among all the samples, and how many they are. */
  at: number
  total: number
}

export type VoiceWorkerReply =
  | { id: number; ok: true; result?: unknown }
  | { id: number; ok: false; error: string }
  | { type: 'transcript'; sessionId: string; text: string; final: boolean }
  | { type: 'fault'; message: string }
