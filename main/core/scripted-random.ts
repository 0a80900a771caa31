/** Numbers from 0 to 1 that a seed repeats. */
export const randomFrom = (seed: number) => (): number => {
  seed = (seed + 0x6d2b79f5) | 0
  let mixed = Math.imul(seed ^ (seed >>> 15), 1 | seed)
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
}

/** Both together are over before the test is: its own end would not name the seed. */
const LONGEST_SEQUENCE_MS = 8_000
const NO_MORE_AFTER_MS = 8_000

const endInTime = async (work: Promise<void>): Promise<void> => {
  let timer: NodeJS.Timeout | undefined
  const tooLong = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('It never ended.')), LONGEST_SEQUENCE_MS)
  })
  await Promise.race([work, tooLong]).finally(() => clearTimeout(timer))
}

/**
 * Runs many random sequences, fewer on a busy machine. One that fails or never ends names its seed, and SEED in the
 * environment repeats it alone.
 */
export const runRandomly = async (run: (seed: number) => Promise<void>, count = 150): Promise<void> => {
  const first = Number(process.env.SEED ?? Math.floor(Math.random() * 1e9))
  const begun = performance.now()
  for (let seed = first; seed < first + (process.env.SEED ? 1 : count); seed++) {
    if (performance.now() - begun > NO_MORE_AFTER_MS) return
    await endInTime(run(seed)).catch(failure => {
      throw new Error(`SEED=${seed}: ${failure instanceof Error ? failure.message : failure}`, { cause: failure })
    })
  }
}
