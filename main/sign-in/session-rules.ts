// The rules by which signing in and the session judge what people type and what servers answer. What any feature may
// need of them stands in shared/checks.ts.

import { exactText, hasControlCharacters, isNonBlankText } from '../../shared/checks.ts'
import { vynEnterpriseSiteUrl } from '../../shared/enterprise-workspace.ts'
import type { QrServerStatus, SessionProvider, TwoFactorMethod } from '../../shared/session.ts'
import { settings } from '../../shared/settings.ts'

const MINUTE = 60_000

export const CURRENT_PERMISSION_PROJECTION_VERSION = 5

export const VYN_PROVIDERS: readonly SessionProvider[] = ['vyn', 'qr', 'google', 'apple']
export const TWO_FACTOR_METHODS = ['authenticator', 'email', 'sms', 'whatsapp'] as const satisfies TwoFactorMethod[]
export const vynQrStatuses = [
  'pending',
  'approved',
  'denied',
  'expired',
  'cancelled',
  'consumed',
] as const satisfies QrServerStatus[]

const DEVICE_BEARER_PATTERN = new RegExp(`^${settings.deviceTokenPrefix}[A-Za-z0-9_-]{64}$`)
export const VYN_SECRET_PATTERN = /^[A-Za-z0-9_-]{40,256}$/
export const QR_DEVICE_TOKEN_PATTERN = /^[A-Za-z0-9_-]{64}$/
const VYN_ACCESS_TOKEN_MAXIMUM = 8_192
export const VYN_REFRESH_TOKEN_MAXIMUM_SECONDS = 315_360_000
export const ENTERPRISE_ASSERTION_MAXIMUM = 32_768
export const ENTERPRISE_ASSERTION_MAX_LIFETIME_MS = 15 * MINUTE

export const boundedAccessToken = (value: unknown): string => exactText(value, VYN_ACCESS_TOKEN_MAXIMUM)

/** The value when it is exact text of that shape, else an empty text. */
export const matching = (value: unknown, maximum: number, pattern: RegExp): string => {
  const text = exactText(value, maximum)
  return pattern.test(text) ? text : ''
}

export const deviceBearer = (value: unknown): string =>
  typeof value === 'string' && DEVICE_BEARER_PATTERN.test(value) ? value : ''

/** The timestamp as it came when it names one instant, whatever the reader's time zone; else an empty text. */
export const absoluteExpiry = (value: unknown): string =>
  isNonBlankText(value, 80) &&
  value === value.trim() &&
  /(?:Z|[+-]\d{2}:\d{2})$/i.test(value) &&
  !Number.isNaN(Date.parse(value))
    ? value
    : ''

export const futureAbsoluteExpiry = (value: unknown, now: number): string => {
  const expiry = absoluteExpiry(value)
  return Date.parse(expiry) > now ? expiry : ''
}

/** One field of a sign-in form. Fails with a sentence that begins with the label. */
export const loginText = (value: unknown, label: string, maximum: number, trim: boolean): string => {
  if (typeof value !== 'string' || value.length > maximum || hasControlCharacters(value))
    throw new Error(`${label} is invalid.`)
  const text = trim ? value.trim() : value
  if (text === '') throw new Error(`${label} is required.`)
  return text
}

// --- Addresses of servers ---

const LOOPBACK_HOSTS: readonly string[] = ['localhost', '127.0.0.1', '[::1]']

export const parseUrl = (value: string): URL | null => (URL.canParse(value) ? new URL(value) : null)

/** A server's address in its one normal form; fails with the caller's sentence. */
export const serviceUrl = (value: unknown, message: string, packaged: boolean): string => {
  if (!isNonBlankText(value, 2_048) || hasControlCharacters(value)) throw new Error(message)
  const url = parseUrl(value.trim())
  const safe =
    url?.protocol === 'https:' || (url?.protocol === 'http:' && (!packaged || LOOPBACK_HOSTS.includes(url.hostname)))
  // An empty query or fragment leaves its mark in the address alone.
  if (!url || !safe || url.username !== '' || url.password !== '' || /[?#]/.test(url.href)) throw new Error(message)
  url.pathname = url.pathname.replace(/\/+$/, '')
  return url.href.replace(/\/$/, '')
}

export const erpNextSiteUrl = (value: unknown, packaged: boolean): string =>
  serviceUrl(value, 'Enter a valid workspace address.', packaged)

/** The only addresses that a workspace's password may be sent to. */
export const vynEnterpriseLoginUrl = (value: unknown, packaged: boolean): string => {
  const url = erpNextSiteUrl(value, packaged)
  if (vynEnterpriseSiteUrl(url) === url || (!packaged && LOOPBACK_HOSTS.includes(new URL(url).hostname))) return url
  throw new Error('Enter a valid Vyn Enterprise workspace.')
}

/** What a check gives, or null where it fails. */
export const orNull = <T>(check: () => T): T | null => {
  try {
    return check()
  } catch {
    return null
  }
}
