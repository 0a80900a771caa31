import { QueryClientProvider, useQuery } from '@tanstack/react-query'
import { act, cleanup, render, screen, waitFor } from '@testing-library/react'
import { StrictMode, useState } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RendererSession } from '../../shared/session.ts'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { navigate, pathname, queryClient, useAppStore } from '../shell/index.ts'
import { erpnextSession, vynSession } from '../shell/sessions.fixture.ts'
import { App } from './app.tsx'

// Loaded now, so that no test waits for it.
import '../session/index.ts'
import './workspace.tsx'

let made = 0
/** Pages that tell which of them is which. */
const standIns = (...names: string[]) => {
  const page = (name: string) => (props: object) => {
    const [instance] = useState(() => ++made)
    return <output data-testid={name} data-instance={instance} data-props={JSON.stringify(props)} />
  }
  return Object.fromEntries(names.map(name => [name, page(name)]))
}
vi.mock('../approvals/index.ts', () => standIns('NativeApprovalsPage'))
vi.mock('../assistant/index.ts', () => standIns('VynAiPage', 'VynAiConnectionsPage'))
vi.mock('../automations/index.ts', () => standIns('VynAiCustomizationsPage'))
vi.mock('../record-detail/index.ts', () => standIns('ReadOnlyRecordDetail'))
vi.mock('../records/index.ts', () => standIns('ProductListPage'))
vi.mock('../sales/index.ts', () => standIns('SalesInvoicesPage', 'WalletListPage'))
vi.mock('../dashboard/index.ts', () => ({
  DashboardPage: () => <p>{useQuery({ queryKey: ['figures'], queryFn: figures }).data ?? 'reading'}</p>,
}))

const figures = vi.fn<() => Promise<string>>()

let main: ReturnType<typeof scriptBridge>

beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  queryClient.clear()
  window.localStorage.clear()
  navigate('/', { replace: true })
  figures.mockReset()
  figures.mockResolvedValue('42')
  main = scriptBridge()
})
afterEach(cleanup)

const start = (session: RendererSession | null, path = '/') => {
  navigate(path, { replace: true })
  main.bridge.session.restore.mockResolvedValue(session)
  return render(
    <StrictMode>
      <QueryClientProvider client={queryClient}>
        <App />
      </QueryClientProvider>
    </StrictMode>,
  )
}

const instance = async (name: string) => (await screen.findByTestId(name)).dataset.instance
const go = (path: string) => act(async () => navigate(path))

it('says when it was opened without its bridge', () => {
  Object.assign(window, { orvanta: undefined })
  start(null)
  expect(screen.getByRole('heading').textContent).toBe('Orvanta could not start')
})

it('shows the sign-in page when nothing can be restored', async () => {
  start(null)
  expect(screen.getByRole('status').textContent).toBe('Connecting your business…')
  await screen.findByText('Preparing sign in…')
  expect(main.bridge.session.restore).toHaveBeenCalledOnce()
})

it('says why a session could not be restored, and tries again', async () => {
  const reason = 'You are still signed in, but Orvanta could not reach your business.'
  main.bridge.session.restore.mockRejectedValueOnce(new Error(reason)).mockRejectedValueOnce(new Error(reason))
  start(null)
  const again = () => screen.findByRole('button', { name: 'Try again' })
  await act(async () => (await again()).click())
  await screen.findByText(reason)
  main.bridge.session.restore.mockResolvedValue(erpnextSession())
  await act(async () => (await again()).click())
  await screen.findByText('42')
})

it('leaves no listener behind', async () => {
  const { unmount } = start(erpnextSession())
  await screen.findByText('42')
  expect(main.listening()).toBeGreaterThan(0)
  unmount()
  expect(main.listening()).toBe(0)
})

it('keeps the frame while a path leads on to another', async () => {
  start(erpnextSession(), '/wallet')
  await screen.findByTestId('WalletListPage')
  const frame = screen.getByRole('main')
  await go('/sales')
  await screen.findByTestId('SalesInvoicesPage')
  expect(pathname()).toBe('/sales/invoices')
  expect(screen.getByRole('main')).toBe(frame)
  expect(frame.closest('[inert]')).toBeNull()
})

