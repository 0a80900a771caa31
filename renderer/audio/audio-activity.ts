// How loud a sound is, and where: what the drawings of a voice follow.

/** Each from 0 to 1. */
export interface AudioActivity {
  level: number
  low: number
  mid: number
  high: number
}

/** What the user says, and what the assistant does. */
export interface VoiceActivity {
  input: AudioActivity
  output: AudioActivity
}

export const SILENT_AUDIO_ACTIVITY: AudioActivity = Object.freeze({ level: 0, low: 0, mid: 0, high: 0 })
export const SILENT_VOICE_ACTIVITY: VoiceActivity = Object.freeze({
  input: SILENT_AUDIO_ACTIVITY,
  output: SILENT_AUDIO_ACTIVITY,
})

/** Held to 0 to 1; what is no number is 0. */
export const unit = (value: number): number => (Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0)

/** A room without a voice in it. */
const ROOM_NOISE = 0.004

/** `spectrum` has the byte of each band of frequencies, from 0 to half the rate. */
export const measureAudioActivity = (
  samples: Float32Array,
  spectrum: Uint8Array,
  sampleRate: number,
): AudioActivity => {
  if (samples.length === 0 || spectrum.length === 0 || !(sampleRate > 0 && Number.isFinite(sampleRate)))
    return SILENT_AUDIO_ACTIVITY
  let sum = 0
  for (const sample of samples) if (Number.isFinite(sample)) sum += sample * sample
  const rms = Math.sqrt(sum / samples.length)
  const level = unit(Math.sqrt(Math.max(0, rms - ROOM_NOISE)) * 2.2)
  if (level === 0) return SILENT_AUDIO_ACTIVITY
  const width = sampleRate / (2 * spectrum.length)
  const band = (from: number, to: number) => {
    const bins = spectrum.subarray(Math.max(1, Math.floor(from / width)), Math.ceil(to / width))
    return unit(bins.reduce((largest, bin) => Math.max(largest, bin), 0) / 255) * level
  }
  return { level, low: band(80, 350), mid: band(350, 1800), high: band(1800, 7000) }
}

const RISE_MS = 55
const FALL_MS = 220

/** Follows a sound faster than it lets go of it. */
export const smoothAudioActivity = (previous: AudioActivity, next: AudioActivity, elapsedMs: number): AudioActivity => {
  const elapsed = Math.min(1000, Math.max(0, elapsedMs))
  const smooth = (from: number, to: number) => {
    const [start, target] = [unit(from), unit(to)]
    const value = start + (target - start) * (1 - Math.exp(-elapsed / (target > start ? RISE_MS : FALL_MS)))
    return value < 0.001 ? 0 : value
  }
  return {
    level: smooth(previous.level, next.level),
    low: smooth(previous.low, next.low),
    mid: smooth(previous.mid, next.mid),
    high: smooth(previous.high, next.high),
  }
}

/** Measures whatever is connected to its node. */
export class AudioActivityAnalyser {
  readonly node: AnalyserNode
  private readonly samples: Float32Array<ArrayBuffer>
  private readonly spectrum: Uint8Array<ArrayBuffer>

  constructor(context: BaseAudioContext) {
    this.node = context.createAnalyser()
    this.node.fftSize = 1024
    this.node.smoothingTimeConstant = 0
    this.node.minDecibels = -80
    this.node.maxDecibels = -15
    this.samples = new Float32Array(1024)
    this.spectrum = new Uint8Array(512)
  }

  read(): AudioActivity {
    this.node.getFloatTimeDomainData(this.samples)
    this.node.getByteFrequencyData(this.spectrum)
    return measureAudioActivity(this.samples, this.spectrum, this.node.context.sampleRate)
  }

  disconnect(): void {
    this.node.disconnect()
  }
}
