const BASE_MS = 1_000
const MAX_MS = 30_000

/** Twice as long with each step from 0 on, shortened by up to a quarter so that not everybody comes at once. */
export const backoff = (step: number): number =>
  Math.round(Math.min(MAX_MS, BASE_MS * 2 ** step) * (0.75 + Math.random() / 4))
