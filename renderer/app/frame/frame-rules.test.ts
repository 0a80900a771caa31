/*
 * Pins down the rules around the pages: which navigation entries and create actions a session
 * gets, which entry is marked, how a page is headed and which list lies behind it. It also covers
 * the query keys an event makes stale, and how names and avatar addresses are formed. Most cases
 * are tables of input and expected result, so a new rule usually needs just a new row.
 */
import { describe, expect, it } from 'vitest'
import type { RendererSession } from '../../../shared/session.ts'
import { eventQueryKeys, scopeToQueries } from '../../shell/cache-scopes.ts'
import { avatarUrl, displayName, initialFrom, initialsFrom } from '../../shell/index.ts'
import { erpnextSession, vynSession } from '../../shell/sessions.fixture.ts'
import { navigationEntries } from '../page-table.tsx'
import { rightsOf } from '../rights.ts'
import { isActivePath } from './nav-link.tsx'
import { pageBehind, pageHeading } from './page-places.ts'
import { paletteActions } from './palette-actions.ts'

/**
 * The second argument is the same for every session, so differences between the results come from
 * the session alone.
 */
const rights = (session: RendererSession) =>
  rightsOf(session, { enabled: true, write: true, resolved: true, reason: '' })
const labels = (session: RendererSession) => navigationEntries(rights(session)).map(({ label }) => label)

describe('navigation', () => {
  it('offers each back end what it has', () => {
    // One string in the order of the sidebar, so the comparison below also fails when entries swap
    // places. Splitting it at spaces works because each label is a single word.
    const all =
      'Dashboard Activity Sales Reports Purchases Expenses Projects Wallet Inventory Contacts Files Approvals Settings Outbox'
    const withoutVyn = ['Activity', 'Reports', 'Approvals']
    expect(labels(erpnextSession()).join(' ')).toBe(all)
    expect(labels(vynSession())).toEqual(all.split(' ').filter(label => !withoutVyn.includes(label)))
    expect(labels(erpnextSession({ permissions: [], vynAiAvailable: undefined }))).toEqual(['Files', 'Approvals'])
    const created = (session: RendererSession) =>
      paletteActions(rights(session), () => undefined).map(({ label }) => label)
    expect(created(vynSession())).toEqual(['New sales invoice', 'New product', 'New Vyn AI chat'])
    expect(created(erpnextSession())).toHaveLength(6)
    expect(created(erpnextSession({ permissions: ['contacts'], vynAiAvailable: undefined }))).toEqual([])
  })

  it.each([
    [['suppliers'], '/contacts/suppliers'],
    [['contacts'], '/contacts/customers'],
  ])('leads with %j to %s', (permissions, path) => {
    const entries = navigationEntries(rights(erpnextSession({ permissions })))
    expect(entries.find(({ label }) => label === 'Contacts')?.to).toBe(path)
  })

  // Joining the marked labels also proves that no two are marked at once: a second one would give
  // “Sales,Reports”. The path /salesman begins with the letters of /sales but doesn't lie below
  // it, so nothing is marked.
  it.each([
    ['/', 'Dashboard'],
    ['/activity', 'Activity'],
    ['/sales/INV-1', 'Sales'],
    ['/sales/reports/salespeople', 'Reports'],
    ['/settings/connections', 'Settings'],
    ['/salesman', ''],
  ])('marks at %s: %s', (path, label) => {
    const marked = navigationEntries(rights(erpnextSession())).filter(entry => isActivePath(path, entry))
    expect(marked.map(entry => entry.label).join()).toBe(label)
  })
})

// Undefined means that no heading is given for the path, as for a sales record, while its edit
// page has one. The last row guards the lookup: `constructor` is a name plain objects inherit, and
// it must end at the general title.
it.each([
  ['/', undefined],
  ['/sales/new', 'Sales'],
  ['/sales/new/customer/C-1', 'Sales'],
  ['/sales/INV-1/edit', 'Sales'],
  ['/sales/INV-1', undefined],
  ['/sales/reports/products', undefined],
  ['/purchases/P-1', undefined],
  ['/inventory/I-1', 'Inventory'],
  ['/contacts/customers', undefined],
  ['/native-approvals', undefined],
  ['/vyn-ai/customizations', undefined],
  ['/settings/background-ai', 'Companies'],
  ['/settings/connections', 'Connections'],
  ['/constructor', 'Orvanta'],
])('heads %s with %s', (path, title) => {
  expect(pageHeading(path)?.[0]).toBe(title)
})

// A record leads to its list, and a path that isn't laid over a list comes back unchanged. So
// `new` must not be taken for the name of a sale, nor `connections` for that of a company.
it.each([
  ['/sales/INV-1', '/sales/invoices'],
  ['/contacts/supplier/S-1', '/contacts/suppliers'],
  ['/contacts/supplier/S-1/full', '/contacts/supplier/S-1/full'],
  ['/expenses/E-1', '/expenses'],
  ['/settings/North%20Wind', '/settings'],
  ['/settings/connections', '/settings/connections'],
  ['/sales/new', '/sales/new'],
])('finds %s over %s', (path, list) => {
  expect(pageBehind(path)).toBe(list)
})

describe('what an event makes stale', () => {
  const keys = (invalidate: string[], domain: string) =>
    eventQueryKeys({ invalidate, domain }).map(prefix => prefix.join('/'))
  const row = (scope: keyof typeof scopeToQueries) => scopeToQueries[scope].map(prefix => prefix.join('/'))

  it('names each key once, at its first place', () => {
    expect(keys([], 'customers')).toEqual(row('customers'))
    // Sales is both the domain and a listed scope, yet its keys appear once. Files adds no key
    // here, and `toString`, which plain objects inherit, must not be taken for a scope.
    expect(keys(['sales', 'dashboard', 'files', 'toString'], 'sales')).toEqual([...row('sales'), 'dashboard'])
    const all = keys(['files', 'all'], 'sales')
    expect(all).toEqual([
      ...new Set(Object.values(scopeToQueries).flatMap(rows => rows.map(prefix => prefix.join('/')))),
    ])
    // The list above is built from the table itself and would shrink along with it. The fixed
    // number notices a key that was added or lost.
    expect(all).toHaveLength(30)
  })
})

describe('names', () => {
  // These calls run while the table is built, before any of its tests. The script letter 𝒜 takes
  // two UTF-16 units, so cutting off the first unit would leave half a character.
  it.each([
    [initialsFrom('  north   wind trading '), 'NW'],
    [initialsFrom(''), 'OV'],
    [initialsFrom(undefined, 'X'), 'X'],
    [initialFrom('  '), '?'],
    [initialFrom('élan'), 'É'],
    [initialFrom('𝒜bc'), '𝒜'],
    [displayName(' Ada '), 'Ada'],
    [displayName(''), 'Unnamed'],
    [avatarUrl('/files/a.png', 'https://north.test'), 'https://north.test/files/a.png'],
    [avatarUrl('http://north.test/a.png', 'https://north.test'), ''],
    [avatarUrl('/files/a.png', ''), ''],
    [avatarUrl('DATA:image/png;base64,AA', ''), 'DATA:image/png;base64,AA'],
    [avatarUrl('javascript:alert(1)', 'https://north.test'), ''],
  ])('gives %s', (given, expected) => {
    expect(given).toBe(expected)
  })
})
