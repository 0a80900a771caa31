/**
 * Turns samples between -1 and 1 into a WAV file: a header of 44 bytes, then the samples, with
 * numbers in little-endian order.
 */
const HEADER_BYTES = 44

/** Mono sound of 16 bits a sample, as a WAV file. */
export const encodeWav = (samples: Float32Array, sampleRate: number): Uint8Array => {
  const size = 2 * samples.length
  const file = new DataView(new ArrayBuffer(HEADER_BYTES + size))
  const text = (at: number, letters: string) => {
    for (let letter = 0; letter < letters.length; letter++) file.setUint8(at + letter, letters.charCodeAt(letter))
  }
  text(0, 'RIFF')
  // Counts what follows this field, so the first 8 bytes are left out.
  file.setUint32(4, HEADER_BYTES - 8 + size, true)
  text(8, 'WAVEfmt ')
  file.setUint32(16, 16, true)
  file.setUint16(20, 1, true)
  file.setUint16(22, 1, true)
  file.setUint32(24, sampleRate, true)
  file.setUint32(28, sampleRate * 2, true)
  file.setUint16(32, 2, true)
  file.setUint16(34, 16, true)
  text(36, 'data')
  file.setUint32(40, size, true)
  for (let at = 0; at < samples.length; at++) {
    // NaN becomes silence.
    const sample = Math.min(1, Math.max(-1, samples[at] || 0))
    // 16 signed bits reach one further below zero than above, hence two factors.
    file.setInt16(HEADER_BYTES + 2 * at, Math.round(sample * (sample < 0 ? 32_768 : 32_767)), true)
  }
  return new Uint8Array(file.buffer)
}
