import { fields, trimmed } from './plain-checks.ts'

/**
 * Whether what a business keeps is what it was sent. Sites round amounts, and tell more of whom they know by name;
 * `isOpen` names the values that they may fill in themselves.
 */
export const holds = (saved: unknown, sent: unknown, isOpen: (value: unknown) => boolean): boolean => {
  if (isOpen(sent)) return true
  if (typeof sent === 'number') return Math.abs(Number(saved ?? 0) - sent) < 0.01
  if (typeof sent === 'string') return trimmed(typeof saved === 'object' ? fields(saved).name : saved) === sent.trim()
  if (Array.isArray(sent))
    return (
      Array.isArray(saved) && saved.length === sent.length && sent.every((each, at) => holds(saved[at], each, isOpen))
    )
  if (typeof sent === 'object')
    return Object.entries(fields(sent)).every(([key, value]) => holds(fields(saved)[key], value, isOpen))
  return Boolean(saved) === sent
}
