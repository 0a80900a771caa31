import { performance } from 'node:perf_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'

export interface Figure {
  name: string
  value: number
  /**
   * "ms", "MiB", "req" for requests, or "×" for a ratio between two things measured in the same run, which holds on any
   * machine.
   */
  unit: string
  /** The run fails when the value is above it. */
  limit?: number
}

export const median = (values: number[]): number => {
  const sorted = values.toSorted((a, b) => a - b)
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN
}

/** Several figures in milliseconds that share a limit. */
export const milliseconds = (values: Record<string, number>, limit?: number): Figure[] =>
  Object.entries(values).map(([name, value]) => ({ name, value, unit: 'ms', limit }))

/** The longest time for which the process did nothing else. */
export const longestStop = async (work: () => Promise<unknown>): Promise<number> => {
  let running = true
  const done = work().finally(() => {
    running = false
  })
  let longest = 0
  for (let last = performance.now(); running; ) {
    await nextTurn()
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }
  await done
  return longest
}
