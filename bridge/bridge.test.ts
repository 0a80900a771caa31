/*
 * Checks the bridge against a shell made of mocks. `build` starts the bridge on such a shell and
 * returns the exposed object together with `tell`, which plays the main process sending an event.
 * The tests call members of the object and look at what reached the shell, or let the shell
 * answer, fail or tell something and look at what reaches the page. The sentences for failures are
 * also tested directly, without a shell.
 */
import { describe, expect, it, vi } from 'vitest'
import type { PageShell } from '../platform/page.ts'
import { channels } from '../shared/channels.ts'
import { KnownFailure } from '../shared/failures.ts'
import { businessMessage } from './failure-sentence.ts'
import { type OrvantaBridge, start } from './index.ts'

/**
 * Each call makes its own shell, listeners and mocks, so tests share nothing. Given facts replace
 * the defaults, a Linux build from outside a store.
 */
const build = (facts: Partial<Pick<PageShell, 'os' | 'storeBuild'>> = {}) => {
  const listeners: { channel: string; listener: (...payload: unknown[]) => void }[] = []
  const exposed: Record<string, object> = {}
  const shell = {
    os: 'linux' as const,
    storeBuild: false,
    ...facts,
    request: vi.fn<PageShell['request']>(async () => 'answer'),
    signal: vi.fn<PageShell['signal']>(),
    pathsOf: vi.fn<PageShell['pathsOf']>(async () => []),
    listen(channel: string, listener: (...payload: unknown[]) => void) {
      // A new object for each subscription, so that `indexOf` finds this very one even if the same
      // listener was added twice.
      const entry = { channel, listener }
      listeners.push(entry)
      return () => {
        const at = listeners.indexOf(entry)
        // Without the check, stopping twice would call `splice(-1, 1)` and remove the last
        // subscription, which belongs to somebody else.
        if (at >= 0) listeners.splice(at, 1)
      }
    },
    expose(name: string, value: object) {
      exposed[name] = value
    },
  } satisfies PageShell
  start(shell)
  const tell = (channel: string, ...payload: unknown[]) => {
    // Goes through a copy, because a listener may unsubscribe while it is being told, and the next
    // one would then be skipped.
    for (const entry of [...listeners]) if (entry.channel === channel) entry.listener(...payload)
  }
  return { shell, exposed, tell, bridge: exposed.orvanta as OrvantaBridge }
}

describe('the object of the page', () => {
  it('reaches each of the channels, and no other', async () => {
    const { shell, bridge } = build()
    // It is enough to spy after the start, because the bridge looks up `shell.listen` at each
    // subscription.
    const listen = vi.spyOn(shell, 'listen')
    // Walks through the groups of the object and calls each function in it. The empty function
    // passed along serves as a value for requests and as a listener for events.
    const call = async (value: unknown): Promise<void> => {
      if (typeof value === 'function') await value(() => {})
      else if (value && typeof value === 'object') for (const member of Object.values(value)) await call(member)
    }
    await call(bridge)
    const used = [shell.request, shell.signal, listen].flatMap(used => used.mock.calls.map(([channel]) => channel))
    const names = new Set(Object.values(channels))
    // Works in both directions: a channel that no member uses fails here, and so does a call on an
    // unknown one.
    expect(new Set(used)).toEqual(names)
    // Two keys with the same channel name would shrink the set and go unnoticed in the comparison
    // above.
    expect(names.size).toBe(Object.keys(channels).length)
  })

  it('leaves out of a store build what it does not have', () => {
    const { bridge } = build({ storeBuild: true, os: 'macos' })
    // The key itself is missing here, whereas the voice groups below keep their keys with the
    // value undefined.
    expect('computerControl' in bridge).toBe(false)
    expect(bridge).toMatchObject({ voiceConversationsAvailable: false, isDarwin: true })
    expect([bridge.approvalReview, bridge.voiceShortcut, bridge.liveVoice]).toEqual([undefined, undefined, undefined])
    expect(Object.keys(bridge)).toContain('liveVoice')
    expect(bridge.app.canCheckForUpdates).toBe(false)
    // The manual review does not depend on voice, so it stays in a store build.
    expect(bridge.approvalManual.start).toBeTypeOf('function')
    expect(build().bridge).toMatchObject({ voiceConversationsAvailable: true, isDarwin: false })
  })
})

