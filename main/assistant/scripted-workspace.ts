// For tests against the assistant of this machine: a workspace's session with a proof for it.

import { fields } from '../../shared/checks.ts'
import { createHttp } from '../core/index.ts'
import { localSiteSession } from '../gateway/local-site.ts'
import type { DesktopSession } from '../identity/index.ts'

/** Connections to both services must be routed already. */
export const workspaceSession = async (
  site: string,
  vynApi: string,
  password: string,
  email = 'mara@acme.test',
): Promise<DesktopSession> => {
  const http = createHttp()
  const session = await localSiteSession(site, email, password)
  const post = async (url: string, body: object, headers = {}) =>
    fields((await http({ method: 'POST', url, headers, body, timeout: 10_000 })).json())
  const { message } = await post(
    `${site}/api/method/orvanta.desktop_api.create_vyn_ai_exchange`,
    {},
    { Authorization: `Bearer ${session.token}` },
  )
  const device = { device_uuid: session.deviceId, device_name: 'Orvanta', platform: 'linux', app_version: '1.0.0' }
  const answer = await post(`${vynApi}/auth/enterprise/exchange`, {
    assertion: fields(message).assertion,
    device: { ...device, os_version: '6.1' },
  })
  const tokens = fields(fields(answer.data).tokens) as Record<string, string>
  const proof = { ...tokens, business_id: 0, source: 'enterprise', locations: [] }
  return { ...session, vyn: proof as unknown as NonNullable<DesktopSession['vyn']> }
}
