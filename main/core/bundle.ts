import { readFileSync } from 'node:fs'
import nodePath from 'node:path'
import type { ScreenResponse, Screens } from '../../platform/index.ts'
import { errorName, type Log } from './log.ts'

export const RENDERER_SCHEME = 'app'
const RENDERER_HOST = 'bundle'
export const RENDERER_ENTRY = `${RENDERER_SCHEME}://${RENDERER_HOST}/index.html`
export const RENDERER_CSP =
  "default-src 'self'; img-src 'self' data: https:; style-src 'self' 'unsafe-inline'; font-src 'self'; " +
  "connect-src 'self'; object-src 'none'; frame-src 'none'; base-uri 'none'; form-action 'none'"

const POLICY_HEADER = 'Content-Security-Policy'

const contentTypes: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

/** The file below the root that an address path names; null when there can be none. */
export const resolveBundlePath = (
  root: string,
  path: string,
  { normalize, resolve, sep }: Pick<typeof nodePath, 'normalize' | 'resolve' | 'sep'> = nodePath,
): string | null => {
  let decoded: string
  try {
    decoded = decodeURIComponent(path)
  } catch {
    return null
  }
  if (decoded.includes('\0')) return null
  const relative = normalize(decoded).replace(/^[/\\]+/, '') || 'index.html'
  const file = resolve(root, relative)
  return file === root || file.startsWith(root + sep) ? file : null
}

const refusal = (status: number, body: string): ScreenResponse => ({
  status,
  headers: { 'Content-Type': 'text/plain' },
  body,
})

/** Serves the screens from their folder, each file with the policy that keeps the page to itself. */
export const registerRendererProtocol = (screens: Screens, folder: string, log: Log): void => {
  const root = nodePath.resolve(folder)
  screens.serve(RENDERER_SCHEME, async request => {
    const { host, pathname } = new URL(request.url)
    if (host !== RENDERER_HOST) return refusal(404, 'Not found')
    const file = resolveBundlePath(root, pathname || '/')
    if (file === null) return refusal(403, 'Forbidden')
    try {
      return {
        status: 200,
        statusText: 'OK',
        headers: {
          'Content-Type': contentTypes[nodePath.extname(file).toLowerCase()] ?? 'application/octet-stream',
          [POLICY_HEADER]: RENDERER_CSP,
          'X-Content-Type-Options': 'nosniff',
        },
        // Small files that the first picture waits for: the ways to and from another thread would take longest.
        body: readFileSync(file),
      }
    } catch (failure) {
      log('warn', 'Orvanta renderer asset could not be served', { pathname, name: errorName(failure) })
      return refusal(404, 'Not found')
    }
  })
}

/** Whatever a page receives from elsewhere, a development server for one, comes under the same policy. */
export const withPolicy = (url: string, headers: Record<string, string>): Record<string, string> => {
  if (url.startsWith(`${RENDERER_SCHEME}://`)) return headers
  const others = Object.entries(headers).filter(([name]) => name.toLowerCase() !== POLICY_HEADER.toLowerCase())
  return { ...Object.fromEntries(others), [POLICY_HEADER]: RENDERER_CSP }
}
