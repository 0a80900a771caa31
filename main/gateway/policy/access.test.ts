/*
 * Checks which requests, kept dashboard filters and accounts the access rules let through, and
 * which sentence a refusal carries. Two base sessions serve the cases: a site, whose warehouses go
 * by name, and a POS account, whose locations also have ids. Variants swap the permissions or
 * empty the companies. A helper builds the request, runs the access check and turns the result
 * into one string, so allowed and refused cases sit in the same tables. Many requests leave out
 * fields that the endpoint's schema requires, because this check doesn't enforce the full form.
 */
import { describe, expect, it } from 'vitest'
import type { RendererApiRequest } from '../../../shared/api-request.ts'
import type { Fields } from '../../../shared/checks.ts'
import { contactAccess } from '../../../shared/contact-access.ts'
import { policyByPath } from '../../../shared/endpoint-policy.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { posSession, siteSession } from '../../identity/scripted-sessions.ts'
import {
  assertDashboardFiltersAccess,
  assertRendererApiAccess,
  hasRendererWorkspace,
  hasUsableAppSession,
} from './access.ts'

const WORKSPACE = 'No authorized Orvanta workspace is available'
const SCOPE = 'This Orvanta data scope is not available'
/**
 * Means that the request itself has the wrong shape, while the two sentences above mean that the
 * session's rights fall short.
 */
const REQUEST = 'This API request is not supported'

/**
 * Acme and Beta both own warehouses, so a company and a warehouse can each be known and still not
 * match. '12' is all digits but goes by its name here, and 'Lost' belongs to a company that the
 * session doesn't list.
 */
const site: DesktopSession = {
  ...siteSession,
  companies: [
    { name: 'Acme', currency: 'EUR' },
    { name: 'Beta', currency: 'EUR' },
  ],
  warehouses: [
    { name: 'Main', company: 'Acme' },
    { name: '12', company: 'Acme' },
    { name: 'Depot', company: 'Beta' },
    { name: 'Lost', company: 'Gone' },
  ],
  permissions: ['dashboard', 'sales', 'customers', 'inventory', 'expenses'],
}
/**
 * Two locations share the name 'Shop', so that name finds neither. '99' is a name made of digits:
 * it is looked up as an id, and the ids run from 11 to 14.
 */
const pos: DesktopSession = {
  ...site,
  provider: 'vyn',
  backend: 'vyn',
  companies: [{ name: 'Acme', currency: 'EUR' }],
  warehouses: [
    { name: 'Main', company: 'Acme', locationId: 11 },
    { name: 'Shop', company: 'Acme', locationId: 12 },
    { name: 'Shop', company: 'Acme', locationId: 13 },
    { name: '99', company: 'Acme', locationId: 14 },
  ],
}
const holding = (...permissions: string[]): DesktopSession => ({ ...site, permissions })

/**
 * The method follows the endpoint policy, so a case gives just the endpoint and its fields. A path
 * that the policy doesn't know becomes a GET.
 */
const request = (endpoint: string, values: Fields = {}): RendererApiRequest => {
  const path = `/api/method/orvanta.desktop_${endpoint === 'capabilities' ? 'mobile' : 'api'}.${endpoint}`
  return policyByPath.get(path)?.method === 'POST'
    ? { method: 'POST', path, body: values }
    : { method: 'GET', path, params: values }
}

/** "ok", or the sentence of the refusal. */
const outcome = (session: DesktopSession | null, endpoint: string, values?: Fields): string => {
  try {
    // A wrong endpoint name fails inside the try, so the assertion's own message comes back and
    // the caller's comparison fails on it.
    expect(assertRendererApiAccess(session, request(endpoint, values))).toBe(endpoint)
    return 'ok'
  } catch (failure) {
    return (failure as Error).message
  }
}

