/*
 * Tests the connections page on two levels. A table first runs isSignedIn as a plain function over
 * lists and events; then the whole page is rendered with stubbed services on window, and driven
 * through its buttons. The stubs are shared by the page tests and get their default answers before
 * each one, so a test changes just the answers it is about. Rereads are provoked by window focus,
 * by the page's own actions or by invalidating the query client.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { VynAiConnection, VynAiConnectionEvent, VynAiConnectionProvider } from '../../../shared/assistant/index.ts'
import { useAppStore } from '../../shell/index.ts'
import { erpnextSession, vynSession } from '../../shell/sessions.fixture.ts'
import { VynAiConnectionsPage } from './connections-page.tsx'
import { isSignedIn, type PendingSignIn } from './provider-sign-in.ts'

/**
 * Takes one digit, which brings the last group to the twelve characters of a UUID.
 */
const id = (at: number) => `00000000-0000-4000-8000-00000000000${at}`
/**
 * The cast allows the fields that these tests don't need to be left out.
 */
const account = (at: number, status: VynAiConnection['status'] = 'active', provider = 'google') =>
  ({
    id: id(at),
    provider,
    account_email: `${at}@north.test`,
    status,
    connected_at: null,
    last_used_at: null,
  }) as VynAiConnection
const heard = (at: number, status: VynAiConnection['status'] = 'active', provider = 'google') =>
  ({ id: id(at), provider, status }) as VynAiConnectionEvent

describe('a sign-in at a provider', () => {
  // Account 1 works and account 2 has to sign in, so the table can tell a repaired account from
  // one that was fine all along.
  const before = [account(1), account(2, 'needs_reauth')]
  // An event heard before the sign-in began. Its account 3 is active, at the right provider and
  // not in the list, so it would pass for a success if old events counted. Passing it again as the
  // last event means that nothing new was heard.
  const early = heard(3)
  const pending: PendingSignIn = { provider: 'google', name: 'Gmail', expiresAt: null, before, lastEvent: early }

  it.each<[string, VynAiConnection[], VynAiConnectionEvent | null, boolean]>([
    ['nothing new', before, early, false],
    ['a new account', [...before, account(4)], early, true],
    ['a new account that has to sign in', [...before, account(4, 'needs_reauth')], early, false],
    ['the account that had to sign in', [account(1), account(2)], early, true],
    ['another provider’s account', [...before, account(4, 'active', 'microsoft')], early, false],
    ['an event of a new account', before, heard(4), true],
    ['an event of a new account that has to sign in', before, heard(4, 'needs_reauth'), true],
    ['an event of an account that worked before', before, heard(1), false],
    ['an event of the account that had to sign in', before, heard(2), true],
    ['an event that it still has to', before, heard(2, 'needs_reauth'), false],
    ['an event of an account that went', before, heard(4, 'revoked'), false],
    ['an event of another provider', before, heard(4, 'active', 'microsoft'), false],
  ])('%s', (_, connections, lastEvent, isOver) => {
    expect(isSignedIn(pending, connections, lastEvent)).toBe(isOver)
  })
})

/**
 * Three different situations: google takes several accounts, harbour takes one, and chat is listed
 * but can't be connected.
 */
const providers = [
  { provider: 'google', name: 'Gmail', category: 'email', kind: 'oauth', available: true, multiple: true },
  { provider: 'harbour', name: 'Harbour', category: 'storage', kind: 'oauth', available: true, multiple: false },
  { provider: 'chat', name: 'Chat', category: 'messaging', kind: 'oauth', available: false, multiple: true },
] as VynAiConnectionProvider[]

