/*
 * Checks which page, list or redirect a path gives to an account. Lazy pages are replaced by empty
 * components that carry just a name, so a view can be compared as a short text without rendering
 * it. `show` fills in a request, calls the router as a plain function and returns that text with
 * the page's props. A large table covers two full accounts, and the later tests vary permissions,
 * files access and the remembered chat.
 */
import type { ComponentType, ReactElement } from 'react'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { RendererSession } from '../../shared/session.ts'
import { notOffered } from '../shell/files-access.ts'
import { rememberVynAiChat } from '../shell/index.ts'
import { erpnextSession, everyPermission, vynSession } from '../shell/sessions.fixture.ts'
import { type WorkspaceRequest, workspaceRoutes } from './workspace-routes.tsx'

/** Pages that aren't loaded, each with the name of what it would load. */
const { unloaded } = vi.hoisted(() => ({
  // Hoisted because the mock factories below run before the imports. The name is the last property
  // in the loader's source: `(await import('../records/index.ts')).ContactComposer` gives
  // "ContactComposer". A loader that ends in another way gets no name.
  unloaded: (load: () => unknown) => Object.assign(() => null, { displayName: /\.(\w+)\W*$/.exec(String(load))?.[1] }),
}))
vi.mock('../shell/lazy-page.tsx', () => ({ lazyPage: unloaded }))
// Replaces `listPage` alone; the rest of the module, with the record detail, stays real.
vi.mock('./record-panel.ts', async original => ({ ...(await original<object>()), listPage: unloaded }))

/**
 * The mocked pages have a `displayName`; a plain component such as `NoReleasedWorkspace` answers
 * with its function name.
 */
const nameOf = ({ type }: ReactElement) => {
  const { displayName, name } = type as ComponentType
  return displayName ?? name
}

/** A view in words: "→ path", "alone Page", "Page", "Page over List". */
const show = (path: string, session: RendererSession, changes: Partial<WorkspaceRequest> = {}) => {
  // `changes` is spread last, so a test can override any of the defaults.
  const view = workspaceRoutes({
    path,
    session,
    filesAccess: notOffered,
    onLogout: () => undefined,
    assistant: { onChatSelected: () => undefined, onCloseDocumentReview: () => undefined },
    ...changes,
  })
  if (view.kind === 'redirect') return { text: `→ ${view.to}`, props: {} }
  // A full page may still carry its list, but it isn't drawn beneath, so the text leaves it out:
  // `/inventory/I-1/full` is just "ReadOnlyRecordDetail".
  const list = view.kind === 'page' && view.list && !view.fullPage ? ` over ${nameOf(view.list)}` : ''
  const alone = view.kind === 'alone' ? 'alone ' : ''
  return { text: `${alone}${nameOf(view.page)}${list}`, props: view.page.props as Record<string, unknown> }
}

// Empties the storage so that no test sees what an earlier one left there.
beforeEach(() => window.localStorage.clear())

