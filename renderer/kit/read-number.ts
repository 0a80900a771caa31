/** What a field of an amount or a quantity holds: nothing, a number, or NaN when its text can't be read as one. */
export type TypedNumber = number | ''

const groupedBySigns = /^\d{1,3}(?:[ '’]\d{3})+(?=[.,]|$)/
/** In thousands, or as in India: "12,50,000". */
const groupedByCommas = /^[1-9](?:\d{0,2}(?:,\d{3})*|\d?(?:,\d{2})*),\d{3}(?:\.\d*)?$/
const groupedByPoints = /^\d{1,3}(?:\.\d{3})+,\d*$|^\d{1,3}(?:\.\d{3}){2,}$/

/** The same number in the digits and signs of this file, whether a Japanese or an Arabic keyboard wrote it. */
const withPlainDigits = (text: string): string =>
  text
    .replace(/[０-９．，－]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/[٠-٩۰-۹]/g, digit => String(digit.charCodeAt(0) & 0xf))
    .replaceAll('٬', ',')
    .replace('٫', '.')

/**
 * Reads what people type and paste, whichever sign they write decimals with. A point parts decimals. A comma parts
 * thousands where it can, as in the amounts that the lists show, and else decimals: "1,250" is 1250, "12,50" is 12.5.
 */
export const readNumber = (text: string): { value: TypedNumber; problem?: string } => {
  const [, minus = '', written = ''] = /^([-−]?)(.*)$/.exec(withPlainDigits(text).trim().replace(/\s/g, ' ')) ?? []
  const digits = written.replace(groupedBySigns, grouped => grouped.replace(/\D/g, ''))
  if (/^[.,]?$/.test(digits)) return { value: '' }

  const plain = groupedByCommas.test(digits)
    ? digits.replaceAll(',', '')
    : groupedByPoints.test(digits)
      ? digits.replaceAll('.', '').replace(',', '.')
      : digits.replace(/^(\d*),(\d*)$/, '$1.$2')
  // The field itself writes very small and very large numbers with an exponent.
  const value = /^(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?$/i.test(plain) ? Number(plain) : Number.NaN
  if (!Number.isFinite(value)) return { value: Number.NaN, problem: 'Not a number.' }
  return { value: minus && value !== 0 ? -value : value }
}

/** An amount that can't be below 0. What can't be read stays so. */
export const notNegative = (value: TypedNumber): number => Math.max(0, Number(value))
