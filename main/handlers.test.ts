/*
 * Starts the whole application on a platform held in memory and talks to it as a page would.
 * `start` gives each test its own application and folder and registers their removal, while the
 * routed services are shared. Handlers are registered while the application starts, so a test that
 * wants to know them must spy on the registry's prototype before it calls `start`.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startRoutedServices } from '../local-services/routed-services.ts'
import { createMemoryPlatform } from '../platform/memory/index.ts'
import { oneWayChannels, type RequestKey, requestChannels } from '../shared/channels.ts'
import type { Http } from './core/http.ts'
import { ManualClock } from './core/manual-clock.ts'
import { noInput, RequestRegistry } from './core/requests.ts'
import { runApplication } from './start.ts'

const services = await startRoutedServices()

const start = async (http?: Http) => {
  const log = vi.fn()
  const userData = await mkdtemp(join(tmpdir(), 'orvanta-handlers-test-'))
  const platform = createMemoryPlatform({ log, facts: { userData } })
  // Registered before the application runs, so that a failed start is cleared away too. The folder
  // goes last: until the platform has ended, something may still write there.
  onTestFinished(async () => {
    platform.life.quit()
    await platform.ended
    await rm(userData, { recursive: true, maxRetries: 5 })
  })
  await runApplication(platform, { log, clock: new ManualClock(), http })
  return platform
}

it('answers every request of the channel table once it runs, and hears every one-way message', async () => {
  const handle = vi.spyOn(RequestRegistry.prototype, 'handle')
  const listen = vi.spyOn(RequestRegistry.prototype, 'listen')
  await start(async () => Promise.reject(new Error('There is no network here')))
  // Both lists are sorted but not freed of duplicates: a missing handler, one that the table
  // doesn't know and one registered twice all fail here.
  expect(handle.mock.calls.map(([key]) => key).sort()).toEqual(Object.keys(requestChannels).sort())
  expect(listen.mock.calls.map(([key]) => key).sort()).toEqual(Object.keys(oneWayChannels).sort())
})

/** Whatever these are sent, they make the best of it. */
const lenient: RequestKey[] = [
  'computerControlAudit',
  'liveVoiceCapabilities',
  'sessionTwoFactorCancel',
  'voiceEnsureModels',
  'vynAiJobs',
  'vynAiSaveSettings',
]
/**
 * Traces of a failure that nobody put into words: "Cannot read properties of undefined", "x is not
 * iterable", or a code such as ENOENT. The code needs four capitals after the E, so EUR in a
 * sentence does no harm.
 */
const systemWords = /^Cannot |undefined|is not (a function|iterable)|\[object|\bE[A-Z]{4,}\b/

it.each(['vyn', 'erpnext'])('refuses senseless input in words, whatever is asked for at %s', async provider => {
  // Spying again on a method that is still spied on gives the same mock, so calls from earlier
  // tests are cleared.
  const handle = vi.spyOn(RequestRegistry.prototype, 'handle').mockClear()
  const platform = await start()
  // As long as no window has an address, the rejection makes `waitFor` try again.
  const window = await vi.waitFor(() => platform.browser.opened.find(({ url }) => url !== '') ?? Promise.reject())
  const ask = (key: RequestKey, value: unknown) =>
    platform.browser.page(window).shell.request(requestChannels[key], value)
  const [siteUrl] = services.workspaces
  const account = { provider, username: 'mara', password: services.password, siteUrl }
  // A refusal for want of a session would pass as a refusal of the input, so somebody signs in
  // first.
  expect(await ask('sessionLogin', account)).toMatchObject({ kind: 'authenticated' })

  const reading = handle.mock.calls.filter(([key, read]) => read !== noInput && !lenient.includes(key))
  // With an empty list the loop below would check nothing and still succeed.
  expect(reading.length).toBeGreaterThan(100)
  const faults: unknown[] = []
  for (const [key] of reading) {
    // The last value can't be turned into text: its `toString` is no function, so a reader that
    // tries throws "Cannot convert object to primitive value".
    for (const value of [7, '../..', [[]], { toString: 1 }]) {
      const outcome = await ask(key, value).then(
        () => 'accepted',
        (failure: Error) => failure.message,
      )
      if (outcome === 'accepted' || systemWords.test(outcome)) faults.push([key, value, outcome])
    }
  }
  expect(faults).toEqual([])
})

it('lets a page that nobody has pressed anything in neither record nor call', async () => {
  const platform = await start()
  const window = await vi.waitFor(() => platform.browser.opened.find(({ url }) => url !== '') ?? Promise.reject())
  const page = platform.browser.page(window)
  const input = { sessionId: 'session-00000001', chatId: null, permissionMode: 'auto' }
  // The call is asked for twice, to show below that one click doesn't serve for two.
  const outcomes = async () => [
    page.listen(),
    ...(await Promise.all(
      (['voiceListenStart', 'liveVoiceStart', 'liveVoiceStart'] as const).map(key =>
        page.shell.request(requestChannels[key], input).catch((failure: Error) => failure.message),
      ),
    )),
  ]
  const refused = 'Only a click or a key press of yours can do this. Please press the button again.'
  expect(await outcomes()).toEqual([false, refused, refused, refused])
  page.click()
  const [listens, records, calls, callsAgain] = await outcomes()
  expect([listens, callsAgain]).toEqual([true, refused])
  // Both may fail for other reasons here; what counts is that the click was accepted.
  expect([records, calls]).not.toContain(refused)
  // The recording failed, so there is nothing to listen for.
  expect(page.listens).toBe(false)
})
