export interface Figure {
  name: string
  value: number
  /** "ms", "MiB", or "×" for a ratio between two things measured in the same run, which holds on any machine. */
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
