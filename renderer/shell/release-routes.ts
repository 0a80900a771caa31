// The paths that name a record or an editor, and which of them an account may open.

import { type AccountRights, type RecordDomain, recordDomains } from '../../shared/area-access.ts'
import { type ContactKind, contactKinds } from '../../shared/contact-access.ts'
import { hasControlCharacters } from '../../shared/plain-checks.ts'
import {
  releaseContactAccess,
  releaseDetailAccess,
  releaseExpenseAccess,
  releaseInventoryAccess,
  releaseProjectAccess,
  releaseSalesAccess,
} from './access-rules.ts'
import { idOfSegment, pathSegment } from './paths.ts'
import { type BuildCapability, releaseCapabilities } from './release-capabilities.ts'

// Words that stand for a page where an id could stand.
export const contactReservedDetailIds: ReadonlySet<string> = new Set(['new'])
export const expenseReservedDetailIds: ReadonlySet<string> = new Set(['new'])
export const productReservedDetailIds: ReadonlySet<string> = new Set(['new', 'products'])
export const salesInvoiceReservedDetailIds: ReadonlySet<string> = new Set(['new', 'invoices', 'reports'])
export const reservedDetailIds: ReadonlySet<string> = new Set([
  'new',
  'invoices',
  'products',
  'customers',
  'suppliers',
  'reports',
])
export const walletReservedDetailIds: ReadonlySet<string> = new Set([
  'statement',
  'borrow',
  'send',
  'receive',
  'pay',
  'transfer',
  'workspace',
  'accounts',
  'transactions',
])

export const salesReportRoutes = ['/sales/reports/products', '/sales/reports/salespeople'] as const

export const isSalesReportRoute = (path: string): boolean => salesReportRoutes.some(route => route === path)

/** Whether what stands in a path cannot be the id of a record there. */
export const isReservedRouteId = (encodedId: string, reserved: ReadonlySet<string>): boolean => {
  const id = idOfSegment(encodedId)
  return !id || id !== id.trim() || id.length > 140 || hasControlCharacters(id) || reserved.has(id.toLowerCase())
}

/** The parts of a path that a pattern names, when the build has the feature. */
const parts = (feature: BuildCapability, pattern: RegExp, path: string) =>
  releaseCapabilities[feature] ? pattern.exec(path)?.groups : undefined

const contactKind = (text: string | undefined) => contactKinds.find(kind => kind === text)

interface ContactDetailRoute {
  kind: ContactKind
  encodedId: string
  fullPage?: true
}

export const matchReleaseContactDetailRoute = (path: string): ContactDetailRoute | null => {
  const found = parts('contactsReadOnly', /^\/contacts\/(?<kind>[^/]+)\/(?<id>[^/]+)(?<full>\/full)?$/, path)
  const kind = contactKind(found?.kind)
  if (!found?.id || !kind || isReservedRouteId(found.id, contactReservedDetailIds)) return null
  return { kind, encodedId: found.id, ...(found.full && { fullPage: true }) }
}

type EditorRoute = { mode: 'create' } | { mode: 'edit'; encodedId: string }

const editRoute = (
  feature: BuildCapability,
  pattern: RegExp,
  path: string,
  reserved: ReadonlySet<string>,
): { mode: 'edit'; encodedId: string } | null => {
  const id = parts(feature, pattern, path)?.id
  return id && !isReservedRouteId(id, reserved) ? { mode: 'edit', encodedId: id } : null
}

type ContactComposerRoute = { kind: ContactKind } & EditorRoute

export const matchReleaseContactComposerRoute = (path: string): ContactComposerRoute | null => {
  const kind = contactKind(path.split('/')[2])
  if (!kind) return null
  if (path === `/contacts/${kind}/new` && releaseCapabilities.contactsCreate) return { kind, mode: 'create' }
  const edit = editRoute('contactsEdit', /^\/contacts\/[^/]+\/(?<id>[^/]+)\/edit$/, path, contactReservedDetailIds)
  return edit && { kind, ...edit }
}

export const matchReleaseProductComposerRoute = (path: string): EditorRoute | null => {
  if (path === '/inventory/new') return releaseCapabilities.inventoryProductsCreate ? { mode: 'create' } : null
  return editRoute('inventoryProductsEdit', /^\/inventory\/(?<id>[^/]+)\/edit$/, path, productReservedDetailIds)
}

export const matchReleaseExpenseComposerRoute = (path: string): EditorRoute | null => {
  if (path === '/expenses/new') return releaseCapabilities.expensesDrafts ? { mode: 'create' } : null
  return editRoute('expensesDrafts', /^\/expenses\/(?<id>[^/]+)\/edit$/, path, expenseReservedDetailIds)
}

type SalesInvoiceComposerRoute = { mode: 'create'; encodedCustomerId?: string } | { mode: 'edit'; encodedId: string }

