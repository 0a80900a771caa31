import { currencyFractionDigits } from '../../shared/currencies.ts'
import { trimmed } from '../../shared/plain-checks.ts'

const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

/**
 * Comma grouping, a decimal point, the stored value rounded half away from zero. `toFixed` rounds the exact stored
 * value; the platform's locale formatting rounds its shortest written form and would make 1.005 into 1.01.
 */
const writeNumber = (value: number, minimumDigits: number, maximumDigits: number): string => {
  const size = Math.abs(value)
  const fixed =
    size < 1e21 ? size.toFixed(maximumDigits) : `${BigInt(size)}${maximumDigits ? '.' : ''}${'0'.repeat(maximumDigits)}`
  const [whole = '0', fraction = ''] = fixed.split('.')
  let kept = fraction
  while (kept.length > minimumDigits && kept.endsWith('0')) kept = kept.slice(0, -1)
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, ',')
  return `${value < 0 || Object.is(value, -0) ? '-' : ''}${grouped}${kept && `.${kept}`}`
}

/** Whole amounts unless the caller asks for fraction digits; a value that is no number shows as 0. */
export const formatMoney = (
  value: unknown,
  currency?: unknown,
  maximumFractionDigits = 0,
  minimumFractionDigits = maximumFractionDigits,
): string => {
  const amount = writeNumber(isFiniteNumber(value) ? value : 0, minimumFractionDigits, maximumFractionDigits)
  const code = trimmed(currency)
  return code ? `${code} ${amount}` : amount
}

/**
 * An amount of one document, with its currency's decimals; none while a figure in it can't be read. Half a cent is a cent,
 * as in the books: 55.50 and 5 % are 58.275, which a computer keeps, and sums, as a little less.
 */
export const formatDocumentMoney = (value: number, currency: string, minimumFractionDigits?: number): string => {
  const digits = currencyFractionDigits(currency)
  const little = Math.sign(value) * 10 ** -(digits + 4)
  return Number.isNaN(value) ? '—' : formatMoney(value + little, currency, digits, minimumFractionDigits)
}

/** Exact money: at least the currency's minor unit, up to four digits where the figure has them. */
export const formatDashboardMoney = (value: unknown, currency?: unknown): string => {
  const digits = currencyFractionDigits(currency)
  return formatMoney(value, currency, Math.max(4, digits), digits)
}

/** The first source that names a currency, from the most specific to the most general. */
export const resolveCurrency = (...candidates: unknown[]): string => {
  for (const candidate of candidates) if (typeof candidate === 'string' && candidate.trim()) return candidate.trim()
  return ''
}

export const formatNumber = (value: unknown, maximumFractionDigits = 2): string =>
  isFiniteNumber(value) ? writeNumber(value, 0, maximumFractionDigits) : '—'

export const formatQuantity = (value: unknown, maximumFractionDigits = 3): string =>
  formatNumber(value, maximumFractionDigits)

/** "900 B", "12 KB", "3.8 MB", "24 MB" */
export const fileSize = (bytes: number): string => {
  const megabytes = bytes / 1_048_576
  if (megabytes >= 1) return `${megabytes.toFixed(megabytes < 10 ? 1 : 0)} MB`
  return bytes < 1_024 ? `${bytes} B` : `${Math.round(bytes / 1_024)} KB`
}

const MONEY_COLUMN =
  /amount|rate|price|total|subtotal|balance|paid|outstanding|payable|receivable|tax|discount|charge|cost|value/i
const QUANTITY_COLUMN = /(qty|quantity|stock|count|units?)(?!\w)/i

/** One cell of a document's lines. The field's name tells money from quantities. */
export const formatLineCell = (key: string, value: unknown, currency?: unknown): string => {
  if (value === true) return 'Yes'
  if (value === false) return 'No'
  if (isFiniteNumber(value)) {
    if (MONEY_COLUMN.test(key)) return formatDocumentMoney(value, trimmed(currency))
    return QUANTITY_COLUMN.test(key) ? formatQuantity(value) : formatNumber(value)
  }
  const text = value === null || value === undefined ? '' : String(value)
  return text.trim() ? text : '—'
}

export { currencyFractionDigits }
