// For the tests against the workspace of this machine: the session of one of its people on a new device.

import { randomUUID } from 'node:crypto'
import { type Fields, fields } from '../../shared/checks.ts'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import { createHttp } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'

const timeout = 10_000

/** Connections to the site must be routed already. */
export const localSiteSession = async (siteUrl: string, email: string, password: string): Promise<DesktopSession> => {
  // The order matters: the password gives a cookie, the cookie lets the device be registered, and
  // the answer to that holds the token of the session.
  const http = createHttp()
  const login = await http({
    method: 'POST',
    url: `${siteUrl}/api/method/login`,
    body: new URLSearchParams({ usr: email, pwd: password }),
    timeout,
  })
  // Just the part before the first semicolon goes back to the site; the rest are attributes meant
  // for the receiver of the cookie.
  const cookie = login.headers.getSetCookie().find(one => one.startsWith('sid='))
  // New for each call, and returned in the session too, so that the session names the device it
  // was registered for.
  const deviceId = randomUUID()
  const device = {
    device_uuid: deviceId,
    device_name: 'Orvanta',
    platform: 'linux',
    app_version: '1.0.0',
    os_version: '6.1',
    app: 'orvanta-desktop',
  }
  const answer = await http({
    method: 'POST',
    url: siteUrl + desktopApiPath('register_device'),
    headers: { Cookie: `${cookie?.split(';')[0]}` },
    body: { device },
    timeout,
  })
  if (answer.status !== 200) throw new Error(`The device was answered ${answer.status}`)
  // The grant sits under `message`. The cast only gives it types; nothing is checked at run time.
  const grant = fields(fields(answer.json()).message) as Fields & DesktopSession
  const { user, companies, warehouses, roles, permissions, currency, token } = grant
  return {
    provider: 'erpnext',
    backend: 'erpnext',
    authMethod: 'password',
    permissionProjectionVersion: 5,
    tokenType: 'Bearer',
    siteUrl,
    deviceId,
    user,
    companies,
    warehouses,
    roles,
    permissions,
    currency,
    token,
  }
}