export const matchReleaseSalesInvoiceComposerRoute = (path: string): SalesInvoiceComposerRoute | null => {
  if (path === '/sales/new') return releaseCapabilities.salesInvoiceCreate ? { mode: 'create' } : null
  const customer = parts('salesInvoiceCreate', /^\/sales\/new\/customer\/(?<id>[^/?#]+)$/, path)?.id
  if (customer && !isReservedRouteId(customer, contactReservedDetailIds)) {
    return { mode: 'create', encodedCustomerId: customer }
  }
  return editRoute('salesInvoiceEdit', /^\/sales\/(?<id>[^/]+)\/edit$/, path, salesInvoiceReservedDetailIds)
}

export const matchReleaseProjectTaskBoardRoute = (path: string): { encodedId: string } | null => {
  const id = parts('projectsTaskBoard', /^\/projects\/(?<id>[^/]+)\/tasks$/, path)?.id
  return id && !isReservedRouteId(id, reservedDetailIds) ? { encodedId: id } : null
}

/** Contacts have a route of their own. */
type RoutedDomain = Exclude<RecordDomain, 'contacts'>

/** Over which list a record opens. */
export const recordLists = {
  sales: '/sales/invoices',
  purchases: '/purchases/invoices',
  inventory: '/inventory/products',
  expenses: '/expenses',
  projects: '/projects',
  wallet: '/wallet',
  settings: '/settings',
} as const satisfies Record<RoutedDomain, string>

interface DetailRoute {
  domain: RoutedDomain
  encodedId: string
  fullPage: boolean
}

export const matchReleaseDetailRoute = (path: string): DetailRoute | null => {
  const found = parts('recordDetail', /^\/(?<domain>[^/]+)\/(?<id>[^/]+)(?<full>\/full)?$/, path)
  const domain = recordDomains.find(name => name === found?.domain)
  if (!found?.id || !domain || domain === 'contacts') return null
  const fullPage = found.full !== undefined
  if (fullPage && domain !== 'inventory') return null
  // A company may have any name.
  if (domain !== 'settings' && isReservedRouteId(found.id, reservedDetailIds)) return null
  if (domain === 'wallet' && isReservedRouteId(found.id, walletReservedDetailIds)) return null
  return { domain, encodedId: found.id, fullPage }
}

const kindAccess = (kind: ContactKind) => (account: AccountRights) =>
  releaseContactAccess(account)[kind === 'customer' ? 'customers' : 'suppliers']

/**
 * What the route of a record or an editor asks of the account; null when the path is no such route. Records come
 * first: a search asks about a thousand of them between two keys.
 */
const patternAccess = (path: string): ((account: AccountRights) => boolean) | null => {
  const detail = matchReleaseDetailRoute(path)
  if (detail) return account => releaseDetailAccess(detail.domain, account)
  const contact = matchReleaseContactDetailRoute(path) ?? matchReleaseContactComposerRoute(path)
  if (contact) return kindAccess(contact.kind)
  if (matchReleaseExpenseComposerRoute(path)) return releaseExpenseAccess
  if (matchReleaseSalesInvoiceComposerRoute(path)) return releaseSalesAccess
  if (matchReleaseProductComposerRoute(path)) return account => releaseInventoryAccess(account).directory
  return matchReleaseProjectTaskBoardRoute(path) && releaseProjectAccess
}

/**
 * Whether a path names a record or an editor that this build has and, for an account, whether it may open it. Of pages
 * with a path of their own only the application's table of pages knows.
 */
export const isReleaseRoute = (path: string, account?: AccountRights): boolean => {
  const access = patternAccess(path)
  return access !== null && (!account || access(account))
}

export const notificationDomains: Readonly<Record<string, RecordDomain>> = {
  'Sales Invoice': 'sales',
  'Purchase Invoice': 'purchases',
  Item: 'inventory',
  Customer: 'contacts',
  Supplier: 'contacts',
  'Expense Claim': 'expenses',
  Project: 'projects',
  'Payment Entry': 'wallet',
  Company: 'settings',
}

const domainOf = (doctype: string) =>
  Object.hasOwn(notificationDomains, doctype) ? notificationDomains[doctype] : undefined

/** Where the document of a live event is shown, if the account may see it. */
export const releaseNotificationRoute = (
  doctype: string,
  document: string | undefined,
  account: AccountRights,
): string | null => {
  const domain = domainOf(doctype)
  const id = document && pathSegment(document)
  if (!domain || !id) return null
  const route = domain === 'contacts' ? `/contacts/${doctype.toLowerCase()}/${id}` : `/${domain}/${id}`
  return isReleaseRoute(route, account) ? route : null
}

/** Where a result of the global search is shown, if the account may see it. */
export const releaseSearchRoute = (
  { doctype, domain, id }: { doctype: string; domain: string; id: string },
  account: AccountRights,
): string | null =>
  domainOf(doctype) !== undefined && domainOf(doctype) === domain
    ? releaseNotificationRoute(doctype, id, account)
    : null
