import type { Services } from '../local-services/index.ts'

const RATE = 48_000

/** A recorded voice for `LaunchOptions.microphone`, as a WAV file: the phrase, and then silence for so many seconds. */
export const recording = async (services: Services, phrase: string, silence: number): Promise<Uint8Array> => {
  const spoken = new Int16Array((await services.record(phrase)).slice().buffer)
  const samples = new Int16Array(spoken.length * 2 + silence * RATE)
  // Each sample twice: the browser wants them at 48,000 a second.
  for (const [at, sample] of spoken.entries()) samples.fill(sample, 2 * at, 2 * at + 2)
  const head = Buffer.alloc(44)
  head.write('RIFF')
  head.writeUInt32LE(36 + samples.byteLength, 4)
  head.write('WAVEfmt ', 8)
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(1, 20)
  head.writeUInt16LE(1, 22)
  head.writeUInt32LE(RATE, 24)
  head.writeUInt32LE(RATE * 2, 28)
  head.writeUInt16LE(2, 32)
  head.writeUInt16LE(16, 34)
  head.write('data', 36)
  head.writeUInt32LE(samples.byteLength, 40)
  return Buffer.concat([head, Buffer.from(samples.buffer)])
}
