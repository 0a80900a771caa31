/** As loud as this a voice is at least, however quiet the room. */
const QUIETEST_SPEECH = 0.025
/** A voice stands out from the room by this factor. */
const ABOVE_NOISE = 3.5
const INITIAL_NOISE = 0.006
const LOUDEST_NOISE = 0.02
/** How far the noise moves towards each quiet chunk. */
const NOISE_PACE = 0.02

/** So long somebody speaks before it counts as an interruption. */
const INTERRUPTION_MS = 80
/** After that much quiet the next speech may interrupt again. */
const PAUSE_MS = 240
const LONGEST_CHUNK_MS = 200

/** Tells whether somebody speaks into the microphone, and whether they speak over the assistant. */
export class BargeInDetector {
  private voicedMs = 0
  private quietMs = 0
  /** The present speech has interrupted already. */
  private latched = false
  private noise = INITIAL_NOISE

  observe(samples: Float32Array, sampleRate: number, responseActive: boolean): { speech: boolean; interrupt: boolean } {
    if (samples.length === 0 || !(sampleRate > 0 && Number.isFinite(sampleRate)))
      return { speech: false, interrupt: false }
    let sum = 0
    for (const sample of samples) sum += sample * sample
    const rms = Math.sqrt(sum / samples.length)
    const elapsed = Math.min(LONGEST_CHUNK_MS, (samples.length * 1000) / sampleRate)

    if (rms < Math.max(QUIETEST_SPEECH, this.noise * ABOVE_NOISE)) {
      this.noise = this.noise * (1 - NOISE_PACE) + Math.min(rms, LOUDEST_NOISE) * NOISE_PACE
      this.voicedMs = 0
      this.quietMs += elapsed
      if (this.quietMs >= PAUSE_MS) this.latched = false
      return { speech: false, interrupt: false }
    }
    this.quietMs = 0
    this.voicedMs += elapsed
    const interrupt = responseActive && !this.latched && this.voicedMs >= INTERRUPTION_MS
    if (interrupt) this.latched = true
    return { speech: true, interrupt }
  }

  reset(): void {
    this.voicedMs = 0
    this.quietMs = 0
    this.latched = false
    this.noise = INITIAL_NOISE
  }
}