it('keeps the pages that live on and makes the others anew', async () => {
  start(erpnextSession(), '/inventory/products')
  const list = await instance('ProductListPage')
  await go('/inventory/products/archive')
  expect(await instance('ProductListPage')).toBe(list)

  await go('/inventory/I-1')
  const behind = await screen.findByTestId('ProductListPage')
  expect(behind.dataset.instance).toBe(list)
  await waitFor(() => expect(behind.closest('[inert][aria-hidden="true"]')).not.toBeNull())
  const panel = await instance('ReadOnlyRecordDetail')
  await go('/inventory/I-1/full')
  expect(await instance('ReadOnlyRecordDetail')).toBe(panel)
  expect(behind.closest('[style*="display: none"]')).not.toBeNull()
  await go('/inventory/I-2/full')
  expect(await instance('ReadOnlyRecordDetail')).not.toBe(panel)
  await go('/inventory/products')
  expect(await instance('ProductListPage')).toBe(list)

  await go('/vyn-ai')
  const chat = await instance('VynAiPage')
  await go('/vyn-ai/chats/5')
  expect(await instance('VynAiPage')).toBe(chat)
})

it('keeps what is on screen after a renewal and reads it again behind it, also without a network', async () => {
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  window.dispatchEvent(new Event('offline'))
  start(erpnextSession())
  await screen.findByText('42')
  await main.tell('status', 'live')
  let answer = (_: string): void => undefined
  figures.mockReturnValue(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  const { permissions } = erpnextSession()
  await main.tell('updated', erpnextSession({ permissions: [...permissions, 'contacts'].reverse() }))
  // Its connection is a new one, after which all is read in any case.
  expect(figures).toHaveBeenCalledTimes(1)
  await main.tell('status', 'connecting')
  screen.getByText('42')
  await main.tell('status', 'live')
  expect(figures).toHaveBeenCalledTimes(2)
  screen.getByText('42')
  await act(async () => answer('43'))
  await screen.findByText('43')
  expect(useAppStore.getState().connection).toBe('live')
})

it('reads anew what a page could not draw, when the user tries it again', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  figures.mockResolvedValueOnce({ malformed: true } as never)
  start(erpnextSession())
  await act(async () => (await screen.findByRole('button', { name: 'Try this screen again' })).click())
  await screen.findByText('42')
})

it.each<[string, Partial<RendererSession>]>([
  ['a right', { permissions: ['dashboard'] }],
  ['a company', { companies: erpnextSession().companies.slice(1) }],
  ['a location', { warehouses: erpnextSession().warehouses.slice(1) }],
  ['its assistant to another business', { vynAiScope: { source: 'enterprise', businessId: 4 } }],
])('clears everything at once when the account lost %s', async (_, changes) => {
  start(erpnextSession())
  await screen.findByText('42')
  figures.mockReturnValue(new Promise(() => undefined))
  await main.tell('updated', erpnextSession(changes))
  await screen.findByText('reading')
  expect(useAppStore.getState().connection).toBe('connecting')
})

