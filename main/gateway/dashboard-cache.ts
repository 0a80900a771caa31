/*
 * Stores dashboard snapshots in one encrypted state file and finds them again by identity and
 * filters. `write` checks a snapshot and puts it in front of the others, `read` looks one up, and
 * `clear` drops those of one principal. All three work inside `file.exclusive`, because loading
 * the list and replacing it must be one step. Loading goes through `entries` and storing through
 * `persist`; both leave the decrypted list in `known`, which spares the next call a decryption.
 */
import type { Vault } from '../../platform/index.ts'
import { fields, parseJson, z } from '../../shared/checks.ts'
import {
  type CachedDashboardSnapshot,
  type DashboardFilters,
  type DashboardSnapshot,
  dashboardSnapshot,
  dateTime,
  isDashboardFilters,
  isDashboardSnapshot,
} from '../../shared/dashboard.ts'
import type { Clock, Log, StateFile } from '../core/index.ts'
import { type DesktopSession, sessionIdentity, sessionPrincipal } from '../identity/index.ts'
import { cacheKey, isOfPrincipal, normalizedFilters } from './dashboard-identity.ts'

interface DashboardCacheDependencies {
  file: StateFile
  vault: Vault
  clock: Clock
  log: Log
}

const FORMAT = 3
const MAXIMUM_ENTRIES = 48
const MIB = 1024 * 1024
const MAXIMUM_SNAPSHOT_BYTES = 2 * MIB
const MAXIMUM_PAYLOAD_BYTES = 12 * MIB
/** What the encryption may add to the payload. */
const ENCRYPTION_OVERHEAD = 64 * 1024
/**
 * Base64 writes 4 characters for every 3 bytes begun: 12,648,448 bytes make 4,216,150 groups, so
 * 16,864,600 characters at most.
 */
const MAXIMUM_ENCODED_LENGTH = 4 * Math.ceil((MAXIMUM_PAYLOAD_BYTES + ENCRYPTION_OVERHEAD) / 3)

const container = z.object({
  schemaVersion: z.literal(FORMAT),
  encryptedPayload: z.string().max(MAXIMUM_ENCODED_LENGTH),
})
/**
 * The entries stay unchecked here, so that one damaged row doesn't cost the whole list; `isEntry`
 * judges them one by one.
 */
const payload = z.object({ schemaVersion: z.literal(FORMAT), entries: z.array(z.unknown()) })
const entry = z.object({
  key: z.string().max(64),
  identity: z.string().max(1_000),
  cachedAt: dateTime,
  snapshot: dashboardSnapshot,
})

type Entry = z.infer<typeof entry>
const isEntry = (value: unknown): value is Entry => entry.safeParse(value).success

/** The dashboards that users have seen, encrypted, for the first moment and for times without a network. */
export class DashboardCache {
  private readonly file: StateFile
  private readonly vault: Vault
  private readonly clock: Clock
  private readonly log: Log
  /** What the file holds, decrypted, for as long as it holds that. */
  private known: { content: string; entries: unknown[] } | null = null

  constructor({ file, vault, clock, log }: DashboardCacheDependencies) {
    this.file = file
    this.vault = vault
    this.clock = clock
    this.log = log
  }

  async read(session: DesktopSession, filters: DashboardFilters): Promise<CachedDashboardSnapshot | null> {
    if (!isDashboardFilters(filters)) return null
    const identity = sessionIdentity(session)
    const key = cacheKey(identity, filters)
    const entries = await this.file.exclusive(() => this.entries())
    // The key is compared first, so only rows that match it go through the costly check of a whole
    // snapshot.
    const found = entries.filter(one => fields(one).key === key).find(isEntry)
    // Also the way out when nothing was found: `undefined` never equals an identity.
    if (found?.identity !== identity) return null
    if (normalizedFilters(found.snapshot.filters) !== normalizedFilters(filters)) return null
    return { schemaVersion: 1, cachedAt: found.cachedAt, snapshot: found.snapshot }
  }

  async write(session: DesktopSession, snapshot: DashboardSnapshot): Promise<void> {
    if (!isDashboardSnapshot(snapshot)) throw new Error('The dashboard snapshot is invalid')
    // Counted in bytes, since a character outside ASCII takes more than one.
    if (Buffer.byteLength(JSON.stringify(snapshot)) > MAXIMUM_SNAPSHOT_BYTES)
      throw new Error('The dashboard snapshot is too large')
    const identity = sessionIdentity(session)
    const key = cacheKey(identity, snapshot.filters)
    await this.file.exclusive(async () => {
      const cachedAt = new Date(this.clock.now()).toISOString()
      // Drops the previous snapshot for the same key, and rows that no longer pass the check.
      const others = (await this.entries()).filter(one => fields(one).key !== key && isEntry(one))
      // The newest comes first, so the cut takes the one written longest ago: with 48 others, the
      // last of them goes.
      await this.persist([{ schemaVersion: 1, key, identity, cachedAt, snapshot }, ...others].slice(0, MAXIMUM_ENTRIES))
    })
  }

  /** Removes everything that was kept for the session's user on its site. */
  async clear(session: DesktopSession): Promise<void> {
    const principal = sessionPrincipal(session)
    await this.file.exclusive(async () => {
      const entries = await this.entries()
      const others = entries.filter(one => !isOfPrincipal(fields(one).identity, principal))
      // Without a match the file is left as it is, and nothing is encrypted again.
      if (others.length < entries.length) await this.persist(others)
    })
  }

  /** As they were stored, the last written first. A file that can't be read counts as empty until it is replaced. */
  private async entries(): Promise<unknown[]> {
    if (!(await this.vault.available())) return []
    const stored = await this.file.read()
    if (stored.kind === 'missing') return []
    if (stored.kind === 'unreadable') return this.lost(stored.reason)
    // Compares the text itself, so a file that changed in the meantime is decrypted anew.
    if (stored.text === this.known?.content) return this.known.entries
    const encoded = container.safeParse(parseJson(stored.text)).data?.encryptedPayload
    if (encoded === undefined) return this.lost('damaged')
    let text: string
    try {
      text = await this.vault.decrypt(Buffer.from(encoded, 'base64'))
    } catch {
      // Encrypted on another machine or with a key that was replaced since.
      return this.lost('undecryptable')
    }
    const entries = payload.safeParse(parseJson(text)).data?.entries
    if (!entries) return this.lost('damaged')
    // Callers get this same array and must not change it; `filter` gives them a copy.
    this.known = { content: stored.text, entries }
    return entries
  }

  private lost(reason: string): [] {
    this.log('warn', 'The stored dashboards could not be read', { reason })
    return []
  }

  private async persist(entries: unknown[]): Promise<void> {
    if (!(await this.vault.available())) return
    const text = JSON.stringify({ schemaVersion: FORMAT, entries })
    // Thrown before the file is touched, so the earlier entries survive.
    if (Buffer.byteLength(text) > MAXIMUM_PAYLOAD_BYTES) throw new Error('The dashboard cache is too large')
    const encryptedPayload = Buffer.from(await this.vault.encrypt(text)).toString('base64')
    const content = JSON.stringify({ schemaVersion: FORMAT, encryptedPayload })
    await this.file.replace(content)
    // Only after the replacement succeeded: `known` must never be ahead of the file.
    this.known = { content, entries }
  }
}
