/*
 * Pins down which features a build has, which rights open which areas, and which paths lead to a
 * record or an editor. Accounts are plain objects of permissions and companies, and the routes are
 * asked against the real `releaseCapabilities`, so a feature missing from the build would fail the
 * route cases as well. The last tests go both ways: from a path to its parts, and from a document
 * to its path.
 */
import { expect, it } from 'vitest'
import { releaseContactAccess, releaseInventoryAccess } from './access-rules.ts'
import { capabilitiesOf, releaseCapabilities, releaseCapabilitiesForBackend } from './release-capabilities.ts'
import {
  isReleaseRoute,
  matchReleaseContactComposerRoute,
  matchReleaseContactDetailRoute,
  matchReleaseDetailRoute,
  matchReleaseSalesInvoiceComposerRoute,
  releaseNotificationRoute,
  releaseSearchRoute,
} from './release-routes.ts'
import { everyPermission } from './sessions.fixture.ts'

/**
 * Has a company, so that the outcome hangs on the permissions alone.
 */
const holding = (permissions: string[]) => ({ permissions, companies: ['Acme'] })

it('has every feature whose server methods it has', () => {
  expect(Object.values(releaseCapabilities)).not.toContain(false)
  // Takes away the method that most features share; what is left are the entries of `needs`
  // without 'record_detail'. They come in the order of `needs`, so moving entries there changes
  // this list.
  const crippled = capabilitiesOf(name => name !== 'record_detail')
  expect(Object.entries(crippled).flatMap(([name, has]) => (has ? name : []))).toEqual([
    'dashboard',
    'inventoryProductBrandCreate',
    'inventoryProductCategoryCreate',
    'salesInvoiceCreate',
    'salesInvoiceEdit',
    'salesInvoiceDelete',
    'salesReports',
    'shiftFilter',
    'files',
  ])
})

it('switches off what Vyn POS lacks, and only there', () => {
  expect(releaseCapabilitiesForBackend('vyn')).toMatchObject({
    activity: false,
    invoiceDueDateViews: false,
    files: true,
  })
  // Without a back end the views by due date are on as well.
  expect(Object.values(releaseCapabilitiesForBackend())).not.toContain(false)
})

// 'contacts' alone opens the customers, but beside 'suppliers' it no longer does: then 'customers'
// must be held too.
it.each([
  [['contacts'], true, true, false],
  [['contacts', 'suppliers'], true, false, true],
  [['customers', 'suppliers'], true, true, true],
  [['dashboard'], false, false, false],
])('opens contacts with %j', (permissions, directory, customers, suppliers) => {
  expect(releaseContactAccess(holding(permissions))).toEqual({ directory, customers, suppliers })
})

it('opens the stock history only together with the products', () => {
  expect(releaseInventoryAccess(holding(['inventory_history']))).toEqual({ directory: false, history: false })
  expect(releaseInventoryAccess(holding(['inventory_history', 'inventory']))).toEqual({
    directory: true,
    history: true,
  })
})

const long = (length: number) => 'x'.repeat(length)

