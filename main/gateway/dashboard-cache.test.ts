/*
 * Exercises `DashboardCache` on a real file in a temporary folder, with the vault of a memory
 * platform and a clock set by hand. `setUp` builds the cache and collects the reasons of its log
 * calls, and `snapshotOf` builds what is written. The folder is made anew for each test, while
 * `setUp` may run twice within one: the second cache then finds the first one's file but holds
 * another vault.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import type { DashboardFilters, DashboardSnapshot } from '../../shared/dashboard.ts'
import { StateFile } from '../core/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { siteSession } from '../identity/scripted-sessions.ts'
import { DashboardCache } from './dashboard-cache.ts'
import { vynDashboardSnapshot } from './vyn/dashboard/snapshot.ts'

const march: DashboardFilters = { preset: 'last_month', from: '2026-03-01', to: '2026-03-31' }
const session = { ...siteSession, warehouses: [{ name: 'Quay', company: 'Acme' }] }
const other = { ...session, user: { ...session.user, id: 'bo@acme.test' } }

const snapshotOf = (filters: DashboardFilters, more: object = {}): DashboardSnapshot => ({
  ...vynDashboardSnapshot({ generated_at: '2026-04-01T10:00:00Z' }, filters, 'EUR'),
  ...more,
})

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-dashboards-'))
})
afterEach(() => rm(folder, { recursive: true }))

const setUp = () => {
  const platform = createMemoryPlatform()
  const clock = new ManualClock()
  const reasons: unknown[] = []
  const path = join(folder, 'dashboards.json')
  const cache = new DashboardCache({
    file: new StateFile(path),
    vault: platform.vault,
    clock,
    log: (_level, _message, context) => reasons.push(context?.reason),
  })
  return { cache, clock, path, platform, reasons }
}

it('gives each user the dashboard of the same filters, as soon as it was written', async () => {
  const { cache, clock, path } = setUp()
  const all = snapshotOf(march, { later: 'kept' })
  const shop = snapshotOf({ ...march, company: 'Acme', warehouse: 'Quay' })
  // Neither write is awaited before the read, which must see the dashboard all the same. The
  // filters asked for stand in another order and have an empty company, and still match those
  // stored without one.
  const writes = [cache.write(session, all), cache.write(session, shop)]
  expect(await cache.read(session, { to: march.to, from: march.from, preset: march.preset, company: '' })).toEqual({
    schemaVersion: 1,
    cachedAt: new Date(clock.now()).toISOString(),
    snapshot: all,
  })
  await Promise.all(writes)
  const { warehouse = '', company = '', ...period } = shop.filters
  expect((await cache.read(session, { warehouse, company, ...period }))?.snapshot).toEqual(shop)
  // Neither stored dashboard fits: one has no company, the other a warehouse as well.
  expect(await cache.read(session, { ...march, company })).toBeNull()
  expect(await cache.read(session, { ...march, preset: 'custom' })).toBeNull()
  expect(await cache.read(other, march)).toBeNull()
  expect(await readFile(path, 'utf8')).not.toMatch(/Acme|acme|march|last_month/)
  expect(await readdir(folder)).toEqual(['dashboards.json'])
})

it('keeps the 48 that were written last', async () => {
  const { cache } = setUp()
  const filters = Array.from({ length: 49 }, (_, shift) => ({ ...march, shift: shift + 1 }))
  const [first = march, second = march, ...others] = filters
  // Writing the first again makes the second the oldest. With 46 more there are 48, and all fit;
  // the 49th then pushes the second out. Having just been read doesn't save it, since the order of
  // writing counts.
  for (const one of [first, second, first]) await cache.write(session, snapshotOf(one))
  for (const one of others.slice(0, -1)) await cache.write(session, snapshotOf(one))
  expect(await cache.read(session, second)).not.toBeNull()
  await cache.write(session, snapshotOf(others.at(-1) ?? march))
  expect(await cache.read(session, second)).toBeNull()
  expect(await cache.read(session, first)).not.toBeNull()
})

it('finds nothing after a change of rights, and removes everything of a user alone', async () => {
  const { cache } = setUp()
  const promoted = { ...session, permissions: ['dashboard', 'sales', 'wallet'] }
  // Order, repetition and token make no difference: the rights as a set decide.
  const reordered = { ...session, permissions: ['sales', 'dashboard', 'sales'], token: 'renewed' }
  const elsewhere = { ...session, siteUrl: 'https://other.test' }
  await cache.write(session, snapshotOf(march))
  expect(await cache.read(promoted, march)).toBeNull()
  expect(await cache.read(reordered, march)).not.toBeNull()
  for (const one of [promoted, other, elsewhere]) await cache.write(one, snapshotOf(march))

  const siteUrl = 'https://ACME.test/'
  // Other case, a closing slash and an empty list of rights still name the same user of the same
  // site, so both of that user's entries go, whatever rights they were written under.
  await cache.clear({ ...session, siteUrl, permissions: [], user: { ...session.user, id: 'ADA@acme.test' } })
  const left = await Promise.all([session, promoted, other, elsewhere].map(one => cache.read(one, march)))
  expect(left.map(one => one !== null)).toEqual([false, false, true, true])
})

describe('a file that can’t be read', () => {
  // The first two spoil the version or the JSON itself and are reported as damaged. The third puts
  // eight other characters of valid base64 at the end, so the file still parses but can't be
  // decrypted.
  it.each<[string, unknown[], (text: string) => string]>([
    ['of an earlier form', ['damaged'], text => text.replace('"schemaVersion":3', '"schemaVersion":2')],
    ['cut off', ['damaged'], text => text.slice(0, -9)],
    ['with changed bytes', ['undecryptable'], text => text.replace(/.{8}"}$/, 'AAAAAAA="}')],
  ])('%s counts as empty until the next write', async (_name, expected, damage) => {
    const { cache, path, reasons } = setUp()
    await cache.write(session, snapshotOf(march))
    const damaged = damage(await readFile(path, 'utf8'))
    await writeFile(path, damaged)
    expect(await cache.read(session, march)).toBeNull()
    expect(reasons).toEqual(expected)
    // Clearing leaves the unreadable bytes alone; the next write replaces the file, without
    // recovering the old entry.
    await cache.clear(session)
    expect(await readFile(path, 'utf8')).toBe(damaged)
    await cache.write(other, snapshotOf(march))
    expect([await cache.read(session, march), (await cache.read(other, march)) !== null]).toEqual([null, true])
  })

  it('is told from a missing one and from one of another machine', async () => {
    const { cache, reasons } = setUp()
    expect([await cache.read(session, march), reasons]).toEqual([null, []])
    await cache.write(session, snapshotOf(march))
    // A second `setUp` plays the other machine: same path, different vault.
    const moved = setUp()
    expect([await moved.cache.read(session, march), moved.reasons]).toEqual([null, ['undecryptable']])
  })
})

it('stores nothing where nothing can be encrypted', async () => {
  const { cache, platform } = setUp()
  // Without encryption, writing and clearing don't fail; the folder simply stays empty.
  platform.script.vault = false
  await cache.write(session, snapshotOf(march))
  await cache.clear(session)
  expect([await cache.read(session, march), await readdir(folder)]).toEqual([null, []])
})

describe('sizes', () => {
  const MIB = 1024 * 1024
  // The snapshot is measured with an empty `rest` and then filled with one-byte letters: if it
  // takes 1,000 characters and 3,000 bytes are asked for, 2,000 letters are added.
  const sized = (shift: number, bytes: number) => {
    const empty = snapshotOf({ ...march, shift }, { rest: '' })
    return { ...empty, rest: 'x'.repeat(bytes - JSON.stringify(empty).length) }
  }

  it('refuses an invalid and a too large dashboard', async () => {
    const { cache, path } = setUp()
    await cache.write(session, sized(1, 2 * MIB))
    // Both refusals have to leave the file untouched, so its bytes are compared afterwards.
    const before = await readFile(path)
    await expect(cache.write(session, sized(1, 2 * MIB + 1))).rejects.toThrow('The dashboard snapshot is too large')
    await expect(cache.write(session, { ...snapshotOf(march), currency: 'x'.repeat(21) })).rejects.toThrow(
      'The dashboard snapshot is invalid',
    )
    expect(before.equals(await readFile(path))).toBe(true)
  })

  it('reads back as much as may be written', { timeout: 120_000 }, async () => {
    const { cache, path, platform } = setUp()
    await cache.write(session, sized(1, 2 * MIB))
    const stored = JSON.parse(await readFile(path, 'utf8'))
    const held = JSON.parse(await platform.vault.decrypt(Buffer.from(stored.encryptedPayload, 'base64')))
    // Four more of that size at once: each write of its own would put all of them on the disk again.
    const [first] = held.entries
    // The copies have keys of their own and snapshots of 2 MiB each, so the five entries come to a
    // little over 10 MiB.
    held.entries = [first, ...['2', '3', '4', '5'].map(key => ({ ...first, key }))]
    const text = JSON.stringify(held)
    const encryptedPayload = Buffer.from(await platform.vault.encrypt(text)).toString('base64')
    await writeFile(path, JSON.stringify({ ...stored, encryptedPayload }))

    const another = JSON.stringify({ ...first, snapshot: sized(6, MIB) }).length + ','.length
    // Fills the held text to exactly 12 MiB. An entry with a snapshot of 1 MiB is measured with
    // its comma, and the room still left is added to that 1 MiB: 1 + 12 − 10 − 1 gives a little
    // under 2 MiB, so the limit for a single snapshot isn't reached first.
    const largest = MIB + 12 * MIB - text.length - another
    await cache.write(session, sized(6, largest))
    // One byte more, under the same filters, is refused, and the entry written just before stays
    // readable.
    await expect(cache.write(session, sized(6, largest + 1))).rejects.toThrow('The dashboard cache is too large')
    for (const shift of [1, 6]) expect(await cache.read(session, { ...march, shift })).not.toBeNull()
  })
})