it('never shows what was asked for another account', async () => {
  let answer = (_: string): void => undefined
  figures.mockReturnValueOnce(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  start(erpnextSession())
  await screen.findByText('reading')
  figures.mockResolvedValue('43')
  await main.tell('updated', erpnextSession({ permissions: ['dashboard'] }))
  await act(async () => answer('42'))
  await screen.findByText('43')
})

it('takes an open chat back to the start when the account changes, and only then', async () => {
  start(vynSession(), '/vyn-ai/chats/5')
  const chat = await instance('VynAiPage')
  await main.tell('updated', vynSession())
  expect([pathname(), await instance('VynAiPage')]).toEqual(['/vyn-ai/chats/5', chat])
  // Without its proof the assistant is only late.
  await main.tell('updated', vynSession({ vynAiAvailable: undefined, vynAiScope: undefined }))
  expect([pathname(), await instance('VynAiPage')]).toEqual(['/vyn-ai/chats/5', chat])
  const other = vynSession({ vynAiScope: { source: 'native', businessId: 4 } })
  await main.tell('updated', other)
  expect(pathname()).toBe('/vyn-ai')
  expect(await instance('VynAiPage')).not.toBe(chat)
  await go('/vyn-ai/customizations')
  await main.tell('updated', vynSession())
  expect(pathname()).toBe('/vyn-ai/customizations')
})

it('begins anew for another person, and goes on for the same', async () => {
  start(erpnextSession(), '/wallet')
  const list = await instance('WalletListPage')
  await main.tell('updated', erpnextSession({ permissions: ['dashboard', 'wallet'] }))
  expect(await instance('WalletListPage')).toBe(list)
  await main.tell('updated', erpnextSession({ user: { id: 'bea', email: 'bea@north.test', fullName: 'Bea' } }))
  expect(await instance('WalletListPage')).not.toBe(list)
})

it('shows the sign-in page after the session expired', async () => {
  start(erpnextSession())
  await screen.findByText('42')
  await main.tell('expired')
  await screen.findByText(/session has expired/)
  expect(useAppStore.getState().connection).toBe('expired')
})

it('signs out even when the stored session could not be removed, and says so', async () => {
  start(erpnextSession({ permissions: [], vynAiAvailable: undefined }))
  main.bridge.session.logout.mockRejectedValue(new Error('The keyring is locked.'))
  const button = await screen.findByRole('button', { name: 'Log out' })
  await act(async () => button.click())
  expect((await screen.findByRole('alert')).textContent).toContain('The keyring is locked.')
  expect(useAppStore.getState()).toMatchObject({ session: null, connection: 'offline' })
})

it('uses a target up only once, though development mounts everything twice', async () => {
  const { takeDocumentNavigation } = main.bridge.vynAi
  takeDocumentNavigation.mockResolvedValueOnce({ chatId: 9, iterationId: 'i-1' })
  start(vynSession())
  const chat = await screen.findByTestId('VynAiPage')
  expect(pathname()).toBe('/vyn-ai/chats/9')
  expect(takeDocumentNavigation).toHaveBeenCalledOnce()
  expect(JSON.parse(chat.dataset.props ?? '')).toMatchObject({ documentReview: { chatId: 9, iterationId: 'i-1' } })
  expect(main.bridge.approvalInbox.takeNavigation).not.toHaveBeenCalled()

  await main.tell('updated', vynSession({ vynAiScope: { source: 'native', businessId: 4 } }))
  const next = await screen.findByTestId('VynAiPage')
  expect(JSON.parse(next.dataset.props ?? '')).not.toHaveProperty('documentReview')
})

it('follows a target also when the session is renewed while it is asked for', async () => {
  start(vynSession())
  await act(async () => undefined)
  let answer = (_: object): void => undefined
  main.bridge.vynAi.takeDocumentNavigation.mockReturnValueOnce(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  await main.tell('document')
  await main.tell('updated', vynSession())
  await act(async () => answer({ chatId: 9, iterationId: 'i-1' }))
  const chat = await screen.findByTestId('VynAiPage')
  expect(JSON.parse(chat.dataset.props ?? '')).toMatchObject({ initialChatId: 9, documentReview: { chatId: 9 } })
})

it('tells how a decision ended to somebody who has left the approvals meanwhile, and only then', async () => {
  const at = (viewId: string, phase: string) => ({
    type: 'state',
    state: { viewId, phase, message: `${viewId} is done` },
  })
  start(erpnextSession(), '/native-approvals')
  await screen.findByTestId('NativeApprovalsPage')
  await main.tell('review', at('first', 'submitting'), at('first', 'completed'))
  await go('/wallet')
  await main.tell('review', at('first', 'closed'))
  expect(screen.queryByText('first is done')).toBeNull()
  await go('/native-approvals')
  await main.tell('review', at('second', 'submitting'))
  await go('/wallet')
  await main.tell('review', at('second', 'completed'))
  expect(screen.getByText('second is done')).toBeTruthy()
  await act(async () => screen.getByRole('button', { name: 'Open approvals' }).click())
  expect(pathname()).toBe('/native-approvals')
  expect(screen.queryByText('second is done')).toBeNull()
})

const pending = { requestId: 'r', expiresAt: 0 }

it.each([
  ['approvals', 'approvalInbox.takeNavigation', true, '/wallet', '/native-approvals'],
  ['background', 'backgroundAi.takeNavigation', { chatId: 6 }, '/wallet', '/vyn-ai/chats/6'],
  ['voice', 'voiceShortcut.pending', pending, '/vyn-ai/customizations', '/vyn-ai'],
  ['voice', 'voiceShortcut.pending', pending, '/vyn-ai/chats/5', '/vyn-ai/chats/5'],
])('follows an announced target: %s, %s', async (event, member, answer, path, target) => {
  start(erpnextSession(), path)
  await act(async () => undefined)
  const [group = '', request = ''] = member.split('.')
  const requests = Reflect.get(main.bridge, group) as Record<string, ReturnType<typeof vi.fn>>
  requests[request]?.mockResolvedValue(answer)
  await main.tell(event)
  expect(pathname()).toBe(target)
})
