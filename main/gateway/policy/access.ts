// What the signed-in session may ask for. A request comes here after its form has been checked.

import { type RendererApiRequest, UNSUPPORTED_REQUEST } from '../../../shared/api-request.ts'
import { isBusinessArea, mayOpenAnyArea, mayOpenArea } from '../../../shared/area-access.ts'
import { type Fields, fields, isRecord } from '../../../shared/checks.ts'
import {
  type ContactKind,
  contactKinds,
  hasContactKindAccess,
  mayWriteContacts,
} from '../../../shared/contact-access.ts'
import type { DashboardFilters } from '../../../shared/dashboard.ts'
import type { RendererApiEntry } from '../../../shared/endpoint-policy.ts'
import { KnownFailure } from '../../../shared/failures.ts'
import { dashboardFilters } from '../../../shared/requests/dashboard.ts'
import type { ProjectedPermission } from '../../../shared/session.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { assertFilterScope, unavailableScope } from './data-scope.ts'
import { assertFits, requestEntry } from './request.ts'

const unavailableWorkspace = () => new KnownFailure('refused', 'No authorized Orvanta workspace is available')

/**
 * Matches the name alone. Whether the session has a company plays no part here, unlike in the area
 * check for sales.
 */
export const hasPermission = (session: DesktopSession, permission: string): boolean =>
  session.permissions.includes(permission)

/** The session has something to show on the screens. An account that reaches only the assistant has not. */
export const hasRendererWorkspace = (session: DesktopSession | null): boolean =>
  session !== null && mayOpenAnyArea(session)

/**
 * An account with the assistant passes even when it has no area to open, so a yes here doesn't
 * mean that the screens have something to show.
 */
export const hasUsableAppSession = (session: DesktopSession | null): boolean =>
  session !== null && (session.vyn !== undefined || hasRendererWorkspace(session))

/**
 * Throws on null too, which narrows the type: after the call, the code can read the session
 * without a check of its own.
 */
export function assertRendererWorkspace(session: DesktopSession | null): asserts session is DesktopSession {
  if (!hasRendererWorkspace(session)) throw unavailableWorkspace()
}

/**
 * Asks for the dashboard area itself. A session with just 'projects' has a workspace and is still
 * refused here, with the same sentence.
 */
export function assertDashboardWorkspace(session: DesktopSession | null): asserts session is DesktopSession {
  if (!session || !mayOpenArea(session, 'dashboard')) throw unavailableWorkspace()
}

// --- Permissions ---

const contactKindOf = (value: unknown): ContactKind | undefined => contactKinds.find(kind => kind === value)

/**
 * Contacts are decided by kind and don't reach the area check. A known kind needs the right to
 * that kind; without one, the right to write contacts decides. So ['contacts'] opens a customer's
 * detail but not the contact options, which name no kind, while ['suppliers'] opens those.
 */
const hasDomain = (session: DesktopSession, domain: unknown, contactKind?: unknown): boolean => {
  if (domain !== 'contacts') return isBusinessArea(domain) && mayOpenArea(session, domain)
  const kind = contactKindOf(contactKind)
  return kind ? hasContactKindAccess(session.permissions, kind) : mayWriteContacts(session.permissions)
}

// --- Reading a request ---

const parametersOf = (request: RendererApiRequest): Fields => (request.method === 'GET' ? fields(request.params) : {})

/**
 * A deletion or an archiving carries the kind beside the name, a saved contact carries it in the
 * payload, and the outer one wins if both are there. Reading endpoints call it kind or
 * contact_kind. An unknown word gives undefined, which requestedContactKind refuses.
 */
const requestContactKind = (request: RendererApiRequest): ContactKind | undefined => {
  if (request.method === 'POST') return contactKindOf(request.body.kind ?? fields(request.body.payload).kind)
  const { kind, contact_kind } = parametersOf(request)
  return contactKindOf(kind ?? contact_kind)
}

/**
 * A payload that is missing or is no record counts as a malformed request, not as a refusal of the
 * session.
 */
const payloadOf = (request: RendererApiRequest): Fields => {
  const payload = request.method === 'POST' ? request.body.payload : undefined
  if (!isRecord(payload)) throw new Error(UNSUPPORTED_REQUEST)
  return payload
}

/**
 * A row without a warehouse gives undefined, which the scope check skips. One row that is no
 * record fails the whole list: [{}] gives [undefined], while [null] throws.
 */
const warehousesOf = (rows: unknown): unknown[] => {
  if (!Array.isArray(rows) || !rows.every(isRecord)) throw new Error(UNSUPPORTED_REQUEST)
  return rows.map(row => row.warehouse)
}

// --- The rules ---

type Rule = (session: DesktopSession, request: RendererApiRequest) => void

/**
 * Turns a yes-or-no test into a rule that throws on no. The loop over the rules ignores what they
 * return, so a bare test in the table would refuse nothing.
 */
const allow =
  (isAllowed: (session: DesktopSession, request: RendererApiRequest) => boolean): Rule =>
  (session, request) => {
    if (!isAllowed(session, request)) throw unavailableScope()
  }

