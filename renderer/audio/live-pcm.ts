import { LIVE_VOICE_MAX_AUDIO_BYTES, LIVE_VOICE_SAMPLE_RATE } from '../../shared/voice.ts'

const LONGEST_CHUNK_SECONDS = 4

const clip = (value: number): number => (Number.isFinite(value) ? Math.min(1, Math.max(-1, value)) : 0)
const finite = (value = 0): number => (Number.isFinite(value) ? value : 0)

/** Brings the microphone's sound to the rate and the form in which it is sent, without a seam between chunks. */
export class LivePcmEncoder {
  private readonly step: number
  /** What the next chunk goes on from. */
  private pending = new Float32Array(0)
  /** Where the next sample is read, from the start of `pending`. */
  private position = 0

  /** A chunk of another rate needs another encoder. */
  constructor(readonly sourceRate: number) {
    if (!(sourceRate >= 8000 && sourceRate <= 192_000)) throw new Error('The microphone sample rate is not supported.')
    this.step = sourceRate / LIVE_VOICE_SAMPLE_RATE
  }

  /** Signed numbers of 16 bits, low byte first; there may be none yet. */
  encode(samples: Float32Array): Uint8Array {
    if (samples.length > this.sourceRate * LONGEST_CHUNK_SECONDS)
      throw new Error('The microphone audio chunk is too large.')
    const joined = new Float32Array(this.pending.length + samples.length)
    joined.set(this.pending)
    joined.set(samples, this.pending.length)
    const last = joined.length - 1
    const count = Math.max(0, Math.ceil((last - this.position) / this.step))
    const pcm = new DataView(new ArrayBuffer(2 * (count + 1)))
    let written = 0
    for (; Math.floor(this.position) < last; this.position += this.step) {
      const at = Math.floor(this.position)
      const [left, right] = [finite(joined[at]), finite(joined[at + 1])]
      const value = clip(left + (right - left) * (this.position - at))
      pcm.setInt16(written, Math.round(value * (value < 0 ? 32_768 : 32_767)), true)
      written += 2
    }
    const consumed = Math.min(Math.floor(this.position), Math.max(0, last))
    this.pending = joined.slice(consumed)
    this.position -= consumed
    return new Uint8Array(pcm.buffer, 0, written)
  }
}

export const pcm16ToFloat32 = (bytes: Uint8Array): Float32Array<ArrayBuffer> => {
  if (bytes.length % 2 !== 0 || bytes.length > LIVE_VOICE_MAX_AUDIO_BYTES)
    throw new Error('That live voice audio chunk is invalid.')
  const pcm = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  return Float32Array.from({ length: bytes.length / 2 }, (_, at) => pcm.getInt16(2 * at, true) / 32_768)
}
