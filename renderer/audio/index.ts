// Hears through the microphone and plays sounds. Nothing here talks to the main process.
export {
  type AudioActivity,
  AudioActivityAnalyser,
  measureAudioActivity,
  SILENT_AUDIO_ACTIVITY,
  SILENT_VOICE_ACTIVITY,
  smoothAudioActivity,
  unit,
  type VoiceActivity,
} from './audio-activity.ts'
export { type CaptureHandle, LIVE_VOICE_CHUNK_MS, startAudioCapture } from './capture.ts'
export { durationLabel } from './duration-label.ts'
export { LiveAudioPlayer, type PlaybackInterruption } from './live-audio-player.ts'
export { LivePcmEncoder } from './live-pcm.ts'
export { type PlaybackHandle, VoicePlayer } from './voice-player.ts'