/**
 * The session must hold all the names: 'inventory' alone doesn't open the stock history.
 */
const permission = (...names: ProjectedPermission[]) =>
  allow(session => names.every(name => hasPermission(session, name)))
const domain = (name: string) => allow(session => hasDomain(session, name))
const requestedDomain = allow((session, request) => {
  const { domain, contact_kind } = parametersOf(request)
  return hasDomain(session, domain, contact_kind)
})
const requestedContactKind = allow((session, request) => {
  const kind = requestContactKind(request)
  return kind !== undefined && hasContactKindAccess(session.permissions, kind)
})

/**
 * A POST yields no parameters, so this rule would let its body pass unread. Writing endpoints need
 * payloadInScope for their company and warehouses.
 */
const parametersInScope: Rule = (session, request) => assertFilterScope(session, parametersOf(request))

/** The company of a written record, with each warehouse that the record names. */
const payloadInScope =
  (warehouses: (payload: Fields) => unknown[] = () => []): Rule =>
  (session, request) => {
    const payload = payloadOf(request)
    const { company } = payload
    // The leading undefined gives one round that checks the company even when no warehouse is
    // named, and the set drops repeats. Items at Main, Main and nowhere take two rounds: the
    // company alone, then the company with Main.
    for (const warehouse of new Set([undefined, ...warehouses(payload)]))
      assertFilterScope(session, { company, warehouse })
  }

const invoiceInScope = payloadInScope(({ warehouse, items }) => [warehouse, ...warehousesOf(items)])
/**
 * Opening stock may be missing and then counts as an empty list. An invoice has no such default,
 * so one without items is malformed.
 */
const productInScope = payloadInScope(({ openingStock = [] }) => warehousesOf(openingStock))

/**
 * The rules of an endpoint run in order, and the first one that throws decides the sentence. An
 * empty list leaves just the workspace check. The type asks for an entry per endpoint, so a new
 * endpoint doesn't compile until its rules stand here.
 */
const rules: Record<RendererApiEntry['endpoint'], Rule[]> = {
  dashboard: [assertDashboardWorkspace, parametersInScope],
  dashboard_activity: [assertDashboardWorkspace, parametersInScope],
  capabilities: [allow(session => session.backend !== 'vyn')],
  global_search: [],

  list_records: [requestedDomain, parametersInScope],
  record_detail: [requestedDomain, parametersInScope],
  record_performance: [requestedDomain, parametersInScope],

  sales_invoice_options: [domain('sales'), parametersInScope],
  sales_invoice_draft: [domain('sales')],
  create_sales_invoice: [domain('sales'), invoiceInScope],
  update_sales_invoice: [domain('sales'), invoiceInScope],
  delete_sales_invoice: [domain('sales')],
  products_sold: [domain('sales'), parametersInScope],
  sales_person_performance: [domain('sales'), parametersInScope],
  shift_options: [domain('sales'), parametersInScope],
  purchase_invoice_summary: [domain('purchases'), parametersInScope],

  business_contact_options: [domain('contacts')],
  business_contact_form: [requestedContactKind, parametersInScope],
  contact_list: [requestedContactKind, parametersInScope],
  save_business_contact: [requestedContactKind],
  delete_business_contact: [requestedContactKind],
  set_contact_archived: [requestedContactKind],

  product_stock_history: [permission('inventory', 'inventory_history'), parametersInScope],
  product_options: [permission('inventory')],
  product_form: [permission('inventory')],
  save_product: [permission('inventory'), productInScope],
  delete_product: [permission('inventory')],
  set_product_archived: [permission('inventory')],
  create_product_brand: [permission('inventory')],
  create_product_category: [permission('inventory')],

  project_workspace: [permission('projects')],
  set_project_task_status: [permission('projects')],

  expense_claim_options: [domain('expenses'), parametersInScope],
  expense_claim_form: [domain('expenses')],
  create_expense_claim: [domain('expenses'), payloadInScope()],
  update_expense_claim: [domain('expenses'), payloadInScope()],
  delete_expense_claim: [domain('expenses')],
}

/** Answers the endpoint's name. */
export const assertRendererApiAccess = (session: DesktopSession | null, request: RendererApiRequest): string => {
  // Has to come first, because the rules take a session that is not null.
  assertRendererWorkspace(session)
  const { endpoint } = requestEntry(request)
  for (const rule of rules[endpoint]) rule(session, request)
  return endpoint
}

export function assertDashboardFiltersAccess(
  session: DesktopSession,
  filters: unknown,
): asserts filters is DashboardFilters {
  // The form is checked before the rights, so malformed filters fail the same way whatever the
  // session holds.
  assertFits('filters', dashboardFilters, filters)
  // The scope check reads the shift as shift_id. Passed on under its own name it would be ignored,
  // and a site session could then name one.
  const { shift, ...scope } = fields(filters)
  assertDashboardWorkspace(session)
  assertFilterScope(session, { ...scope, shift_id: shift })
}
