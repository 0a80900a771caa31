type CsvCell = string | number | null | undefined

const UTF8_BOM = '\uFEFF'
/** What a spreadsheet would run as a formula. */
const FORMULA_PREFIX = /^(?:[\t\r]|\s*[=+\-@])/

const normaliseLineEndings = (text: string): string => text.replace(/\r\n|\r|\n/g, '\r\n')

const serializeCsvCell = (value: CsvCell): string => {
  if (value === null || value === undefined) return ''
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : ''
  const harmless = FORMULA_PREFIX.test(value) ? `'${value}` : value
  return `"${normaliseLineEndings(harmless).replaceAll('"', '""')}"`
}

/** The text of an export. Texts are quoted and can't act as formulas; numbers stay numbers. */
export const createCsv = (headers: readonly CsvCell[], rows: readonly (readonly CsvCell[])[]): string =>
  UTF8_BOM + [headers, ...rows].map(record => record.map(serializeCsvCell).join(',')).join('\r\n')
