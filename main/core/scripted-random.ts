/** Numbers from 0 to 1 that a seed repeats. */
export const randomFrom = (seed: number) => (): number => {
  seed = (seed + 0x6d2b79f5) | 0
  let mixed = Math.imul(seed ^ (seed >>> 15), 1 | seed)
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
  return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
}

/** Runs many random sequences; one that fails names its seed, and SEED in the environment repeats it alone. */
export const runRandomly = async (run: (seed: number) => Promise<void>, count = 150): Promise<void> => {
  const first = Number(process.env.SEED ?? Math.floor(Math.random() * 1e9))
  for (let seed = first; seed < first + (process.env.SEED ? 1 : count); seed++) {
    await run(seed).catch(failure => {
      throw new Error(`SEED=${seed}: ${failure instanceof Error ? failure.message : failure}`, { cause: failure })
    })
  }
}