describe('an account with every permission', () => {
  // Some rows hold edge cases. `%E0%A4%A` is a cut-off escape that can't be decoded, so it names
  // no record. Chat numbers start at 1 and have no leading zero, so `0` and `012` lead home.
  // Unknown paths below `/sales/` lead to the invoices and not to the dashboard.
  it.each([
    ['/', 'DashboardPage', 'DashboardPage'],
    ['/activity', 'ActivityPage', '→ /'],
    ['/sales', '→ /sales/invoices', '→ /sales/invoices'],
    ['/sales/invoices', 'SalesInvoicesPage', 'SalesInvoicesPage'],
    ['/sales/reports/products', 'ProductsSoldReportPage', '→ /sales/invoices'],
    ['/sales/reports/salespeople', 'SalesPersonPerformancePage', '→ /sales/invoices'],
    ['/sales/new', 'SalesInvoiceComposer', 'SalesInvoiceComposer'],
    ['/sales/new/customer/C-1', 'SalesInvoiceComposer', 'SalesInvoiceComposer'],
    ['/sales/S-1', 'ReadOnlyRecordDetail over SalesInvoicesPage', 'ReadOnlyRecordDetail over SalesInvoicesPage'],
    ['/sales/S-1/edit', 'SalesInvoiceComposer', 'SalesInvoiceComposer'],
    ['/sales/S-1/full', '→ /sales/invoices', '→ /sales/invoices'],
    ['/purchases', '→ /purchases/invoices', '→ /purchases/invoices'],
    [
      '/purchases/P-1',
      'ReadOnlyRecordDetail over PurchaseInvoicesPage',
      'ReadOnlyRecordDetail over PurchaseInvoicesPage',
    ],
    ['/inventory', '→ /inventory/products', '→ /inventory/products'],
    ['/inventory/products/archive', 'ProductListPage', 'ProductListPage'],
    ['/inventory/new', 'ProductComposer', 'ProductComposer'],
    ['/inventory/I-1/edit', 'ProductComposer', 'ProductComposer'],
    ['/inventory/I-1', 'ReadOnlyRecordDetail over ProductListPage', 'ReadOnlyRecordDetail over ProductListPage'],
    ['/inventory/I-1/full', 'ReadOnlyRecordDetail', 'ReadOnlyRecordDetail'],
    ['/expenses', 'ExpenseListPage', 'ExpenseListPage'],
    ['/expenses/new', 'ExpenseComposer', '→ /'],
    ['/expenses/E-1/edit', 'ExpenseComposer', '→ /'],
    ['/projects', 'ProjectListPage', 'ProjectListPage'],
    ['/projects/P-1/tasks', 'ProjectTaskBoardPage', '→ /'],
    ['/wallet', 'WalletListPage', 'WalletListPage'],
    ['/wallet/PAY-1', 'ReadOnlyRecordDetail over WalletListPage', 'ReadOnlyRecordDetail over WalletListPage'],
    ['/settings', 'CompanyListPage', 'CompanyListPage'],
    ['/settings/connections', 'VynAiConnectionsPage', 'VynAiConnectionsPage'],
    ['/settings/background-ai', 'BackgroundAiSettingsPage', 'BackgroundAiSettingsPage'],
    ['/settings/%E0%A4%A', '→ /', '→ /'],
    ['/contacts', '→ /contacts/customers', '→ /contacts/customers'],
    ['/contacts/suppliers/archive', 'ContactListPage', 'ContactListPage'],
    ['/contacts/customer/new', 'ContactComposer', '→ /'],
    ['/contacts/supplier/S-1/edit', 'ContactComposer', '→ /'],
    [
      '/contacts/customer/C-1',
      'ReadOnlyRecordDetail over ContactListPage',
      'ReadOnlyRecordDetail over ContactListPage',
    ],
    ['/contacts/customer/C-1/full', 'ReadOnlyRecordDetail', 'ReadOnlyRecordDetail'],
    ['/outbox', 'CommunicationHistory', 'CommunicationHistory'],
    ['/vyn-ai', 'VynAiPage', 'VynAiPage'],
    ['/vyn-ai/chats/12', 'VynAiPage', 'VynAiPage'],
    ['/vyn-ai/chats/0', '→ /', '→ /'],
    ['/vyn-ai/chats/012', '→ /', '→ /'],
    ['/vyn-ai/customizations', 'VynAiCustomizationsPage', 'VynAiCustomizationsPage'],
    ['/native-approvals', 'NativeApprovalsPage', '→ /'],
    ['/nowhere', '→ /', '→ /'],
  ])('%s shows %s, and on Vyn POS %s', (path, onErpnext, onVyn) => {
    // Compares the whole text, so a list or a redirect that appears or vanishes fails the row too.
    expect(show(path, erpnextSession()).text).toBe(onErpnext)
    expect(show(path, vynSession()).text).toBe(onVyn)
  })
})

/**
 * Has just the named permissions and no assistant, whose availability alone would let an account
 * past the "alone" screen.
 */
const plain = (...permissions: string[]) => erpnextSession({ permissions, vynAiAvailable: undefined })

