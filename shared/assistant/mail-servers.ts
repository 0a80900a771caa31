// How the servers of a mailbox are written.

import { exactText } from '../checks.ts'
import { MAX_VYN_AI_EMAIL_LENGTH, MAX_VYN_AI_HOSTNAME_LENGTH } from './limits.ts'

const securityNames = {
  ssl: 'ssl',
  tls: 'ssl',
  'ssl/tls': 'ssl',
  starttls: 'starttls',
  none: 'none',
  plain: 'none',
} as const

export type VynAiMailSecurity = (typeof securityNames)[keyof typeof securityNames]

/** The trimmed text; null when it is empty, too long or has control characters. */
export const boundedVynAiText = (value: unknown, maximum: number): string | null =>
  (typeof value === 'string' && exactText(value.trim(), maximum)) || null

/** Labels between single dots, which an IPv4 address has too. */
export const isVynAiHostname = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= MAX_VYN_AI_HOSTNAME_LENGTH &&
  value.split('.').every(label => /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/i.test(label))

export const isVynAiEmailAddress = (value: unknown): value is string =>
  exactText(value, MAX_VYN_AI_EMAIL_LENGTH) !== '' && /^[^\s@]{1,64}@[^\s@]*\.[^\s@.]{2,}$/.test(value as string)

/** A number, or up to five digits. */
export const normalizeVynAiMailPort = (value: unknown): number | null => {
  const port = typeof value === 'string' && /^\d{1,5}$/.test(value.trim()) ? Number(value) : value
  return typeof port === 'number' && Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : null
}

export const normalizeVynAiMailSecurity = (value: unknown): VynAiMailSecurity | null => {
  const name = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return Object.hasOwn(securityNames, name) ? securityNames[name as keyof typeof securityNames] : null
}
