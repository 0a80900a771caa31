/*
 * Runs PolicyStore and AuditLog against real files in a temporary folder, and normalizePolicy on
 * plain values. Each test gets a root of its own, and a second store or log on the same root
 * stands for a new start of the program. Time comes from a ManualClock where grants have to
 * expire, so that nothing waits for real hours.
 */
import { mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { type AuditEntry, COMPUTER_CONTROL_MAX_ALLOWED_APPS } from '../../../shared/computer-control/index.ts'
import { ManualClock } from '../../core/manual-clock.ts'
import { AuditLog } from './audit-log.ts'
import { normalizePolicy } from './policy.ts'
import { PolicyStore } from './policy-store.ts'

let root: string
beforeEach(async () => {
  // The inner folder is not made here. Tests can thus see whether anything was written, or put a
  // file in its place to make writing fail.
  root = join(await mkdtemp(join(tmpdir(), 'orvanta-control-')), 'computer-control')
})
// Removes the parent that mkdtemp made, whatever a test has left at root.
afterEach(() => rm(join(root, '..'), { recursive: true }))

describe('the policy', () => {
  const HOUR = 3_600_000
  // Calling it again in one test gives a store with empty memory over the same files.
  const open = (clock = new ManualClock()) => {
    const log = vi.fn()
    return { store: new PolicyStore(root, log, clock), log, clock }
  }

  it('allows nothing until it has been read, and is written with the first change', async () => {
    const first = open().store
    expect(await first.load()).toEqual({ version: 1, mode: 'off', apps: [], commands: [], grants: [] })
    // Loading alone must not create the folder.
    await expect(stat(root)).rejects.toThrow()
    await first.setMode('act')
    await first.addApp({ name: 'Firefox' })
    const second = open().store
    // The file says 'act' by now, but the second store has not read it yet.
    expect(second.current().mode).toBe('off')
    expect(await second.load()).toEqual(first.current())
    // The mask cuts off the file type bits; what remains must let only the owner read and write.
    expect((await stat(join(root, 'policy.json'))).mode & 0o777).toBe(0o600)
  })

  it.each(['[]', '{"mode":"everything"}', '{', ''])('a file that says %j allows nothing', async text => {
    await mkdir(root, { recursive: true })
    await writeFile(join(root, 'policy.json'), text)
    const { store, log } = open()
    expect((await store.load()).mode).toBe('off')
    // '[]' and the unknown mode are valid JSON and are normalized in silence. '{' and the empty
    // text make JSON.parse throw, which logs once.
    expect(log).toHaveBeenCalledTimes(text === '{' || text === '' ? 1 : 0)
  })

  it('keeps changes that come at once, in their order', async () => {
    const { store } = open()
    const names = ['Firefox', 'Writer', 'fire-fox', 'firefox.exe']
    // None of these waits for the one before. They all wait for the same read and then run in the
    // order of the calls. 'Firefox' is missing from the result because a later name has the same
    // key.
    await Promise.all([...names.map(name => store.addApp({ name })), store.setMode('observe')])
    const kept = { mode: 'observe', apps: [{ name: 'Writer' }, { name: 'fire-fox' }, { name: 'firefox.exe' }] }
    expect(store.current()).toMatchObject(kept)
    expect(JSON.parse(await readFile(join(root, 'policy.json'), 'utf8'))).toMatchObject(kept)
  })

  // Grants need an account that passes isSha256; a shorter text would be dropped by
  // normalizePolicy and the tests below would find no grant.
  const account = 'a'.repeat(64)
  const chat = (chat_id: number, of = account) => ({ account: of, chat_id })

  it('grants end after twelve hours, with their program and by the person', async () => {
    const { store, clock } = open()
    for (const name of ['Firefox', 'Writer']) await store.addApp({ name })
    await store.grant(chat(1), 'Firefox', 'observe')
    expect([store.hasGrant(chat(1), 'firefox', 'observe'), store.hasGrant(chat(1), 'firefox', 'act')]).toEqual([
      true,
      false,
    ])
    expect(store.hasGrant(chat(1, 'b'.repeat(64)), 'Firefox', 'observe')).toBe(false)
    await store.grant(chat(1), 'Firefox', 'act')
    // 'act' has taken the place of the 'observe' given before, so there is one grant and not two.
    expect(store.current().grants).toHaveLength(1)
    expect(store.hasGrant(chat(1), 'Firefox', 'observe')).toBe(true)
    await store.grant(chat(2), 'Firefox', 'act')
    await store.grant(chat(2), 'Writer', 'act')
    await store.revokeGrants(chat(1))
    // Both belong to chat 2, which taking back chat 1 must leave alone.
    expect(store.current().grants).toHaveLength(2)
    await store.removeApp('FIREFOX')
    // The removal runs first, so grant finds the app off the list and changes nothing. Otherwise a
    // grant would outlive the app it belongs to.
    await Promise.all([store.removeApp('Firefox'), store.grant(chat(2), 'Firefox', 'act')])
    expect(store.current().grants.map(({ app }) => app)).toEqual(['writer'])
    // Exactly the length of a grant: unexpired wants an end later than now, so an equal time has
    // ended.
    await clock.pass(12 * HOUR)
    expect(store.hasGrant(chat(2), 'Writer', 'act')).toBe(false)
  })

  it('a change that cannot be stored holds all the same, and says so', async () => {
    // A file stands where the folder should be, so policy.json cannot be written below it.
    await writeFile(root, 'no folder')
    const { store, log } = open()
    await expect(store.setMode('observe')).rejects.toThrow('it could not be saved')
    expect(store.current().mode).toBe('observe')
    expect(log).toHaveBeenCalledWith('error', 'Computer-control policy could not be saved', expect.anything())
  })

  it('drops what is not sound and what is too much', () => {
    // A day after the time given to normalizePolicy below, so these grants fail only for the
    // reason each one is meant to show.
    const expires_at = '2026-03-03T08:00:00.000Z'
    const grant = { account, chat_id: 1, app: 'A B', scope: 'act', granted_at: expires_at, expires_at }
    const policy = normalizePolicy(
      {
        mode: 'act',
        apps: Array.from({ length: 60 }, (_, at) => ({ name: `App ${at % 55}` })),
        commands: ['ab', 'Abc', 'os.open', 'os.open', ...Array.from({ length: 60 }, (_, at) => `run_${at}x`)],
        grants: [
          { ...grant, chat_id: 0 },
          { ...grant, account: undefined },
          { ...grant, expires_at: 'chat 5' },
          ...Array.from({ length: 201 }, (_, at) => ({ ...grant, chat_id: at + 1 })),
        ],
        more: 1,
      },
      Date.parse('2026-03-02T08:00:00Z'),
    )
    // The 60 entries carry 55 different names, App 0 to App 54, which is still more than the list
    // may hold.
    expect(policy.apps).toHaveLength(COMPUTER_CONTROL_MAX_ALLOWED_APPS)
    // 'ab' is too short and 'Abc' has a capital. 'os.open' counts once and stays first, and with
    // the 60 others makes 61, cut to 50.
    expect(policy.commands).toHaveLength(50)
    expect(policy.commands[0]).toBe('os.open')
    expect(policy.grants).toHaveLength(200)
    // Three grants are not valid. Of the 201 that are, the last 200 stay, so chat 1 falls out and
    // chat 2 is first. The app has become its key.
    expect(policy.grants[0]).toEqual({ ...grant, app: 'a b', chat_id: 2 })
    expect('more' in policy).toBe(false)
  })
})

describe('the audit log', () => {
  const entry = (summary: string): AuditEntry => ({
    at: '2026-03-02T08:00:00.000Z',
    chat_id: 1,
    action_id: 2,
    tool: null,
    app: null,
    outcome: 'executed',
    summary,
  })
  // The summaries in the next test are all two characters long, so each line has this many bytes
  // and the limit can be given in lines.
  const size = Buffer.byteLength(`${JSON.stringify(entry('a1'))}\n`)

  it('begins another file only when the next line would not fit', async () => {
    const log = new AuditLog(root, vi.fn(), size * 2)
    // Not awaited: the log's queue keeps the order, and recent waits for it. a1 and a2 fill the
    // first file, then a3 and a4 go into a new one.
    for (const name of ['a1', 'a2', 'a3', 'a4']) void log.append(entry(name))
    expect((await log.recent()).map(({ summary }) => summary)).toEqual(['a4', 'a3', 'a2', 'a1'])
    await log.append(entry('a5'))
    // a5 does not fit either. The older file with a1 and a2 is deleted, a3 and a4 take its place,
    // and a5 starts the new one.
    expect((await log.recent()).map(({ summary }) => summary)).toEqual(['a5', 'a4', 'a3'])
    // A limit below one is raised to one.
    expect(await log.recent(0)).toHaveLength(1)
  })

  it('passes over damaged lines and goes on after a failure', async () => {
    const warn = vi.fn()
    const log = new AuditLog(root, warn)
    await log.append(entry('one'))
    // The first line is not JSON. The second is, but its at is no string and it has no outcome.
    await writeFile(join(root, 'audit.jsonl'), 'damaged\n{"at":1}\n', { flag: 'a' })
    await log.append(entry('two'))
    expect((await log.recent()).map(({ summary }) => summary)).toEqual(['two', 'one'])
    await rm(root, { recursive: true })
    // With a file in place of the folder mkdir fails. append must still resolve, and log it once.
    await writeFile(root, '')
    await log.append(entry('three'))
    expect(warn).toHaveBeenCalledOnce()
  })
})
