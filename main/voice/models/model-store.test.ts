/*
 * Drives a real `VoiceModelStore` through installs, restarts, failures and manifest renewals in a
 * temporary folder, with real bzip2 archives packed by the system's `tar`. Network and clock are
 * scripted: `fetch` looks up its answer in `server` at the moment of the request, and time moves
 * only when a test changes `now`. `offer` ties an archive to a manifest entry and replaces the
 * server's answers, so a test can change what is offered while a store is running. A second store
 * on the same folder stands for the next start of the app, since it shares nothing with the first
 * but the disk.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { VoiceModelSnapshot } from '../../../shared/voice.ts'
import { VoiceModelStore } from './model-store.ts'
import { manifestWith, voice } from './scripted-models.ts'

let folder: string
let archive: Buffer
let entry: ReturnType<typeof voice>
/** What the model server answers at each address; anything else is out of reach. */
let server: Record<string, () => Response | Promise<Response>>
let now = 0
const log = vi.fn()
const onReplaced = vi.fn()

/**
 * Needs `folder`, so it can run only once `beforeEach` has made it. Each name becomes a file of
 * 300,000 bytes; `data` is a directory unless it is itself among the names, which gives a file
 * where the store expects a folder.
 */
const pack = (...files: string[]) => {
  const source = mkdtempSync(join(folder, 'source-'))
  mkdirSync(join(source, files.includes('data') ? 'voice-clara' : 'voice-clara/data'), { recursive: true })
  for (const file of files) writeFileSync(join(source, 'voice-clara', file), 'x'.repeat(300_000))
  return execFileSync('tar', ['-C', source, '-cj', 'voice-clara'])
}
/**
 * Digest and size are taken from the bytes themselves, so a plain offer installs. What is `given`
 * is spread last and makes the manifest contradict the archive.
 */
const offer = (bytes: Buffer, given: Partial<ReturnType<typeof voice>> = {}) => {
  archive = bytes
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  entry = { ...voice(), sha256, size: bytes.length, ...given }
  server = {
    'manifest.json': () => Response.json(manifestWith(entry)),
    'voice-clara.tar.bz2': () => new Response(new Uint8Array(archive)),
  }
}
const fetched: string[] = []
const createStore = () =>
  new VoiceModelStore({
    root: join(folder, 'models'),
    onReplaced,
    baseUrl: 'https://models.test/',
    log,
    now: () => now,
    fetch: async address => {
      const name = String(address).replace('https://models.test/', '')
      fetched.push(name)
      const answer = server[name]
      // The store's `get` turns this rejection into its sentence about the unreachable server.
      if (!answer) throw new TypeError('fetch failed')
      return answer()
    },
  })
/**
 * Undefined when no manifest could be had, as the snapshot then lists no models.
 */
const statusOf = async (store: VoiceModelStore) => {
  const snapshot = await store.snapshot()
  return snapshot.models.find(({ id }) => id === 'clara')
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvanta-models-'))
  now = Date.parse('2026-03-02T08:00:00Z')
  fetched.length = 0
  log.mockClear()
  offer(pack('voice.onnx', 'tokens.txt'))
})
// A manifest renewal that nobody awaited may still be writing here, hence the retries.
afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

it('installs a voice, reports every phase, and finds it again at the next start', async () => {
  const store = createStore()
  await expect(store.synthesizerPaths()).rejects.toThrow('The Clara voice has not been downloaded yet.')
  const seen: VoiceModelSnapshot[] = []
  await store.ensure(['clara'], snapshot => seen.push(snapshot))
  const phases = seen.map(({ models }) => models.find(({ id }) => id === 'clara')?.phase)
  // The set drops repeated progress reports but keeps the order in which the phases first
  // appeared.
  expect([...new Set(phases)]).toEqual(['downloading', 'verifying', 'extracting', 'ready'])

  // This store's memory is empty: it has to learn from the kept manifest and the marker in the
  // model's folder that the voice is installed.
  const next = createStore()
  const { paths } = await next.synthesizerPaths()
  expect(readFileSync(paths.model, 'utf8')).toHaveLength(300_000)
  await vi.waitFor(() => expect(readdirSync(join(folder, 'models')).sort()).toEqual(['manifest.json', 'voice-clara']))
  await next.ensure(['clara'])
  expect(fetched.filter(name => name === 'voice-clara.tar.bz2')).toHaveLength(1)
})