it('sends what the caller gives, nothing, or an empty record', async () => {
  const { shell, bridge } = build()
  // Returns what followed the channel name in the request. An empty array means that no value was
  // sent at all, which differs from `[undefined]`.
  const sent = async (call: () => Promise<unknown>) => {
    shell.request.mockClear()
    await call()
    return shell.request.mock.calls[0]?.slice(1)
  }
  // The screens are not held to the types at run time.
  const selectProductMedia = bridge.app.selectProductMedia as (value: unknown) => Promise<unknown>
  // A request without input drops whatever it is given.
  expect(await sent(() => selectProductMedia({ a: 1 }))).toEqual([])
  const search = bridge.files.search as (...value: unknown[]) => Promise<unknown>
  expect(await sent(() => search())).toEqual([])
  // A passed null is sent as it is; only a call without arguments sends nothing.
  expect(await sent(() => search(null))).toEqual([null])
  expect(await sent(() => bridge.vynAi.chats())).toEqual([{}])
  // For a list with optional filters, null and a missing value both become an empty record.
  expect(await sent(() => bridge.vynAi.chats(null))).toEqual([{}])
  expect(await sent(() => bridge.vynAi.chats({ archived: true }))).toEqual([{ archived: true }])
})

it('keeps subscriptions apart', () => {
  const { tell, bridge } = build()
  const [first, second, expired] = [vi.fn(), vi.fn(), vi.fn()]
  const stop = bridge.session.onUpdated(first)
  bridge.session.onUpdated(second)
  bridge.session.onExpired(expired)
  tell(channels.sessionUpdated, 'one')
  stop()
  // Stopping a second time must not take the other listener's subscription away.
  stop()
  tell(channels.sessionUpdated, 'two')
  tell(channels.sessionExpired)
  expect(first.mock.calls).toEqual([['one']])
  expect(second.mock.calls).toEqual([['one'], ['two']])
  // One call without arguments: an event that has no payload does not hand over undefined.
  expect(expired.mock.calls).toEqual([[]])
})

it('tells where dropped files lie, and never fails', async () => {
  const { shell, bridge } = build()
  // An empty path stands for a file that does not lie on disk.
  shell.pathsOf.mockResolvedValueOnce(['/a', '', '/b'])
  expect(await bridge.files.dropPaths([{}, {}, {}] as File[])).toEqual(['/a', '/b'])
  shell.pathsOf.mockRejectedValueOnce(new Error('gone'))
  expect(await bridge.files.dropPaths([{}] as File[])).toEqual([])
})

describe('a failed request', () => {
  it('reaches the page as a plain error with the sentence alone', async () => {
    const { shell, bridge } = build()
    // The class, its name in the text and the added status are the three things that must not come
    // through.
    shell.request.mockRejectedValueOnce(Object.assign(new TypeError('SessionExpiredError: Sign in.'), { status: 401 }))
    const failure = await bridge.session.restore().catch((caught: unknown) => caught)
    expect(failure).toEqual(new Error('Sign in.'))
    // Comparing errors does not settle which other properties they have, so the keys are checked
    // separately.
    expect(Object.keys(failure as object)).toEqual([])
  })

  it('keeps its kind', async () => {
    const { shell, bridge } = build()
    shell.request.mockRejectedValueOnce(new KnownFailure('refused', 'Error: Not yours'))
    await expect(bridge.api({ method: 'GET', path: '' })).rejects.toMatchObject({
      kind: 'refused',
      message: 'Not yours',
    })
  })

  // Written out again, so that a change of the sentence in the code is noticed here. In the table,
  // at most two leading class names go, and each needs a capital letter, the ending "Error", a
  // colon and white space. Hence "TypeError: Third" remains after two names were removed, and
  // "DOMException: other" is left whole.
  const fallback = 'Orvanta could not complete that action.'
  it.each([
    ['Error: SessionExpiredError: Sign in.', 'Sign in.'],
    ['Error: Error: TypeError: Third', 'TypeError: Third'],
    ['error: lower case', 'error: lower case'],
    ['DOMException: other', 'DOMException: other'],
    ['Error:no space', 'Error:no space'],
    ['Error:   ', fallback],
    ['', fallback],
    [{ message: 'no error object' }, fallback],
  ])('%j says %j', (failure, sentence) => {
    expect(businessMessage(failure)).toBe(sentence)
  })
})