// An id is judged decoded and in lower case: 'NEW' is as reserved as 'new', yet only the exact
// 'new' opens the editor. 'Reports' is refused elsewhere but may be a company's name under
// settings. 140 characters pass and 141 don't; a leading space, a control character and an escape
// that can't be decoded are refused even with every permission.
it.each([
  ['/sales/S-1', ['sales'], false],
  ['/sales/S-1', ['sales', 'dashboard'], true],
  ['/contacts/customer/new', ['customers'], true],
  ['/contacts/customer/NEW', ['customers'], false],
  ['/contacts/customer/C-1/full', ['customers'], true],
  ['/contacts/supplier/S-1', ['customers'], false],
  ['/inventory/I-1/full', everyPermission, true],
  ['/sales/S-1/full', everyPermission, false],
  ['/sales/reports', everyPermission, false],
  ['/sales/new/customer/new', everyPermission, false],
  ['/projects/P-1/tasks', ['projects'], true],
  ['/wallet/Transactions', everyPermission, false],
  ['/wallet/ACC-PAY-0001', ['wallet'], true],
  ['/settings/Reports', ['companies'], true],
  [`/sales/${long(140)}`, everyPermission, true],
  [`/sales/${long(141)}`, everyPermission, false],
  ['/sales/%20S-1', everyPermission, false],
  ['/sales/S%09-1', everyPermission, false],
  ['/sales/S%7F', everyPermission, false],
  ['/sales/%E0%A4%A', everyPermission, false],
  ['/vyn-ai', everyPermission, false],
  ['/constructor', everyPermission, false],
])('releases %.40s with %j: %s', (path, permissions, released) => {
  expect(isReleaseRoute(path, holding(permissions))).toBe(released)
})

it('opens to an account without a company what belongs to none', () => {
  const account = { permissions: everyPermission, companies: [] }
  const paths = [
    '/sales/S-1',
    '/expenses/new',
    '/settings/Acme',
    '/inventory/I-1',
    '/wallet/P-1',
    '/projects/P-1/tasks',
  ]
  // The first three paths ask for a company, the last three don't.
  expect(paths.filter(path => isReleaseRoute(path, account))).toEqual(paths.slice(3))
})

it('reads what a path names', () => {
  // The id stays encoded, 'A%26B' and not 'A&B': whoever needs the record's own id has to decode
  // it.
  expect(matchReleaseContactDetailRoute('/contacts/customer/A%26B')).toEqual({ kind: 'customer', encodedId: 'A%26B' })
  expect(matchReleaseContactComposerRoute('/contacts/supplier/S-1/edit')).toEqual({
    kind: 'supplier',
    mode: 'edit',
    encodedId: 'S-1',
  })
  // The customer in the path is the one to invoice, so this creates an invoice and doesn't edit
  // one.
  expect(matchReleaseSalesInvoiceComposerRoute('/sales/new/customer/C-1')).toEqual({
    mode: 'create',
    encodedCustomerId: 'C-1',
  })
  expect(matchReleaseDetailRoute('/inventory/I-1/full')).toEqual({
    domain: 'inventory',
    encodedId: 'I-1',
    fullPage: true,
  })
})

it('leads from a live event or a search result to the record', () => {
  expect(releaseNotificationRoute('Customer', 'Bits & Bobs Ltd', holding(['customers']))).toBe(
    '/contacts/customer/Bits%20%26%20Bobs%20Ltd',
  )
  expect(releaseNotificationRoute('Customer', 'Bits & Bobs Ltd', holding(['suppliers']))).toBeNull()
  // The slash is encoded, which keeps the id one segment; as '/wallet/PAY/1' it would match no
  // pattern.
  expect(releaseNotificationRoute('Payment Entry', 'PAY/1', holding(['wallet']))).toBe('/wallet/PAY%2F1')
  expect(releaseNotificationRoute('Email', 'E-1', holding(everyPermission))).toBeNull()
  expect(releaseNotificationRoute('Item', '', holding(everyPermission))).toBeNull()
  // Half a surrogate pair makes `encodeURIComponent` throw. `pathSegment` turns that into an empty
  // text, which ends like the empty id above.
  expect(releaseNotificationRoute('Item', '\ud800', holding(everyPermission))).toBeNull()
  // The account may see the customer, but the result's domain must be the one that its doctype
  // belongs to, here 'contacts'.
  expect(releaseSearchRoute({ doctype: 'Customer', domain: 'sales', id: 'C-1' }, holding(everyPermission))).toBeNull()
  expect(releaseSearchRoute({ doctype: 'Customer', domain: 'contacts', id: 'C-1' }, holding(everyPermission))).toBe(
    '/contacts/customer/C-1',
  )
})