// The changes are functions because `archive` is packed in `beforeEach`, long after this table is
// built.
it.each([
  ['another digest', () => offer(archive, { sha256: 'b'.repeat(64) }), 'failed its integrity check and was discarded'],
  ['a shorter body', () => offer(archive, { size: archive.length + 1 }), 'download ended early'],
  [
    'a line that breaks off',
    () => {
      const broken = new ReadableStream({ pull: stream => stream.error(new TypeError('terminated')) })
      server['voice-clara.tar.bz2'] = () => new Response(broken)
    },
    'download ended early',
  ],
  ['a longer body', () => offer(archive, { size: archive.length - 1 }), 'larger than the manifest says'],
  ['a missing file', () => offer(pack('voice.onnx')), 'The Clara model archive is missing tokens.txt.'],
  [
    'a file for a folder',
    () => offer(pack('voice.onnx', 'tokens.txt', 'data')),
    'The Clara model archive is missing data.',
  ],
  ['no archive', () => offer(Buffer.from('no archive')), 'No magic number found'],
])('leaves nothing behind after %s', async (_, change, sentence) => {
  change()
  const store = createStore()
  await expect(store.ensure(['clara'])).rejects.toThrow(sentence)
  expect(await statusOf(store)).toMatchObject({ phase: 'error', error: expect.stringContaining(sentence) })
  // A failed install removes the partial download, the archive and the staging folder; the
  // manifest was stored before and stays.
  expect(readdirSync(join(folder, 'models'))).toEqual(['manifest.json'])
})

const unreachable = 'The voice model server could not be reached. Check your connection and try again.'

it('asks for the manifest at most every 15 minutes and lives on its copy without a network', async () => {
  const store = createStore()
  // Both find nothing kept and share the one pending load, so a single request goes out.
  await Promise.all([store.snapshot(), store.snapshot()])
  // At an age of 899,999 ms the copy still counts as fresh; the one millisecond added below makes
  // it 900,000, which is no longer under the limit.
  now += 15 * 60_000 - 1
  await store.snapshot()
  expect(fetched).toEqual(['manifest.json'])

  server = {}
  now += 1
  expect(await statusOf(store)).toMatchObject({ phase: 'missing' })
  // The status came from the copy without waiting for the renewal, so the warning may follow
  // later.
  await vi.waitFor(() => expect(log).toHaveBeenCalled())
  expect(log).toHaveBeenCalledExactlyOnceWith('warn', expect.stringContaining('local copy'), { reason: unreachable })
  // With the stored manifest gone too, a new store has nothing to fall back on, and the failure
  // shows in the snapshot instead of a rejection.
  rmSync(join(folder, 'models'), { recursive: true })
  expect(await createStore().snapshot()).toEqual({ manifestLoaded: false, error: unreachable, models: [] })
})

it('says of a web page in place of the manifest what the user can understand', async () => {
  // Answers with status 200, so it passes the HTTP check and fails only when it is read as a
  // manifest.
  server['manifest.json'] = () => new Response('<html>Sign in to this network</html>')
  const error = 'The voice model manifest is not in a format this version of Orvanta understands.'
  expect(await createStore().snapshot()).toEqual({ manifestLoaded: false, error, models: [] })
})

it('never goes back to progress that is past', async () => {
  const store = createStore()
  // With the manifest in memory, both snapshots below get to `isReady` in the order they were
  // begun, and the earlier one takes the held promise.
  await store.manifest()
  let arrive: (value: boolean) => void = () => undefined
  const isReady = vi.spyOn(store, 'isReady').mockReturnValueOnce(
    new Promise(resolve => {
      arrive = resolve
    }),
  )
  const early = store.snapshot()
  isReady.mockResolvedValue(true)
  const late = await store.snapshot()
  arrive(false)
  // The earlier snapshot ends last, yet hands out the very object of the later one.
  expect(await early).toBe(late)
})