describe('permissions', () => {
  // The sentence tells which check stopped the request. With 'projects' alone, global_search
  // passes, the dashboard ends in WORKSPACE because its own rule asks for that area, and a list of
  // sales ends in SCOPE.
  it.each<[held: string[], endpoint: string, values: Fields, result: string]>([
    [['contacts'], 'contact_list', { kind: 'customer' }, 'ok'],
    [['contacts'], 'contact_list', { kind: 'supplier' }, SCOPE],
    [['contacts'], 'business_contact_options', {}, SCOPE],
    [['contacts'], 'record_detail', { domain: 'contacts', contact_kind: 'customer' }, 'ok'],
    [['contacts'], 'record_detail', { domain: 'contacts' }, SCOPE],
    [['suppliers'], 'business_contact_options', {}, 'ok'],
    [['suppliers'], 'save_business_contact', { payload: { kind: 'supplier' } }, 'ok'],
    [['suppliers'], 'save_business_contact', { payload: { kind: 'customer' } }, SCOPE],
    [['suppliers'], 'delete_business_contact', { kind: 'customer' }, SCOPE],
    [['projects'], 'global_search', {}, 'ok'],
    [['projects'], 'project_workspace', {}, 'ok'],
    [['projects'], 'dashboard', {}, WORKSPACE],
    [['projects'], 'list_records', { domain: 'sales' }, SCOPE],
    [['projects'], 'list_records', { domain: 'projects' }, 'ok'],
    [['projects'], 'list_records', { domain: 'wallet' }, SCOPE],
    [['projects'], 'save_product', { payload: {} }, SCOPE],
    [['inventory'], 'product_stock_history', {}, SCOPE],
    [['inventory', 'inventory_history'], 'product_stock_history', {}, 'ok'],
    [['wallet', 'sales'], 'sales_invoice_draft', {}, SCOPE],
    [['dashboard', 'sales'], 'delete_sales_invoice', {}, 'ok'],
    [['dashboard', 'sales'], 'purchase_invoice_summary', {}, SCOPE],
    [['dashboard', 'expenses'], 'expense_claim_form', {}, 'ok'],
    [['companies'], 'list_records', { domain: 'settings' }, 'ok'],
    [['companies'], 'capabilities', {}, 'ok'],
    [[], 'global_search', {}, WORKSPACE],
  ])('%j: %s %j', (held, endpoint, values, result) => {
    expect(outcome(holding(...held), endpoint, values)).toBe(result)
  })

  it('need a session, and companies where a domain has them', () => {
    expect(outcome(null, 'global_search')).toBe(WORKSPACE)
    const bare = { ...holding('dashboard', 'sales'), companies: [] }
    expect(hasRendererWorkspace(bare)).toBe(false)
    expect(outcome(bare, 'global_search')).toBe(WORKSPACE)
    // The wallet opens without a company, so this session gets past the workspace check. Sales
    // needs one, so the endpoint's own rule refuses.
    expect(outcome({ ...bare, permissions: ['wallet', 'dashboard', 'sales'] }, 'shift_options')).toBe(SCOPE)
  })

  it('aren’t needed by who reaches only the assistant', () => {
    const { vyn } = posSession
    // In order: no session, no permission, no permission but an assistant account, and the
    // permission for one area.
    const sessions = [null, holding(), { ...holding(), vyn }, holding('wallet')]
    expect(sessions.map(hasUsableAppSession)).toEqual([false, false, true, true])
  })

  // The POS session does have a workspace, so the refusal comes from the rule on the backend and
  // reads SCOPE.
  it('leave the capabilities to workspaces', () => expect(outcome(pos, 'capabilities')).toBe(SCOPE))

  it('read the older right to contacts as customers only where no newer one is given', () => {
    expect(contactAccess(['contacts'])).toEqual({ directory: true, customers: true, suppliers: false })
    expect(contactAccess(['contacts', 'suppliers'])).toEqual({ directory: true, customers: false, suppliers: true })
  })
})

