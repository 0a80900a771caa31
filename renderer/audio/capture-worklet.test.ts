/*
 * Runs the real worklet script in a bare VM context that holds only the globals given here, then
 * feeds it 128-sample blocks by hand. The script registers its class through the fake
 * registerProcessor, and what it posts lands in `sent`. The input counts up from 0, so a lost,
 * repeated or swapped sample shows in the joined chunks.
 */
import { readFileSync } from 'node:fs'
import { runInNewContext } from 'node:vm'
import { expect, it } from 'vitest'

interface Chunk {
  samples: Float32Array
  rms: number
  sampleRate: number
}

/** The processor as the thread that renders sound would have it. */
const createProcessor = (sampleRate: number, chunkMs?: number) => {
  const sent: Chunk[] = []
  let Processor: new (
    options: object,
  ) => { process: (inputs: Float32Array[][]) => boolean; port: { onmessage(): void } }
  runInNewContext(readFileSync('renderer/public/audio/pcm-capture-worklet.js', 'utf8'), {
    sampleRate,
    Float32Array,
    AudioWorkletProcessor: class {
      port = { postMessage: (chunk: Chunk) => sent.push(chunk), onmessage: () => {} }
    },
    registerProcessor(name: string, found: typeof Processor) {
      expect(name).toBe('orvanta-pcm-capture')
      Processor = found
    },
  })
  // @ts-expect-error registered above
  return { sent, processor: new Processor({ processorOptions: { chunkMs } }) }
}

// 24,000 Hz for 40 ms is 960 samples. The last row would be 240, yet 960 are expected, which is 20
// ms.
it.each([
  [24_000, 40, 960],
  [48_000, 40, 1920],
  [16_000, undefined, 1600],
  [48_000, 5, 960],
])('at %i Hz gathers %j ms as %i samples', (rate, chunkMs, size) => {
  const { sent, processor } = createProcessor(rate, chunkMs)
  let at = 0
  while (sent.length < 2) processor.process([[Float32Array.from({ length: 128 }, () => at++)]])
  expect(processor.process([[]])).toBe(true)
  const samples = sent.flatMap(chunk => [...chunk.samples])
  expect(samples).toEqual(Array.from({ length: 2 * size }, (_, place) => place))
  expect(sent[0]?.sampleRate).toBe(rate)
  // The mean square of 0 to size - 1 is (size - 1)(2 · size - 1) / 6; for 960 the root is about
  // 553.8.
  expect(sent[0]?.rms).toBeCloseTo(Math.sqrt(((size - 1) * (2 * size - 1)) / 6), 1)
  processor.port.onmessage()
  expect(processor.process([[]])).toBe(false)
})
