// How the assistant writes: amounts, lists, tables.

import { daysBetween } from '../business/days.ts'
import { minorDigits, moneyNumber } from '../business/money.ts'

/** "AED 20,799.50" */
export const amount = (minor: number, currency: string): string => {
  const digits = { minimumFractionDigits: minorDigits(currency), maximumFractionDigits: minorDigits(currency) }
  return `${currency} ${moneyNumber(minor, currency).toLocaleString('en-US', digits)}`
}

export const count = (number: number, one: string, many = `${one}s`): string =>
  `${number.toLocaleString('en-US')} ${number === 1 ? one : many}`

/** "a, b and c" */
export const listed = (names: readonly string[], last = 'and'): string =>
  names.length < 2 ? (names[0] ?? '') : `${names.slice(0, -1).join(', ')} ${last} ${names.at(-1)}`

/** Text of the records, so that it is shown and never read as markup. */
export const plain = (text: string): string => text.replace(/[\\`*_[\]]/g, '\\$&').replaceAll('|', '/')

export const table = (head: readonly string[], rows: readonly (readonly string[])[]): string =>
  [head, head.map(() => '---'), ...rows].map(cells => `| ${cells.join(' | ')} |`).join('\n')

/** "12% more than in the 25 days before"; empty when there is nothing to compare with. */
export const compared = (now: number, before: number, { from, to }: { from: string; to: string }): string => {
  if (before === 0) return ''
  const percent = Math.round(((now - before) / Math.abs(before)) * 100)
  const days = daysBetween(from, to) + 1
  const time = days === 1 ? 'on the day before' : `in the ${days} days before`
  return percent === 0
    ? `about the same as ${time}`
    : `${Math.abs(percent)}% ${percent > 0 ? 'more' : 'less'} than ${time}`
}
