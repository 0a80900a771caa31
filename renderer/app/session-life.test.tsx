/*
 * Checks that renewing the session in the middle of connecting a provider keeps the connections
 * page and its notice. A scripted bridge plays the main process, and promises that the test
 * settles itself fix the order: connect, renewal, answer to the connect, answer to the second
 * reading.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import type { OrvantaBridge } from '../../bridge/index.ts'
import { VynAiConnectionsPage } from '../assistant/connections/connections-page.tsx'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { queryClient, readScreen, useAppStore } from '../shell/index.ts'
import { erpnextSession } from '../shell/sessions.fixture.ts'
import { useSessionSource } from './session-life.ts'

afterEach(cleanup)

it('a renewal on the way to a provider’s sign-in leaves the page waiting for it', async () => {
  const main = scriptBridge()
  const google = { id: '1', provider: 'google', account_email: 'ada@north.test', status: 'active' }
  const offered = { provider: 'google', name: 'Google', category: 'calendar', kind: 'oauth', available: true }
  const list = { connections: [google], providers: [{ ...offered, multiple: true }] }
  // A promise with its own switch. The executor runs at once, so the empty answer is replaced
  // before held returns; act lets React finish its updates before the test goes on.
  const held = () => {
    let answer = (_: object): void => undefined
    const promise = new Promise<object>(resolve => {
      answer = resolve
    })
    return { promise, answer: (value: object) => act(async () => answer(value)) }
  }
  const connections = vi.fn<() => Promise<object>>(async () => list)
  const started = held()
  Object.assign(main.bridge.vynAi, { connections, startConnection: () => started.promise })
  Object.assign(main.bridge.realtime, { onVynAiConnectionEvent: () => () => undefined })
  main.bridge.session.restore.mockResolvedValue(erpnextSession())
  // Shows the page only while the store has a session, so losing it even briefly would unmount the
  // page and its state.
  const Page = () => {
    useSessionSource(main.bridge.session as unknown as OrvantaBridge['session'])
    return useAppStore(state => state.session) && <VynAiConnectionsPage />
  }
  render(
    <QueryClientProvider client={queryClient}>
      <Page />
    </QueryClientProvider>,
  )
  await screen.findByText('ada@north.test')
  fireEvent.click(await screen.findByRole('button', { name: /^Connect/ }))
  const again = held()
  // The second reading stays open, so the sign-in's start is answered while the list is still
  // being read again.
  connections.mockReturnValue(again.promise)
  await main.tell('updated', erpnextSession())
  readScreen(queryClient)
  await started.answer({ expires_at: null })
  // Once for the first showing, once for the reading after the renewal.
  await vi.waitFor(() => expect(connections).toHaveBeenCalledTimes(2))
  await again.answer(list)
  await screen.findByText('ada@north.test')
  // Uses getByText, which doesn't wait: the notice must still be there after the list has arrived.
  screen.getByText('Finish signing in with Google in your browser.')
})
