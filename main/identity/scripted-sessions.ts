// For the tests: the sessions of somebody who signed in to a workspace, and to a Vyn POS business.

import type { DesktopSession, VynProof } from './session-record.ts'

/**
 * Without `vyn` there is no assistant's account, so `assistantAccount` and `backgroundScope` give
 * null. Without `expiresAt` the session never counts as expired, whatever time a test chooses.
 */
export const siteSession: DesktopSession = {
  provider: 'erpnext',
  backend: 'erpnext',
  authMethod: 'password',
  user: { id: 'ada@acme.test', email: 'ada@acme.test', fullName: 'Ada' },
  companies: [{ name: 'Acme', currency: 'EUR' }],
  warehouses: [],
  roles: [],
  permissions: ['dashboard', 'sales'],
  permissionProjectionVersion: 5,
  currency: 'EUR',
  siteUrl: 'https://acme.test',
  token: 'token',
  tokenType: 'Bearer',
  deviceId: 'device',
}

/**
 * The proof names no `source`, which makes this a native Vyn session for `isNativeVyn`. Both
 * locations share a code, so only `id` and `name` tell them apart.
 */
export const posSession: DesktopSession & { readonly vyn: VynProof } = {
  ...siteSession,
  provider: 'vyn',
  backend: 'vyn',
  siteUrl: 'https://pos.test',
  token: 'access',
  vyn: {
    access_token: 'access',
    refresh_token: 'refresh',
    session_id: 'session',
    device_id: 'device',
    expires_at: '2027-01-01T00:00:00Z',
    refresh_expires_at: '2027-01-01T00:00:00Z',
    business_id: 7,
    locations: [
      { id: 1, name: 'Quay', code: 'MAIN' },
      { id: 2, name: '12', code: 'MAIN' },
    ],
  },
}
