// A microphone that hears a recorded voice, over and over.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, onTestFinished, TestRunner } from 'vitest'
import type { Services } from '../local-services/index.ts'

const RATE = 48_000

/** The flags with which the browser hears the phrase, then silence for so many seconds, and so on. */
export const microphone = async (services: Services, phrase: string, silence: number): Promise<string[]> => {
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
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-microphone-'))
  const clean = () => rmSync(folder, { recursive: true, force: true })
  if (TestRunner.getCurrentTest()) onTestFinished(clean)
  else afterAll(clean)
  const file = join(folder, 'voice.wav')
  writeFileSync(file, Buffer.concat([head, Buffer.from(samples.buffer)]))
  return [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    `--use-file-for-fake-audio-capture=${file}`,
  ]
}
