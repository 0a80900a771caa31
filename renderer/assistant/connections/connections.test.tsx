import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, renderHook, waitFor } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import type {
  VynAiConnection,
  VynAiConnectionEvent,
  VynAiConnectionList,
  VynAiConnectionProvider,
} from '../../../shared/assistant/index.ts'
import { applyVynAiConnectionEvent, hasActiveVynAiEmailConnection } from './connected-accounts.ts'
import { useVynAiConnections } from './use-connections.ts'

afterEach(cleanup)

/**
 * `at` has to stay a single digit, because the last group of a UUID has twelve characters and
 * eleven are written out.
 */
const id = (at: number) => `00000000-0000-4000-8000-00000000000${at}`
const connection = (at: number, provider = 'google', status: VynAiConnection['status'] = 'active') =>
  ({ id: id(at), provider, account_email: `${at}@north.test`, status }) as VynAiConnection
const offered = (provider: string, category: VynAiConnectionProvider['category']) =>
  ({ provider, category, name: provider }) as VynAiConnectionProvider
/**
 * The address is null unless a case sets it, so an event normally says nothing about the name of
 * its account.
 */
const event = (at: number, more: Partial<VynAiConnectionEvent> = {}): VynAiConnectionEvent => ({
  kind: 'connection',
  schema_version: 1,
  type: 'connection',
  id: id(at),
  provider: 'google',
  account_email: null,
  status: 'active',
  occurred_at: null,
  ...more,
})

it.each([
  ['revoked', event(1, { status: 'revoked' }), []],
  ['of another one, revoked', event(2, { status: 'revoked' }), [['1@north.test', 'active']]],
  ['without a name', event(1, { status: 'needs_reauth' }), [['1@north.test', 'needs_reauth']]],
  ['renamed', event(1, { account_email: 'new@north.test' }), [['new@north.test', 'active']]],
  [
    'new',
    event(2),
    [
      ['1@north.test', 'active'],
      ['Gmail', 'active'],
    ],
  ],
  [
    'of an unknown provider',
    event(2, { provider: 'shared_calendar' }),
    [
      ['1@north.test', 'active'],
      ['Shared Calendar', 'active'],
    ],
  ],
])('takes an event of an account that is %s', (_, event, rows) => {
  // The list starts with account 1, active. An event for id 1 changes or removes that row, while
  // one for id 2 adds a row unless it is a revocation. With no address to show, the new row is
  // named after its provider: `shared_calendar` becomes `Shared Calendar`.
  const connections = applyVynAiConnectionEvent([connection(1)], event)
  expect(connections.map(({ account_email, status }) => [account_email, status])).toEqual(rows)
})

it.each([
  [[connection(1, 'imap_smtp')], [], true],
  [[connection(1, 'google')], [offered('imap_smtp', 'email')], false],
  [[connection(1, 'google', 'needs_reauth')], [], false],
  [[connection(1, 'team_chat')], [offered('team_chat', 'messaging')], false],
])('knows whether there is mail (%#)', (connections, providers, expected) => {
  // `imap_smtp` counts as mail even with no providers listed, while an active `team_chat` offered
  // as messaging does not.
  expect(hasActiveVynAiEmailConnection({ connections, providers })).toBe(expected)
})

/** The accounts as a screen has them, and the events that it hears. */
const listen = (connections: () => Promise<VynAiConnectionList>) => {
  // Does nothing until the hook subscribes and puts its listener here.
  let tell: (event: VynAiConnectionEvent) => void = () => undefined
  const onVynAiConnectionEvent = (listener: typeof tell) => {
    tell = listener
    return () => undefined
  }
  // Has to be in place before the hook renders, which needs both the reading and the subscription.
  Object.assign(window, { orvanta: { vynAi: { connections }, realtime: { onVynAiConnectionEvent } } })
  // A client of its own keeps lists cached by one test out of the next.
  const client = new QueryClient()
  const { result } = renderHook(useVynAiConnections, {
    wrapper: ({ children }) => <QueryClientProvider client={client}>{children}</QueryClientProvider>,
  })
  // Looks up `tell` at the time of the call, so it reaches the listener subscribed by then; `act`
  // lets React finish the update before the test goes on.
  return { result, tell: (event: VynAiConnectionEvent) => act(() => tell(event)) }
}

it('shows an event at once and reads again; a failure keeps what was read', async () => {
  const connections = vi.fn<() => Promise<VynAiConnectionList>>(async () => ({
    connections: [connection(1)],
    providers: [],
  }))
  const { result, tell } = listen(connections)
  expect(result.current).toMatchObject({ loading: true, loaded: false })
  await waitFor(() => expect(result.current.connections).toHaveLength(1))

  // Fails just the reading that the event sets off; later ones get the usual list again. The error
  // has no text, so the hook's own sentence is expected.
  connections.mockRejectedValueOnce(new Error(''))
  tell(event(2))
  await waitFor(() => expect(result.current.error).toBe('Connected accounts could not be loaded.'))
  expect(result.current).toMatchObject({ loading: false, lastEvent: { id: id(2) } })
  // Account 1 was read and account 2 came with the event; the failed reading removes neither.
  expect(result.current.connections).toHaveLength(2)
  // A reading that succeeds replaces the list, so account 2, known from the event alone, is gone
  // and the error is cleared.
  await act(result.current.refresh)
  await waitFor(() => expect(result.current).toMatchObject({ error: '', connections: [{ id: id(1) }] }))
})

it('asks anew when an event comes before the first answer, which may not know of it', async () => {
  // Holds the resolver of each request, so the test chooses when the answers arrive.
  const answers: ((list: VynAiConnectionList) => void)[] = []
  const { result, tell } = listen(() => new Promise(answer => answers.push(answer)))
  tell(event(1))
  // The second request is there although the first is still unanswered.
  await waitFor(() => expect(answers).toHaveLength(2))
  answers[0]?.({ connections: [], providers: [] })
  answers[1]?.({ connections: [connection(1)], providers: [] })
  await waitFor(() => expect(result.current.loaded).toBe(true))
  // The first answer was empty, so this one account shows that the later answer counts.
  expect(result.current.connections).toHaveLength(1)
})