describe('the page', () => {
  const list = { connections: [account(1), account(2, 'needs_reauth')], providers }
  const vynAi = {
    connections: vi.fn<() => Promise<object>>(),
    startConnection: vi.fn<(input: object) => Promise<object>>(),
    testConnection: vi.fn<(input: object) => Promise<object>>(),
    deleteConnection: vi.fn<(input: object) => Promise<object>>(),
  }
  const accountsWithStatus = vi.fn<() => Promise<object>>()
  // Waits for the title of the storage panel, which appears once the providers have been read,
  // since harbour is the storage provider. A test that passes its own client can reach the page's
  // cached data afterwards.
  const open = (session = vynSession(), client = new QueryClient()) => {
    act(() => useAppStore.setState({ session }))
    render(
      <QueryClientProvider client={client}>
        <VynAiConnectionsPage />
      </QueryClientProvider>,
    )
    return screen.findByText('Files and storage')
  }
  beforeEach(() => {
    vynAi.connections.mockResolvedValue(list)
    accountsWithStatus.mockResolvedValue({ accounts: [], native: null })
    // Subscribing hands back an unsubscribe function that does nothing, so no event arrives in the
    // page tests.
    const realtime = { onVynAiConnectionEvent: () => () => undefined }
    Object.assign(window, { orvanta: { vynAi, realtime, communications: { accountsWithStatus } } })
  })
  afterEach(() => {
    cleanup()
    // Clearing forgets the recorded calls but keeps the answers that were set, which is why
    // beforeEach sets the two reads again.
    vi.clearAllMocks()
  })

  it('waits for a browser sign-in, and looks again when the window is used', async () => {
    await open()
    vynAi.startConnection.mockResolvedValue({ authorization_url: '', state: '', expires_at: null })
    // Account 2 is the one with needs_reauth, so there is exactly one such button.
    fireEvent.click(screen.getByRole('button', { name: 'Sign in again' }))
    // The provider is called Gmail in the list, but the panel speaks of Google, where the user
    // really signs in.
    await screen.findByText('Finish signing in with Google in your browser.')
    expect(vynAi.startConnection).toHaveBeenCalledWith({ provider: 'google', redirect: 'desktop' })
    // Account 2 now works, which is what ends the wait once the list has been reread.
    vynAi.connections.mockResolvedValue({ ...list, connections: [account(1), account(2)] })
    // Focus is fired anew on each try, until the reread list has reached the page and the panel is
    // gone.
    await waitFor(() => {
      fireEvent.focus(window)
      expect(screen.queryByText(/^Finish signing in/)).toBeNull()
    })

    // The link has run out by the time the answer comes, so the panel goes straight to its expired
    // form.
    vynAi.startConnection.mockResolvedValue({ expires_at: '2026-01-01T00:00:00Z' })
    fireEvent.click(screen.getByRole('button', { name: 'Connect Harbour' }))
    await screen.findByText('That sign-in link has expired.')
    // An error without a message makes the page use its own sentence.
    vynAi.startConnection.mockRejectedValue(new Error(''))
    fireEvent.click(screen.getByRole('button', { name: 'Connect Harbour' }))
    await screen.findByText('Harbour could not be connected right now.')
  })

  it('doesn’t say that nothing is connected when nobody could tell', async () => {
    vynAi.connections.mockRejectedValue(new Error('The line is cut.'))
    // With the read failing, no provider panel appears and the wait inside open rejects. The catch
    // keeps that from failing the run as an unhandled rejection.
    void open(erpnextSession()).catch(() => undefined)
    await screen.findByText('The line is cut.')
    expect(screen.queryByText(/^No personal accounts connected|^Nothing yet/)).toBeNull()
  })

  it('says at an account how its test went, and keeps it until it is gone', async () => {
    await open()
    // A function, so that each use queries the rows as they are at that moment.
    const rows = () => within(screen.getByRole('list', { name: 'Connected accounts' })).getAllByRole('listitem')
    // A refused test is an answer that carries an error, not a rejected call.
    vynAi.testConnection.mockResolvedValue({ error: { code: 'IMAP_AUTH_FAILED', message: 'Refused' } })
    fireEvent.click(screen.getByRole('button', { name: 'Test 1@north.test' }))
    await waitFor(() => expect(rows()[0]?.textContent).toContain('Refused'))

    fireEvent.click(screen.getByRole('button', { name: 'Disconnect 1@north.test' }))
    // The first attempt fails and later ones succeed. The dialog has to stay open after the
    // failure, or the second click would find no button.
    vynAi.deleteConnection.mockRejectedValueOnce(new Error('Not now')).mockResolvedValue({})
    fireEvent.click(screen.getByRole('button', { name: 'Disconnect' }))
    await screen.findByText('Not now')
    vynAi.connections.mockResolvedValue({ ...list, connections: [account(2)] })
    fireEvent.click(screen.getByRole('button', { name: 'Disconnect' }))
    await waitFor(() => expect(rows()).toHaveLength(1))
  })

  // A workspace isn't offered email providers, so google can't come back there though it can at a
  // POS. Chat can't come back at a POS because it is unavailable.
  it.each([
    ['a POS', vynSession(), 'google', 'You can connect it again at any time.'],
    ['a workspace', erpnextSession(), 'google', 'It can’t be connected again from here.'],
    ['a workspace', erpnextSession(), 'harbour', 'You can connect it again at any time.'],
    ['a POS', vynSession(), 'chat', 'It can’t be connected again from here.'],
  ])('of %s tells whether an account can come back before it goes (%#)', async (_, session, provider, told) => {
    vynAi.connections.mockResolvedValue({ providers, connections: [account(1, 'active', provider)] })
    await open(session)
    fireEvent.click(screen.getByRole('button', { name: 'Disconnect 1@north.test' }))
    expect(screen.getByRole('alertdialog').textContent).toContain(`Vyn forgets its sign-in. ${told}`)
  })

  it('of a workspace offers no mail providers, and tells why there are no mailboxes', async () => {
    vynAi.connections.mockResolvedValue({ providers, connections: [account(1, 'active', 'harbour')] })
    await open(erpnextSession())
    expect(screen.queryByRole('heading', { name: 'Email' })).toBeNull()
    // Harbour takes one account and has it, so its button is off although the provider is
    // available.
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Connect Harbour' }).disabled).toBe(true)
    expect(screen.getByRole('button', { name: 'Connect Chat' }).title).toBe(
      'Chat is not available for your workspace yet.',
    )
    await screen.findByText('0 mailboxes')
    expect(screen.getByText(/^Your ERPNext site did not answer/)).toBeTruthy()
    const settings = screen.getByRole<HTMLAnchorElement>('link', { name: 'Open ERPNext mail settings' })
    // The user's id is one segment of the path, so its @ has to appear as %40.
    expect(settings.href).toBe('https://north.enterprise.vyn.test/app/user/ada%40north.test')
  })

  it('keeps the mailboxes of a workspace that could not be read anew', async () => {
    const mailbox = {
      source: 'erpnext',
      key: 'a',
      label: 'Accounts',
      address: 'a@north.test',
      status: 'configured',
      capabilities: [],
    }
    accountsWithStatus.mockResolvedValue({ accounts: [mailbox], native: null })
    const client = new QueryClient()
    await open(erpnextSession(), client)
    await screen.findByText('Accounts')
    accountsWithStatus.mockRejectedValue(new Error('The site is away'))
    // Makes the page read again with the mailboxes now failing; the earlier result must stay on
    // screen beside the error.
    await act(() => client.invalidateQueries())
    await screen.findByText('Vyn could not load your ERPNext mailboxes. Try again.')
    expect(screen.getByText('Accounts')).toBeTruthy()
  })
})
