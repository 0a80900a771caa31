/*
 * Sends memory requests through the real handlers, with a scripted sender, session broker and
 * assistant service around them. `setUp` registers the handlers, signs in ada and hands back the
 * parts, so that a test can change the account or the clock before it asks. Through `meanwhile.do`
 * it can also step in between the service's answer and its delivery, which is where most of the
 * rules about a changed account show.
 */
import { describe, expect, it } from 'vitest'
import type { AppWindow, Sender } from '../../platform/index.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { type AssistantAnswer, scriptedService, success } from '../assistant/scripted-service.ts'
import { scriptedRequests } from '../core/scripted-requests.ts'
import { HOUR, scriptedSession } from '../session/scripted-broker.ts'
import { registerVynAiMemoryIpc } from './register.ts'

const CHANGED = 'Your signed-in workspace changed. Open memories again.'
const id = '00000000-0000-0000-0000-00000000000a'
const window = { destroyed: false } as AppWindow

/**
 * `from` is who asks. By default that is the very `window` object that `liveWindow` returns, since
 * the handlers compare windows by identity.
 */
const setUp = async (from: Partial<Sender> = { window, mainFrame: true }, answer: AssistantAnswer = success({})) => {
  const parts = scriptedSession()
  const service = scriptedService(answer)
  const { ask, requests } = scriptedRequests(from)
  /** What happens while the service is being asked. */
  const meanwhile: { do: () => Promise<unknown> } = { do: async () => {} }
  registerVynAiMemoryIpc(requests, {
    access: {
      vynAi: service.vynAi,
      withVynAiSession: operation =>
        parts.proofs.withVynAiSession(async session => {
          // The result is already there when `meanwhile.do` runs, but the handler has yet to make
          // its last check. A change made here must therefore be noticed after the work, not
          // before it.
          const result = await operation(session)
          await meanwhile.do()
          return result
        }),
      currentSession: () => parts.broker.active,
      onSessionChanged: listener => parts.broker.observe(listener),
    },
    liveWindow: () => window,
  })
  await parts.signIn(parts.auth.issue('vyn', 'ada'))
  return { ...parts, ...service, ask, meanwhile }
}

it.each<[RequestKey, unknown, string]>([
  ['vynAiMemories', { limit: 0 }, 'That memory search is invalid.'],
  ['vynAiMemories', { limit: 2.5 }, 'That memory search is invalid.'],
  ['vynAiMemories', { query: 'x'.repeat(201) }, 'That memory search is invalid.'],
  ['vynAiMemories', { page: 2 }, 'That memory request is invalid.'],
  ['vynAiMemorySavePreferences', undefined, 'That memory request is invalid.'],
  ['vynAiMemorySavePreferences', {}, 'Choose a memory preference to change.'],
  ['vynAiMemorySavePreferences', { memory_use: 'yes' }, 'Choose a memory preference to change.'],
  ['vynAiMemoryDelete', { id: '7' }, 'That memory is invalid.'],
  ['vynAiMemoryDeleteAll', { confirm: 'true' }, 'Confirm deletion of all memories first.'],
])('%s %j is refused before anything is sent', async (key, input, sentence) => {
  const { ask, sent } = await setUp()
  await expect(ask(key, input)).rejects.toThrow(sentence)
  // An error alone could also come from the service; the empty list shows that the reader stopped
  // the request.
  expect(sent).toEqual([])
})

it('asks for the first page without input', async () => {
  const { ask, asked } = await setUp(undefined, success({ memories: [], next_cursor: null }))
  expect(await ask('vynAiMemories', null)).toEqual({ memories: [], next_cursor: null })
  // `readQuery` passes no limit on when none is given, so the 20 is filled in behind it.
  expect(asked()).toEqual(['GET /memories?limit=20'])
})

describe('an answer', () => {
  const deleted = success({ deleted: true, revision: 1 })
  const read = (parts: Awaited<ReturnType<typeof setUp>>) => parts.ask('vynAiMemoryDelete', { id })

  it('outlives a renewal', async () => {
    const parts = await setUp(undefined, deleted)
    const { broker } = parts
    // The renewal puts another record of the same account in place, so a comparison by reference
    // would wrongly void the answer.
    parts.meanwhile.do = async () => broker.active && broker.renewActiveSession(broker.active)
    expect(await read(parts)).toEqual({ deleted: true, revision: 1 })
  })

  // In the second case the session has no proof when the request begins and gets one on the way.
  // `sameIdentity` accepts a proof missing on one side, and the scope of a workspace session
  // leaves the proof out.
  it.each([
    ['its credential has lapsed meanwhile', 'vyn'],
    ["the assistant's proof is yet to come", 'erpnext'],
  ] as const)('is given though %s', async (_, backend) => {
    const parts = await setUp(undefined, deleted)
    await parts.signIn(parts.auth.issue(backend, 'bea'))
    // As after a sleep: the timer that renews it still waits.
    if (backend === 'vyn') parts.clock.now = () => Date.parse(parts.clock.in(2 * HOUR))
    expect(await read(parts)).toEqual({ deleted: true, revision: 1 })
  })

  it('is void once another account was there, even if the first has come back', async () => {
    const parts = await setUp(undefined, deleted)
    const { auth, signIn } = parts
    // When the last check runs, ada is signed in again and it would pass. Only the listener has
    // seen bea in between.
    parts.meanwhile.do = async () => {
      await signIn(auth.issue('vyn', 'bea'))
      await signIn(auth.issue('vyn', 'ada'))
    }
    await expect(read(parts)).rejects.toThrow(CHANGED)
    // The mark of a replaced account belongs to one request, so the next one succeeds.
    parts.meanwhile.do = async () => {}
    expect(await read(parts)).toMatchObject({ deleted: true })
  })

  // The second sender's window is a copy with equal fields, and still another window.
  it.each<Partial<Sender>>([
    { window, mainFrame: false },
    { window: { ...window }, mainFrame: true },
  ])('goes to the page of the main window alone: %#', async from => {
    const parts = await setUp(from, deleted)
    await expect(read(parts)).rejects.toThrow(CHANGED)
    expect(parts.sent).toEqual([])
  })
})
