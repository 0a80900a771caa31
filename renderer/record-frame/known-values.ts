// Whether a record still holds what is known of it. Sites tell of nothing in several ways, and give rows in any order.

import { fields, isRecord } from '../../shared/plain-checks.ts'
import { NO_ROUNDING } from '../../shared/same-values.ts'

const rowsOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const plain = (value: unknown): unknown => (typeof value === 'string' ? value.trim() : value || '')

/** Whether nobody has changed the value. `rounding`: by less than this a number may differ. */
export const isSame = (now: unknown, known: unknown, rounding = (_now: number) => NO_ROUNDING): boolean => {
  if (typeof now === 'number' || typeof known === 'number')
    return Math.abs(Number(now ?? 0) - Number(known ?? 0)) < rounding(Number(now ?? 0))
  if (Array.isArray(now) || Array.isArray(known)) {
    const left = [...rowsOf(now)]
    const takeOut = (row: unknown) => {
      const at = left.findIndex(one => isSame(one, row, rounding))
      return at >= 0 && left.splice(at, 1).length > 0
    }
    return left.length === rowsOf(known).length && rowsOf(known).every(takeOut)
  }
  if (!isRecord(known)) return plain(now) === plain(known)
  // Rows are named anew with each answer.
  return Object.entries(known).every(([key, value]) => key === 'clientKey' || isSame(fields(now)[key], value, rounding))
}

/** Sites round to two decimals or more: by half of the last one at most. */
const roundingOf = (now: number): number => {
  const [, decimals = ''] = String(now).split('.')
  return 0.5 / 10 ** Math.max(2, decimals.length) + NO_ROUNDING
}

/** Whether a site may have made this of what it was sent. Where that was no value, it may have one of its own. */
export const isMadeOf = (now: unknown, sent: unknown): boolean => sent === undefined || isSame(now, sent, roundingOf)
