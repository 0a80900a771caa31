// Money is kept as whole minor units of its currency, a price per unit as ten-thousandths of the main unit. Both are
// turned into numbers or decimal texts only where they leave for one of the services.

const MINOR_DIGITS: Record<string, number> = { AED: 2, OMR: 3 }

/** How many decimal places the currency has. */
export const minorDigits = (currency: string): number => MINOR_DIGITS[currency] ?? 2

const decimalText = (value: number, digits: number): string => {
  const text = String(Math.abs(value)).padStart(digits + 1, '0')
  const whole = text.slice(0, text.length - digits)
  return `${value < 0 ? '-' : ''}${whole}${digits === 0 ? '' : `.${text.slice(-digits)}`}`
}

/** 12345 fils of a two-digit currency are 123.45. */
export const moneyNumber = (minor: number, currency: string): number => minor / 10 ** minorDigits(currency)
export const moneyText = (minor: number, currency: string): string => decimalText(minor, minorDigits(currency))
/** Nearest minor unit of an amount in main units. */
export const moneyOf = (amount: number, currency: string): number => Math.round(amount * 10 ** minorDigits(currency))

export const priceNumber = (price: number): number => price / 10_000
/** At least as many places as the currency has, more only when the price needs them. */
export const priceText = (price: number, currency: string): string => {
  const digits = minorDigits(currency)
  const text = decimalText(price, 4)
  const spare = text.slice(text.length - 4 + digits)
  return /^0*$/.test(spare) ? text.slice(0, text.length - 4 + digits) : text
}
export const priceOf = (amount: number): number => Math.round(amount * 10_000)

/** The price of a quantity, as money. */
export const extend = (quantity: number, price: number, currency: string, share = 1): number =>
  Math.round((quantity * price * share) / 10 ** (4 - minorDigits(currency)) + 1e-7)

/** Quantities come out of sums of fractions; six places are kept. */
export const quantityOf = (value: number): number => Math.round(value * 1e6) / 1e6
