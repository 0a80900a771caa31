/*
 * Checks the pure rules of signing in against tables of input and expected result: addresses,
 * expiry timestamps, renewal times and the projections of accounts. Nothing here needs a server or
 * a running clock, since the time and the packaged flag are passed in as arguments. The account
 * cases start from a valid sample and change one part, so a refusal can be put down to that part.
 * The last case follows a whole session to what the screens receive.
 */
import { describe, expect, it } from 'vitest'
import type { DesktopSession, VynProof } from '../identity/index.ts'
import { isSessionExpired } from '../identity/index.ts'
import { siteAccount, vynAccount } from './scripted-auth.ts'
import {
  bootstrapProjection,
  projectVynPermissions,
  toRendererSession,
  vynBootstrapProjection,
} from './session-projections.ts'
import { absoluteExpiry, serviceUrl, vynEnterpriseLoginUrl } from './session-rules.ts'
import { sessionRenewalDelay } from './session-timing.ts'

/**
 * Lets one table hold both accepted and refused input. The message of the failure is dropped, so
 * these tables prove that an address is refused but not with which sentence.
 */
const result = (run: () => unknown): unknown => {
  try {
    return run()
  } catch {
    return 'refused'
  }
}

describe('addresses', () => {
  // The first row passes through each step of normalising: blanks trimmed, host in lower case, the
  // default port dropped by URL and the trailing slashes cut. Plain http depends on the packaged
  // flag, except for loopback hosts, which a packaged app may reach too.
  it.each([
    [' https://Acme.test:443/base// ', true, 'https://acme.test/base'],
    ['https://acme.test/', true, 'https://acme.test'],
    ['http://acme.test', true, 'refused'],
    ['http://acme.test', false, 'http://acme.test'],
    ['http://[::1]:8000', true, 'http://[::1]:8000'],
    ['https://me@acme.test', true, 'refused'],
    ['https://acme.test/?', true, 'refused'],
    ['https://acme.test/#part', true, 'refused'],
    ['file:///etc', false, 'refused'],
    ['acme.test', true, 'refused'],
  ])('reads %j (packaged: %s)', (value, packaged, expected) => {
    expect(result(() => serviceUrl(value, 'No.', packaged))).toBe(expected)
  })

  // A stricter rule on top of serviceUrl: the normalised address must be exactly a workspace's
  // own, so a path, another port or a further subdomain is refused. Loopback passes only when the
  // app is not packaged, though serviceUrl alone would take it in both cases.
  it.each([
    ['https://ACME.enterprise.vyn.test:443/', true, 'https://acme.enterprise.vyn.test'],
    ['https://acme.enterprise.vyn.test/app', false, 'refused'],
    ['https://acme.enterprise.vyn.test:8443', false, 'refused'],
    ['http://acme.enterprise.vyn.test', false, 'refused'],
    ['https://a.b.enterprise.vyn.test', false, 'refused'],
    ['https://enterprise.vyn.test', false, 'refused'],
    ['https://acme.enterprise.vyn.test.evil.test', false, 'refused'],
    ['http://localhost:8000', false, 'http://localhost:8000'],
    ['http://localhost:8000', true, 'refused'],
  ])('sends a password to %s (packaged: %s): %s', (value, packaged, expected) => {
    expect(result(() => vynEnterpriseLoginUrl(value, packaged))).toBe(expected)
  })
})

// Without an offset the same text would mean another instant in another time zone. "soonZ" has the
// right ending and fails only because Date.parse can't read it.
it.each([
  ['2026-03-02T09:00:00Z', true],
  ['2026-03-02T09:00:00+02:00', true],
  ['2026-03-02T09:00:00', false],
  [' 2026-03-02T09:00:00Z', false],
  ['soonZ', false],
])('takes %j for one instant: %s', (value, accepted) => {
  expect(absoluteExpiry(value)).toBe(accepted ? value : '')
})

describe('timing', () => {
  const now = Date.parse('2026-03-02T09:00:00Z')
  const minute = 60_000
  const day = 1_440 * minute
  const at = (time: number) => new Date(now + time).toISOString()
  // No grant time is given here, so only the renewal window counts: ten days less five minutes for
  // the POS, ten days less seven for a workspace. Three minutes are already inside the POS window,
  // which gives 0 while the session is still valid. An unreadable end counts as expired and due at
  // once; a missing one means no end.
  it.each([
    ['vyn', undefined, null, false],
    ['vyn', 'nonsense', 0, true],
    ['vyn', at(0), 0, true],
    ['vyn', at(3 * minute), 0, false],
    ['vyn', at(10 * day), 10 * day - 5 * minute, false],
    ['erpnext', at(10 * day), 3 * day, false],
  ] as const)('renews a %s session that ends at %s in time', (backend, expiresAt, delay, expired) => {
    expect(sessionRenewalDelay({ backend, expiresAt }, now)).toBe(delay)
    expect(isSessionExpired({ expiresAt }, now)).toBe(expired)
  })

  // With three minutes left the window alone would say "now". Granted just now, the token has its
  // half-life in 1.5 minutes; granted a minute ago, it lives four and reaches half in one; granted
  // 57 minutes ago, it is past the half of its hour.
  it('leaves a short-lived token alone for half of its life', () => {
    const session = { backend: 'vyn', expiresAt: at(3 * minute) } as const
    expect(sessionRenewalDelay(session, now, now)).toBe(1.5 * minute)
    expect(sessionRenewalDelay(session, now, now - minute)).toBe(minute)
    expect(sessionRenewalDelay(session, now, now - 57 * minute)).toBe(0)
  })
})

