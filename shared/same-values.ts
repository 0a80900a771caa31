import { fields, trimmed } from './plain-checks.ts'

/** A site keeps 12.346 as 12.35. */
const SITE_ROUNDING = 0.01
/** No two figures that people enter are so close to each other: only sums of fractions differ by less. */
export const NO_ROUNDING = 5e-7

/**
 * Whether what a business keeps is what it was sent. Sites round amounts, and tell more of whom they know by name;
 * `isOpen` names the values that they may fill in themselves. Where somebody else may have changed them, an amount that
 * was rounded can't be told from another one: there `rounding` allows none.
 */
export const holds = (
  saved: unknown,
  sent: unknown,
  isOpen: (value: unknown) => boolean,
  rounding = SITE_ROUNDING,
): boolean => {
  const holdsPart = (savedPart: unknown, sentPart: unknown) => holds(savedPart, sentPart, isOpen, rounding)
  if (isOpen(sent)) return true
  if (typeof sent === 'number') return Math.abs(Number(saved ?? 0) - sent) < rounding
  if (typeof sent === 'string') return trimmed(typeof saved === 'object' ? fields(saved).name : saved) === sent.trim()
  if (Array.isArray(sent))
    return Array.isArray(saved) && saved.length === sent.length && sent.every((each, at) => holdsPart(saved[at], each))
  if (typeof sent === 'object')
    return Object.entries(fields(sent)).every(([key, value]) => holdsPart(fields(saved)[key], value))
  return Boolean(saved) === sent
}