// With no permissions but the assistant available, "/" shows the empty workspace inside the frame
// and not alone. `/sales/x` leads to the wallet because that is tried before the settings. Without
// the assistant, `/settings/connections` is no page of its own, so "connections" is read as a
// record's id.
it.each([
  ['/', plain(), 'alone NoReleasedWorkspace', { nativeApprovals: true, fullName: 'Ada North' }],
  ['/native-approvals', plain(), 'NativeApprovalsPage', {}],
  ['/', erpnextSession({ permissions: [] }), 'NoReleasedWorkspace', { fullName: 'Ada North' }],
  ['/contacts', plain('suppliers'), '→ /contacts/suppliers', {}],
  ['/contacts', plain('contacts'), '→ /contacts/customers', {}],
  ['/', plain('suppliers', 'inventory'), '→ /contacts/suppliers', {}],
  ['/sales/x', plain('wallet', 'companies'), '→ /wallet', {}],
  ['/vyn-ai', plain('companies'), '→ /settings', {}],
  ['/settings/connections', plain('companies'), 'ReadOnlyRecordDetail over CompanyListPage', { id: 'connections' }],
])('%s of a narrower account', (path, session, text, props) => {
  const shown = show(path, session)
  expect(shown.text).toBe(text)
  // Compares just the props named in the row; others may be there.
  expect(shown.props).toMatchObject(props)
})

// While the access is unresolved a loader holds the path, so the user isn't sent away before the
// answer. After that a reason gets a page that can tell it, and no reason means a redirect.
it.each([
  [{ ...notOffered, resolved: false }, 'PageLoader'],
  [{ ...notOffered, enabled: true, write: true }, 'FilesPage'],
  [{ ...notOffered, reason: 'Ask Bo.' }, 'FilesUnavailablePage'],
  [notOffered, '→ /'],
])('shows the files as the access says: %j', (filesAccess, text) => {
  expect(show('/files', erpnextSession(), { filesAccess }).text).toBe(text)
})

it('gives pages what the account may do', () => {
  // The id is decoded after the path has been matched, so an escaped slash stays inside one id.
  expect(show('/inventory/A%2FB', erpnextSession()).props).toMatchObject({ domain: 'inventory', id: 'A/B' })
  expect(show('/inventory/products', erpnextSession()).props.canDelete).toBe(true)
  expect(show('/inventory/products', vynSession()).props.canDelete).toBe(false)
  // Leaving out `sales` takes away adding to an invoice but not creating a contact.
  expect(show('/contacts/customers', plain(...everyPermission.filter(name => name !== 'sales'))).props).toMatchObject({
    kind: 'customer',
    canCreate: true,
    canAddToInvoice: false,
  })
  // `customers` brings editing, while `contacts` opens the same list without it.
  expect(show('/contacts/customers', plain('customers')).props.canEdit).toBe(true)
  expect(show('/contacts/customers', plain('contacts')).props.canEdit).toBe(false)
  // The archive isn't given this prop at all, which differs from being given false.
  expect(show('/contacts/suppliers/archive', erpnextSession()).props.canCreate).toBeUndefined()
})

it('opens the chat that the same account had open last', () => {
  const session = vynSession()
  rememberVynAiChat(session, 31)
  expect(show('/vyn-ai', session).props.initialChatId).toBe(31)
  // A chat named in the path wins over the remembered one, and doesn't replace it: 31 is still
  // there below.
  expect(show('/vyn-ai/chats/7', session).props.initialChatId).toBe(7)
  // Another business is another scope, so it doesn't get chat 31.
  expect(show('/vyn-ai', vynSession({ vynAiScope: { source: 'native', businessId: 4 } })).props).toMatchObject({
    initialChatId: undefined,
  })
  // A number that isn't whole is ignored and leaves 31 in place; null forgets the chat.
  rememberVynAiChat(session, 1.5)
  expect(show('/vyn-ai', session).props.initialChatId).toBe(31)
  rememberVynAiChat(session, null)
  expect(show('/vyn-ai', session).props.initialChatId).toBeUndefined()
})