describe('accounts', () => {
  const everything =
    'dashboard sales purchases customers suppliers contacts inventory inventory_history expenses projects wallet companies'
  // Comparing joined text checks the order as well: "customer.view_own" comes first in the input,
  // yet dashboard leads the result.
  it.each([
    ['*', everything],
    ['stock_report.view', 'inventory inventory_history'],
    ['customer.view_own analytics.view', 'dashboard customers contacts'],
    ['sell.create', ''],
  ])('projects the POS permissions %s', (names, projected) => {
    expect(projectVynPermissions(names.split(' ')).join(' ')).toBe(projected)
  })

  it.each([
    ['a location that is not permitted', { locations: [{ id: 3, name: 'Else' }] }],
    [
      'two locations of one id',
      {
        locations: [
          { id: 1, name: 'A' },
          { id: 1, name: 'B' },
        ],
      },
    ],
    ['an empty code', { locations: [{ id: 1, name: 'A', code: '' }] }],
    ['another business', { business: { ...vynAccount.business, id: 8 } }],
    ['an id as text', { user: { ...vynAccount.user, id: '42' } }],
    ['no name at all', { user: { ...vynAccount.user, email: '', username: ' ' } }],
  ])('refuses a POS account with %s', (_name, change) => {
    // The change replaces whole top-level parts of the sample, which is why rows that alter one
    // field of the user or business spread the rest back in.
    const read = () => vynBootstrapProjection({ ...vynAccount, ...change })
    expect(read).toThrow('Vyn returned an invalid bootstrap response.')
  })

  it.each([
    ['null', { email: null }, { capabilities: { documents: 'Read-Only' } }],
    ['left out', {}, {}],
  ])('does without an e-mail address and capabilities that are %s', (_name, more, capabilities) => {
    const { email: _, ...user } = vynAccount.user
    const { business } = vynAccount
    // With the address gone, the username "mara" takes its place. The malformed capabilities of
    // the first row and the missing ones of the second both end as undefined.
    const read = vynBootstrapProjection({ user: { ...user, ...more }, business, locations: [], ...capabilities })
    expect(read).toMatchObject({ account: { user: { email: 'mara' }, warehouses: [] }, capabilities: undefined })
  })

  // The version is refused for being the text "5", not the number 5.
  it.each([
    ['an old projection', { permission_projection_version: '5' }],
    ['another person', { user: { ...siteAccount.user, id: 'other' } }],
    ['an empty abbreviation', { companies: [{ name: 'Acme', currency: '', abbr: '' }] }],
  ])('refuses a workspace account with %s', (_name, change) => {
    // Wrapped in "message" here and passed bare in the next case, so both forms of answer are
    // read.
    const read = () => bootstrapProjection({ message: { ...siteAccount, ...change } }, siteAccount.user.id)
    expect(read).toThrow('The workspace did not return a valid Orvanta bootstrap')
  })

  it('tells the screens of the assistant but of no credential', () => {
    const account = bootstrapProjection(siteAccount, siteAccount.user.id)
    const secret: Partial<VynProof> = { access_token: 'SECRET', business_id: 0, source: 'enterprise' }
    // Each field that must stay hidden holds the same word, so one search through the serialised
    // result covers them all, nested ones included.
    const session = {
      ...account,
      provider: 'erpnext',
      backend: 'erpnext',
      authMethod: 'password',
      siteUrl: 'https://acme.test',
      token: 'SECRET',
      deviceId: 'SECRET',
      deviceRecord: 'SECRET',
      expiresAt: 'SECRET',
      vyn: secret,
    } as DesktopSession
    const shown = toRendererSession(session)
    expect(shown).toMatchObject({ vynAiAvailable: true, vynAiScope: { source: 'enterprise', businessId: 0 } })
    expect(shown).not.toHaveProperty('vynCapabilities')
    expect(JSON.stringify(shown)).not.toContain('SECRET')
    expect(toRendererSession({ ...session, vyn: undefined })).not.toHaveProperty('vynAiAvailable')
  })
})
