/*
 * Builds whole sessions for tests, one of an ERPNext server and one of a Vyn POS, which is laid
 * over the first and keeps its user, roles and permissions. `changes` is spread last and replaces
 * whole fields, so a test that alters one warehouse must pass the full list. Two calls give two
 * different objects of the same account, as a renewal does.
 */
import type { RendererSession } from '../../shared/session.ts'

/**
 * The sessions hold this very array: changing it in place would change it for the other tests of
 * the file too.
 */
export const everyPermission = [
  'dashboard',
  'sales',
  'purchases',
  'customers',
  'suppliers',
  'inventory',
  'inventory_history',
  'expenses',
  'projects',
  'wallet',
  'companies',
]

export const erpnextSession = (changes: Partial<RendererSession> = {}): RendererSession => ({
  provider: 'erpnext',
  backend: 'erpnext',
  authMethod: 'password',
  user: { id: 'ada@north.test', email: 'ada@north.test', fullName: 'Ada North' },
  siteUrl: 'https://north.enterprise.vyn.test',
  companies: [
    { name: 'North Wind', currency: 'AED' },
    { name: 'South Wind', currency: 'SAR' },
  ],
  warehouses: [
    { name: 'Main store', company: 'North Wind' },
    { name: 'Depot', company: 'South Wind' },
  ],
  roles: [],
  permissions: everyPermission,
  permissionProjectionVersion: 1,
  currency: 'AED',
  vynAiAvailable: true,
  vynAiScope: { source: 'enterprise', businessId: 0 },
  ...changes,
})

/**
 * Two warehouses share the name Harbour and differ only in `locationId`, 8 and 9, so a name alone
 * does not single one out.
 */
export const vynSession = (changes: Partial<RendererSession> = {}): RendererSession => ({
  ...erpnextSession(),
  provider: 'vyn',
  backend: 'vyn',
  siteUrl: 'https://pos.vyn.test',
  companies: [{ name: 'Corner Shop', currency: 'AED' }],
  warehouses: [
    { name: 'High Street', company: 'Corner Shop', locationId: 7 },
    { name: 'Harbour', company: 'Corner Shop', locationId: 8 },
    { name: 'Harbour', company: 'Corner Shop', locationId: 9 },
  ],
  vynAiScope: { source: 'native', businessId: 3 },
  vynCapabilities: { documents: 'read_write' },
  ...changes,
})
