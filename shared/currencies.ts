// Minor units of the ISO 4217 list. Node.js and Chromium each carry a list of their own, and the two disagree.

const minorUnits: Record<string, number> = {}
const list: [digits: number, codes: string][] = [
  [0, 'BIF CLP DJF GNF ISK JPY KMF KRW PYG RWF UGX UYI VND VUV XAF XOF XPF'],
  [3, 'BHD IQD JOD KWD LYD OMR TND'],
  [4, 'CLF UYW'],
]
for (const [digits, codes] of list) for (const code of codes.split(' ')) minorUnits[code] = digits

/** How many fraction digits amounts in this currency have; 2 for a code that the list doesn't name. */
export const currencyFractionDigits = (currency: unknown): number =>
  typeof currency === 'string' ? (minorUnits[currency.trim().toUpperCase()] ?? 2) : 2
