// For the tests: the session of somebody who signed in to a workspace.

import type { DesktopSession } from '../session/index.ts'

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
