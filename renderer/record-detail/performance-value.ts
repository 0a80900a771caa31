import { INCOMPLETE_PERFORMANCE, isDecimalText, type RecordPerformance } from '../../shared/record-performance.ts'

export type PerformanceUnit = RecordPerformance['metrics'][number]['unit']
export type PerformanceCurrency = RecordPerformance['currency']

/** The whole digits and those of the fraction, rounded half up to so many. */
const rounded = (whole: string, fraction: string, digits: number): [whole: string, fraction: string] => {
  const kept = BigInt(whole + fraction.slice(0, digits).padEnd(digits, '0'))
  const next = fraction.charAt(digits) >= '5' ? 1n : 0n
  const all = String(kept + next).padStart(digits + 1, '0')
  const point = all.length - digits
  return [all.slice(0, point), all.slice(point)]
}

/** Writes the digits as they came: they may be more than a number can hold. */
export const formatPerformanceValue = (
  value: string,
  unit: PerformanceUnit,
  { code, scale }: PerformanceCurrency,
): string => {
  if (!isDecimalText(value)) throw new Error(INCOMPLETE_PERFORMANCE)
  const [digits = '', decimals = ''] = value.replace('-', '').split('.')
  const [whole, fraction] = unit === 'money' ? rounded(digits, decimals, scale) : [digits, decimals.replace(/0+$/, '')]
  const amount = `${whole.replace(/\B(?=(\d{3})+$)/g, ',')}${fraction && `.${fraction}`}`
  const signed = value.startsWith('-') && /[1-9]/.test(amount) ? `-${amount}` : amount
  return unit === 'money' ? `${code} ${signed}` : signed
}