it('installs once for two who ask, and again when the manifest names another archive', async () => {
  const store = createStore()
  await Promise.all([store.ensure(['clara']), store.ensure(['clara'])])
  expect(fetched.filter(name => name.endsWith('.bz2'))).toHaveLength(1)
  // One more file gives the archive another digest, so the installed marker no longer matches the
  // entry.
  offer(pack('voice.onnx', 'tokens.txt', 'more.txt'))
  now += 15 * 60_000
  // The first look is still answered from the old manifest and only starts the renewal, so the
  // status is polled.
  await vi.waitFor(async () => expect(await statusOf(store)).toMatchObject({ phase: 'missing' }))
  // Learning of another archive leaves the installed one in place; the callback comes when the
  // folder is exchanged.
  expect(onReplaced).not.toHaveBeenCalled()
  await store.ensure(['clara'])
  expect(readdirSync(join(folder, 'models/voice-clara'))).toContain('more.txt')
  expect(onReplaced).toHaveBeenCalledOnce()
})

it('speaks with what is installed while the server takes its time, and has the new list later', async () => {
  await createStore().ensure(['clara'])
  let answer = () => undefined as void
  const list = server['manifest.json']?.() as Response
  // Holds the manifest request open until `answer` is called. If the store waited for it, the next
  // lines would never finish.
  server['manifest.json'] = () => new Promise(resolve => (answer = () => resolve(list)))
  const store = createStore()
  expect((await store.synthesizerPaths()).entry).toMatchObject({ id: 'clara' })
  now += 60 * 60_000
  await store.synthesizerPaths()
  // One request came from the installing store and one from this store. Its second call, an hour
  // later, joins the request that is still pending.
  expect(fetched.filter(name => name === 'manifest.json')).toHaveLength(2)
  answer()
})

it('knows a damaged voice, and offers it again', async () => {
  const store = createStore()
  await store.ensure(['clara'])
  const { entry, paths } = await store.synthesizerPaths()
  // The marker lists the installed files, so a file manager's note isn't among those digested.
  writeFileSync(join(store.modelDir(entry), '.directory'), '[Desktop Entry]')
  expect(await store.isDamaged(entry)).toBe(false)
  // Earlier versions didn't write down which files were installed.
  const marker = join(store.modelDir(entry), '.orvanta-model.json')
  // Without the list the store digests what lies in the folder, and matches only on its second
  // try, which leaves such notes out.
  const { files: _, ...earlier } = JSON.parse(readFileSync(marker, 'utf8'))
  writeFileSync(marker, JSON.stringify(earlier))
  expect(await store.isDamaged(entry)).toBe(false)
  // Same length as before, so only the digest of the contents can tell.
  writeFileSync(paths.tokens, 'y'.repeat(300_000))
  expect(await store.isDamaged(entry)).toBe(true)
  await store.discard(entry)
  // The files still lie there, but both the memory and the marker are gone, so neither the old
  // store nor a new one takes them for installed.
  for (const one of [store, createStore()]) expect(await statusOf(one)).toMatchObject({ phase: 'missing' })
  await store.ensure(['clara'])
  expect(await statusOf(store)).toMatchObject({ phase: 'ready' })
})

it('shows a download from the first moment', async () => {
  const store = createStore()
  let arrive = () => undefined as void
  const whole = server['voice-clara.tar.bz2'] as () => Response
  server['voice-clara.tar.bz2'] = () => new Promise(resolve => (arrive = () => resolve(whole())))
  const shown = vi.fn()
  const installed = store.ensure(['clara'], shown)
  await vi.waitFor(() => expect(shown).toHaveBeenCalled())
  expect(await statusOf(store)).toMatchObject({ phase: 'downloading', progress: 0 })
  // `arrive` does nothing until the archive has been asked for; called sooner, it would leave the
  // install waiting for ever.
  await vi.waitFor(() => expect(fetched).toContain('voice-clara.tar.bz2'))
  arrive()
  await installed
})
