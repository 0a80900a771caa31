// Voices on this computer: replies read aloud, the notes of a chat, and their settings.
export { type ChatVoice, type ChatVoiceState, createChatVoice } from './chat-voice.ts'
export { SpeechQueue } from './speech-queue.ts'
export { speechTextForReadAloud, splitSpeechChunks } from './speech-text.ts'
export { useChatVoiceState, useVynAiVoice } from './use-vyn-ai-voice.ts'
export { VynAiVoiceNote } from './voice-note.tsx'
export { VynAiVoiceSettings } from './voice-settings.tsx'
export type { VoiceSettings } from './voice-storage.ts'
