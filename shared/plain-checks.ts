// The tests of checks.ts that need no library. What runs before the first screen imports them from here.

export type Fields = Record<string, unknown>

/** A record: an object that is neither null nor a list. */
export const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The value when it is a record, else an empty one, so that a missing member reads as absent. */
export const fields = (value: unknown): Fields => (isRecord(value) ? value : {})

/** Every key of the record is one of these. A key without a value counts as a key. */
export const hasOnlyKeys = (value: Fields, allowed: readonly string[]): boolean =>
  Object.keys(value).every(key => allowed.includes(key))

/** The record, when it has no other keys than these; else fails with the sentence. */
export const exactObject = (value: unknown, keys: readonly string[], sentence: string): Fields => {
  if (!isRecord(value) || !hasOnlyKeys(value, keys)) throw new Error(sentence)
  return value
}

/** The text without white space at its ends; an empty one for any other value. */
export const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

/** Code points 0 to 31 and 127. */
export const hasControlCharacters = (text: string): boolean => /[\u0000-\u001f\u007f]/.test(text)

/** As `hasControlCharacters`, but for texts of several lines: tab, line feed and carriage return may stay. */
export const hasControlCharactersInLines = (text: string): boolean =>
  /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/.test(text)

/** Text of 1 to `maximum` UTF-16 units that is not blank. */
export const isNonBlankText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value.length <= maximum && value.trim() !== ''

/** The value when it is such a text, trimmed already and without control characters; else an empty text. */
export const exactText = (value: unknown, maximum: number): string =>
  isNonBlankText(value, maximum) && value === value.trim() && !hasControlCharacters(value) ? value : ''

/** At most so much of a text, never through the middle of a character: half of one is no text. */
export const beginning = (text: string, length: number): string => text.slice(0, length).replace(/[\ud800-\udbff]$/, '')

/** The value when it is a whole number from 1 to `maximum`, else 0. */
export const boundedPositiveInteger = (value: unknown, maximum: number = Number.MAX_SAFE_INTEGER): number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0 && value <= maximum ? value : 0

/** The record without the members that have no value. */
export const compact = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T

/** What a text says as JSON; undefined when it is none. */
export const parseJson = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The first text that isn't blank, trimmed, as deep as anyone would put it; else an empty one. */
export const firstTextIn = (value: unknown, depth = 50): string => {
  if (typeof value === 'string') return value.trim()
  if (typeof value !== 'object' || value === null || depth === 0) return ''
  for (const member of Object.values(value)) {
    const found = firstTextIn(member, depth - 1)
    if (found !== '') return found
  }
  return ''
}

export const unlessEmpty = <T>(list: T[] = []): T[] | undefined => (list.length > 0 ? list : undefined)

export const allDifferent = (values: readonly unknown[]): boolean => new Set(values).size === values.length

export const UUID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i
export const isUuid = (value: unknown): value is string => typeof value === 'string' && UUID_PATTERN.test(value)
export const UUID_V4_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** A calendar date as YYYY-MM-DD that exists: 2026-02-30 and the year 0000 do not. */
export const isIsoDate = (value: unknown): value is string => {
  if (typeof value !== 'string' || !/^(?!0000)\d{4}-\d{2}-\d{2}$/.test(value)) return false
  const time = Date.parse(`${value}T00:00:00Z`)
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(value)
}

/** As the screens and the headers of mails write them. */
export const months = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
const ISO_DATE_TIME = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?) ?(?:(Z)|([+-]\d{2}):?(\d{2}))?)?$/
const MAIL_DATE_TIME =
  /^(?:[A-Z][a-z]{2}, +)?(\d{1,2}) ([A-Z][a-z]{2}) (\d{4}) (\d{2}:\d{2}(?::\d{2})?) (?:([A-Z]{1,3})|([+-]\d{2})(\d{2}))(?: \([^()]*\))?$/
/** The only zones that a mail header may name, with the hours by which they differ from UTC. */
const ZONES: Readonly<Record<string, string>> = {
  ...{ GMT: 'Z', UT: 'Z', UTC: 'Z', Z: 'Z', EDT: '-04:00', EST: '-05:00', CDT: '-05:00', CST: '-06:00' },
  ...{ MDT: '-06:00', MST: '-07:00', PDT: '-07:00', PST: '-08:00' },
}

/**
 * The milliseconds of a date, with or without its time, as ISO 8601 or a mail header writes it; NaN for anything else,
 * days that no calendar has included. The language's own reader takes "chat 5" for a date.
 */
export const dateTimeMs = (text: string): number => {
  const [, mailDay = '', month = '', year, mailTime, zoneName = '', mailHours, mailMinutes] =
    MAIL_DATE_TIME.exec(text) ?? []
  if (year !== undefined) {
    const number = String(months.indexOf(month) + 1).padStart(2, '0')
    const zone = mailHours === undefined ? ZONES[zoneName] : `${mailHours}:${mailMinutes}`
    return dateTimeMs(`${year}-${number}-${mailDay.padStart(2, '0')}T${mailTime}${zone}`)
  }
  const [, day, time, utc, hours, minutes] = ISO_DATE_TIME.exec(text) ?? []
  if (!isIsoDate(day)) return Number.NaN
  return Date.parse(time === undefined ? day : `${day}T${time}${utc ?? (hours ? `${hours}:${minutes}` : '')}`)
}
