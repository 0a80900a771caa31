/*
 * Checks how an address becomes a file below the bundle's folder, what is answered for it, and how
 * other responses get the policy. The path cases touch no disk, and the Windows ones pass in
 * `win32`, so they don't need that system. The served cases read a temporary folder with one page,
 * through the answer function that a fake `serve` stores in `respond`.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, win32 } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import type { ScreenRequest, ScreenResponse } from '../../platform/index.ts'
import { RENDERER_CSP, registerRendererProtocol, resolveBundlePath, withPolicy } from './bundle.ts'

describe('the file behind an address', () => {
  // `/../../etc/passwd` normalizes to `/etc/passwd`, loses its leading slash and lands below
  // `/app`. `../secret` keeps its `..`, resolves to `/secret` and is refused. `%zz` can't be
  // decoded, and `%00` yields a null character.
  it.each([
    ['/', '/app/index.html'],
    ['/assets/a.js', '/app/assets/a.js'],
    ['/a/../b.js', '/app/b.js'],
    ['/../../etc/passwd', '/app/etc/passwd'],
    ['/%2e%2e/%2e%2e/etc/passwd', '/app/etc/passwd'],
    ['/..%2f..%2fetc%2fpasswd', '/app/etc/passwd'],
    ['../secret', null],
    ['/%zz', null],
    ['/a%00.js', null],
  ])('%s is %s', (path, expected) => {
    expect(resolveBundlePath('/app', path)).toBe(expected)
  })

  // Once its leading slash is gone, `D:/secret` names another drive, and `resolve` leaves the
  // root.
  it.each([
    ['/assets/a.js', 'C:\\app\\assets\\a.js'],
    ['/..%5c..%5cwindows', 'C:\\app\\windows'],
    ['/D:/secret', null],
  ])('on Windows %s is %s', (path, expected) => {
    expect(resolveBundlePath('C:\\app', path, win32)).toBe(expected)
  })
})

describe('the served screens', () => {
  let folder: string
  let respond: (request: ScreenRequest) => Promise<ScreenResponse>
  const log = vi.fn()

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'orvanta-bundle-'))
    await writeFile(join(folder, 'index.html'), '<p>Hello')
    registerRendererProtocol(
      {
        registerScheme() {},
        rewriteHeaders: () => () => {},
        serve(_scheme, answer) {
          respond = answer
          return () => {}
        },
      },
      folder,
      log,
    )
  })
  afterAll(() => rm(folder, { recursive: true }))

  it('come with their policy', async () => {
    // This address has an empty path, which falls back to `index.html`.
    const response = await respond({ url: 'app://bundle' })
    expect(response.status).toBe(200)
    expect(response.headers).toEqual({
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': RENDERER_CSP,
      'X-Content-Type-Options': 'nosniff',
    })
    expect(String(response.body)).toBe('<p>Hello')
  })

  it.each([
    ['app://elsewhere/index.html', 404, 'Not found'],
    ['app://bundle/missing.js', 404, 'Not found'],
    ['app://bundle/%00', 403, 'Forbidden'],
  ])('%s answers %i', async (url, status, body) => {
    expect(await respond({ url })).toMatchObject({ status, body, headers: { 'Content-Type': 'text/plain' } })
  })

  it('tells the log which file was missing', async () => {
    log.mockClear()
    // The query isn't part of `pathname`, so `?x` stays out of the log.
    await respond({ url: 'app://bundle/missing.js?x' })
    expect(log).toHaveBeenCalledWith('warn', 'Orvanta renderer asset could not be served', {
      pathname: '/missing.js',
      name: 'Error',
    })
  })
})

it('puts every other response under the policy, whatever it brought', () => {
  // The lower-case name must be replaced too, or two policies would stand side by side.
  const headers = { 'content-security-policy': 'none', 'X-Other': '1' }
  expect(withPolicy('app://bundle/', headers)).toBe(headers)
  expect(withPolicy('http://localhost:5173/', headers)).toEqual({
    'X-Other': '1',
    'Content-Security-Policy': RENDERER_CSP,
  })
})
