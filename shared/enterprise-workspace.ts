// Where enterprise workspaces live: each is one label below one domain. The sign-in page turns what a person typed
// into an address with these rules, and the main process accepts no other.

import { settings } from './settings.ts'

export const VYN_ENTERPRISE_DOMAIN: string = settings.enterpriseDomain

/** One DNS label. */
const SUBDOMAIN_PATTERN = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/

const withoutApex = (host: string): string => {
  if (host === VYN_ENTERPRISE_DOMAIN) return ''
  const suffix = `.${VYN_ENTERPRISE_DOMAIN}`
  return host.endsWith(suffix) ? host.slice(0, -suffix.length) : host
}

/** The workspace's label out of a name, a host or a whole address. The result may still be no valid label. */
const normalizeVynSubdomain = (value: string): string =>
  withoutApex(
    value
      .trim()
      .toLowerCase()
      .replace(/^[a-z][a-z0-9+.-]*:\/\//, '')
      .replace(/[/?#].*$/s, '')
      .replace(/\.+$/, ''),
  )

/** The workspace's HTTPS address, or null when the value names none. */
export const vynEnterpriseSiteUrl = (value: string): string | null => {
  const label = normalizeVynSubdomain(value)
  return SUBDOMAIN_PATTERN.test(label) ? `https://${label}.${VYN_ENTERPRISE_DOMAIN}` : null
}