describe('the data scope', () => {
  // '12' finds a site's warehouse by name but a POS location by id, and '012' finds none because
  // ids are compared as text. 'Depot' passes without a company since Beta, its owner, is in the
  // session.
  it.each<[back: 'site' | 'pos', values: Fields, result: string]>([
    ['site', { company: 'Acme', warehouse: 'Main' }, 'ok'],
    ['site', { company: 'Gone' }, SCOPE],
    ['site', { company: 'Beta', warehouse: 'Main' }, SCOPE],
    ['site', { warehouse: 'Depot' }, 'ok'],
    ['site', { warehouse: '12' }, 'ok'],
    ['site', { warehouse: 'Lost' }, SCOPE],
    ['site', { warehouse: 'Unknown' }, SCOPE],
    ['site', { shift_id: 7 }, SCOPE],
    ['site', { shift_id: undefined, customer: undefined }, 'ok'],
    ['pos', { shift_id: 7 }, 'ok'],
    ['pos', { warehouse: '12', company: 'Acme' }, 'ok'],
    ['pos', { warehouse: 'Main' }, 'ok'],
    ['pos', { warehouse: 'Shop' }, SCOPE],
    ['pos', { warehouse: '99' }, SCOPE],
    ['pos', { warehouse: '012' }, SCOPE],
  ])('%s %j', (back, values, result) => {
    expect(outcome(back === 'pos' ? pos : site, 'dashboard', values)).toBe(result)
  })

  it('opens customers only to who may see them', () => {
    expect(outcome(site, 'dashboard', { customer: 'Ada' })).toBe('ok')
    // 'contacts' opens the customer directory, but a customer filter asks for the permission
    // 'customers' itself.
    expect(outcome(holding('dashboard', 'contacts'), 'dashboard', { customer: 'Ada' })).toBe(SCOPE)
  })

  // A named company is looked for in the empty list and refused. A warehouse alone passes, because
  // its owner is compared only when the session lists companies.
  it('has no company for a session without any', () => {
    const bare = { ...holding('inventory'), companies: [] }
    expect(outcome(bare, 'list_records', { domain: 'inventory', company: 'Acme' })).toBe(SCOPE)
    expect(outcome(bare, 'list_records', { domain: 'inventory', warehouse: 'Main' })).toBe('ok')
  })

  // An item without a warehouse passes, a null item is no record and ends in REQUEST, and an empty
  // company counts as none given.
  it.each<[endpoint: string, payload: unknown, result: string]>([
    ['create_sales_invoice', { company: 'Acme', items: [{ warehouse: 'Main' }, {}] }, 'ok'],
    ['create_sales_invoice', { company: 'Acme', items: [{ warehouse: 'Main' }, { warehouse: 'Depot' }] }, SCOPE],
    ['update_sales_invoice', { company: 'Acme', warehouse: 'Depot', items: [{}] }, SCOPE],
    ['update_sales_invoice', { company: 'Gone', items: [{}] }, SCOPE],
    ['update_sales_invoice', { company: 'Acme', items: [null] }, REQUEST],
    ['save_product', { company: '' }, 'ok'],
    ['save_product', { company: 'Beta', openingStock: [{ warehouse: 'Depot' }] }, 'ok'],
    ['save_product', { company: 'Beta', openingStock: [{ warehouse: 'Main' }] }, SCOPE],
    ['create_expense_claim', { company: 'Gone' }, SCOPE],
    ['create_expense_claim', undefined, REQUEST],
  ])('of a written record: %s %j', (endpoint, payload, result) => {
    expect(outcome(site, endpoint, { payload })).toBe(result)
  })
})

describe('the filters of a kept dashboard', () => {
  const filters = { preset: 'today', from: '2025-01-15', to: '2025-01-15' }
  // The schema comes before the scope, so shift_id, a shift sent as text or a missing end date
  // ends in REQUEST. Warehouse '11' is the id of Main. An undefined result means that the filters
  // pass.
  it.each<[session: DesktopSession, changes: Fields, result: string | undefined]>([
    [pos, { shift: 7, warehouse: '11' }, undefined],
    [site, { shift: undefined }, undefined],
    [site, { shift: 7 }, SCOPE],
    [site, { company: 'Gone' }, SCOPE],
    [site, { shift_id: 7 }, REQUEST],
    [pos, { shift: '7' }, REQUEST],
    [site, { to: undefined }, REQUEST],
    [holding('projects'), {}, WORKSPACE],
  ])('%#: %o', (session, changes, result) => {
    const check = () => assertDashboardFiltersAccess(session, { ...filters, ...changes })
    if (result === undefined) expect(check).not.toThrow()
    else expect(check).toThrow(result)
  })
})
