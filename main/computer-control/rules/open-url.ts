import { truncate } from './truncate.ts'

type CheckedUrl = { ok: true; url: string } | { ok: false; reason: string }

const MAX_URL = 2_048

/** Names that a local network gives to its machines. The parser has made every numeric address a dotted one. */
const PRIVATE_HOST = /^(localhost|.*\.(localhost|local|internal|home|lan))$/
const IP_ADDRESS = /^(\d{1,3}(\.\d{1,3}){3}|\[.*\])$/

const refuse = (reason: string): CheckedUrl => ({ ok: false, reason })

/** Lets only addresses through that anyone on the internet could open, and gives them as the browser will read them. */
export const validateOpenUrl = (value: unknown): CheckedUrl => {
  if (typeof value !== 'string') return refuse('The address is missing.')
  const text = value.trim()
  if (text === '' || text.length > MAX_URL) return refuse('The address is empty or too long.')
  if (/\s/.test(text)) return refuse('The address contains spaces.')
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(text)?.[1]?.toLowerCase()
  if (scheme === undefined) return refuse('The address has no scheme; only https addresses can be opened.')
  if (scheme !== 'https') return refuse(`Only https addresses can be opened, not ${scheme}.`)
  if (!URL.canParse(text)) return refuse('The address is not a valid web address.')
  const url = new URL(text)
  if (url.username !== '' || url.password !== '')
    return refuse('Addresses with a user name or password are not opened.')
  // "localhost." is the same machine as "localhost".
  const host = url.hostname.toLowerCase().replace(/\.$/, '')
  if (host === '' || !(host.includes('.') || host.startsWith('[')))
    return refuse('The address has no public host name.')
  if (IP_ADDRESS.test(host) || PRIVATE_HOST.test(host))
    return refuse('Addresses on the local network or given as IP numbers are not opened.')
  if (url.port !== '') return refuse('Only the standard https port is opened.')
  return { ok: true, url: url.href }
}

const MAX_SHOWN = 120

/** The address for the person to judge. Its end may be missing, its host never. */
export const shownUrl = (address: string): string =>
  truncate(address, Math.max(MAX_SHOWN, new URL(address).origin.length + 2))
