/*
 * Checks how environment variables, the store and packaged flags and the version turn into a
 * configuration. Two helpers build a reader and call it once: one returns the whole configuration,
 * the other reduces its sign-in methods to a string of the names that are on. The tests for
 * refused lists and for repeated reading make a reader of their own instead, because they need to
 * call the same one more than once.
 */
import { describe, expect, it } from 'vitest'
import { assertAuthProviderEnabled, createConfigReader, effectiveReleaseChannel } from './config.ts'

const config = (environment: Record<string, string | undefined> = {}, storeBuild = false) =>
  createConfigReader({ environment, storeBuild, packaged: true, version: '1.2.3' })()

/**
 * Names come out in the order of the configuration's keys, not of the list, and once each: 'vyn ,
 * qr,vyn' gives 'erpnext vyn qr'.
 */
const offered = (environment: Record<string, string>, storeBuild = false) =>
  Object.entries(config(environment, storeBuild).authProviders)
    .filter(([, on]) => on)
    .map(([name]) => name)
    .join(' ')

describe('sign-in methods', () => {
  // Only the exact value '1' turns browser sign-in off, so 'true' leaves google on. A blank list
  // counts as none and gives the defaults.
  it.each([
    [{}, 'erpnext vyn qr'],
    [{ ORVANTA_AUTH_PROVIDERS: '  ' }, 'erpnext vyn qr'],
    [{ ORVANTA_AUTH_PROVIDERS: 'vyn' }, 'erpnext vyn'],
    [{ ORVANTA_AUTH_PROVIDERS: 'erpnext' }, 'erpnext'],
    [{ ORVANTA_AUTH_PROVIDERS: 'vyn , qr,vyn' }, 'erpnext vyn qr'],
    [{ ORVANTA_AUTH_PROVIDERS: 'vyn,google,apple' }, 'erpnext vyn google apple'],
    [{ ORVANTA_AUTH_PROVIDERS: 'vyn,google,apple', ORVANTA_DISABLE_OAUTH: '1' }, 'erpnext vyn'],
    [{ ORVANTA_AUTH_PROVIDERS: 'vyn,google', ORVANTA_DISABLE_OAUTH: 'true' }, 'erpnext vyn google'],
  ])('%j offers %s', (environment, expected) => {
    expect(offered(environment as Record<string, string>)).toBe(expected)
  })

  it('leaves browser sign-in out of a store build', () => {
    expect(offered({ ORVANTA_AUTH_PROVIDERS: 'vyn,google,apple' }, true)).toBe('erpnext vyn')
    expect(config({}, true)).toMatchObject({ isMas: true, accountCreationOffered: false })
  })

  it.each(['vyn,,qr', 'vyn,', 'VYN', 'vyn,constructor'])('refuses the list %j at every reading', list => {
    const read = createConfigReader({
      environment: { ORVANTA_AUTH_PROVIDERS: list },
      storeBuild: false,
      packaged: true,
      version: '1.0.0',
    })
    // The second round shows that a failed reading leaves nothing behind that would let the next
    // one pass.
    for (let attempt = 0; attempt < 2; attempt++)
      expect(read).toThrow(
        'ORVANTA_AUTH_PROVIDERS must be a comma-separated list containing only: erpnext, vyn, qr, google, apple.',
      )
  })

  it('tells an unknown method from one that is off', () => {
    const { authProviders } = config()
    expect(() => assertAuthProviderEnabled('google', ['erpnext', 'vyn'], authProviders)).toThrow('Unsupported')
    // As a property key this array would turn into 'vyn', so only a strict comparison refuses it.
    expect(() => assertAuthProviderEnabled(['vyn'], ['vyn'], authProviders)).toThrow('Unsupported')
    expect(() => assertAuthProviderEnabled('google', ['google'], authProviders)).toThrow('is not enabled')
    expect(() => assertAuthProviderEnabled('vyn', ['vyn'], authProviders)).not.toThrow()
  })
})

it('reads the environment anew each time and normalises the addresses', () => {
  const environment: Record<string, string | undefined> = { ORVANTA_ENV: '', ORVANTA_VYN_URL: ' https://a.test// ' }
  const read = createConfigReader({ environment, storeBuild: false, packaged: false, version: '1.0.0' })
  const first = read()
  expect(first).toMatchObject({ environment: 'development', vynUrl: 'https://a.test' })
  expect(first.vynApiUrl).not.toContain('a.test')
  // The reader holds this same object, so the change shows without making a new reader.
  environment.ORVANTA_ENV = 'staging'
  expect(read().environment).toBe('staging')
})

// An explicit 'Beta' isn't recognised because of its capital, so the packaged flag and the version
// decide.
it.each([
  ['beta', false, '1.0.0', 'beta'],
  ['Beta', true, '1.0.0', 'stable'],
  [undefined, false, '1.0.0-beta.1', 'development'],
  [undefined, true, '1.20.0-beta.2', 'beta'],
  [undefined, true, '1.20.0-BETA', 'beta'],
  [undefined, true, '1.20.0-beta2', 'stable'],
  [undefined, true, '1.20.0-rc.1', 'stable'],
])('channel of %s, packaged %s, %s is %s', (explicit, packaged, version, expected) => {
  expect(effectiveReleaseChannel(explicit, packaged, version)).toBe(expected)
})
