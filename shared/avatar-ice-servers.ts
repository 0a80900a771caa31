import { settings } from './settings.ts'

/** A server through which the avatar's video comes. */
export interface AvatarIceServer {
  urls: string[]
  username?: string
  credential?: string
}

// The page's guards rely on this too, in a page that may have replaced every function and put members into every
// prototype. So it calls only what it took when it was loaded, and reads each value once.
const { apply } = Reflect
const { exec } = RegExp.prototype
const { isArray } = Array
const { defineProperty } = Object

const matches = (pattern: RegExp, value: unknown): value is string =>
  typeof value === 'string' && apply(exec, pattern, [value]) !== null

const append = <T>(list: T[], value: T): void => {
  const property = { __proto__: null, value, configurable: true, enumerable: true, writable: true }
  defineProperty(list, list.length, property as PropertyDescriptor)
}

const address = new RegExp(
  `^(?:stun|turn)s?:(?:[a-z0-9.-]+\\.)?${settings.avatarRelayDomain.replaceAll('.', '\\.')}:(?:3478|443|5349)(?:\\?transport=(?:udp|tcp))?$`,
)
const secret = /^[!-~]{1,2048}$/

const readUrls = (value: unknown): string[] | null => {
  if (!isArray(value)) return null
  const { length } = value
  if (length < 1 || length > 4) return null
  const urls: string[] = []
  for (let at = 0; at < length; at++) {
    const url: unknown = value[at]
    if (!matches(address, url) || url.length > 300) return null
    append(urls, url)
  }
  return urls
}

const readServer = (value: unknown): AvatarIceServer | null => {
  if (typeof value !== 'object' || value === null) return null
  const { urls: given, username, credential } = value as Record<string, unknown>
  const urls = readUrls(given)
  if (!urls) return null
  if (username !== undefined && !matches(secret, username)) return null
  if (credential !== undefined && !matches(secret, credential)) return null
  for (let at = 0; at < urls.length; at++) {
    if (matches(/^turn/, urls[at]) && (username === undefined || credential === undefined)) return null
  }
  return { urls, ...(username !== undefined && { username }), ...(credential !== undefined && { credential }) }
}

/** Null unless every server is one of the relay's own. */
export const parseAvatarIceServers = (value: unknown): AvatarIceServer[] | null => {
  if (!isArray(value)) return null
  const { length } = value
  if (length < 1 || length > 4) return null
  const servers: AvatarIceServer[] = []
  for (let at = 0; at < length; at++) {
    const server = readServer(value[at])
    if (!server) return null
    append(servers, server)
  }
  return servers
}
