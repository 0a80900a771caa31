// For the tests against the POS service of this machine: an adapter for one of its people.

import { randomUUID } from 'node:crypto'
import { type Fields, fields } from '../../../shared/checks.ts'
import { createHttp, systemClock, vynHeaders } from '../../core/index.ts'
import type { VynLocation } from '../../identity/index.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import { VynApiAdapter } from './adapter.ts'
import { items, text } from './readers.ts'
import { asking } from './scripted-pos.ts'
import type { VynSession } from './transport.ts'

/** `apiUrl` is the address of the service's API; connections to it must be routed already. */
export const localPos = async (apiUrl: string, identifier: string, password: string) => {
  // The same client serves the two requests here and the adapter afterwards.
  const http = createHttp()
  // The presence of a body decides between GET and POST. A status other than 200 throws with the
  // path, so a failed setup shows where it stopped, and callers get the `data` member of the
  // answer.
  const send = async (path: string, headers: Record<string, string>, body?: unknown): Promise<Fields> => {
    const method = body === undefined ? 'GET' : 'POST'
    const answer = await http({ method, url: `${apiUrl}${path}`, headers, body, timeout: 10_000 })
    if (answer.status !== 200) throw new Error(`${path} answered ${answer.status}`)
    return fields(fields(answer.json()).data)
  }
  // The random id makes every call of `localPos` log in as a new device.
  const device = {
    device_uuid: randomUUID(),
    device_name: 'Orvanta',
    platform: 'linux',
    app_version: '1.0.0',
    os_version: '6.1',
  }
  // Login has to come first and goes without session headers, since the headers for '/bootstrap'
  // are made from the tokens that it returns.
  const tokens = fields((await send('/auth/login', {}, { identifier, password, device })).tokens)
  const token = text(tokens.access_token)
  // The scripted session fills in whatever the login doesn't tell; the token and the two ids must
  // be the real ones.
  const vyn = {
    ...posSession.vyn,
    access_token: token,
    session_id: text(tokens.session_id),
    device_id: text(tokens.device_id),
  }
  const { business, locations } = await send('/bootstrap', vynHeaders(vyn))
  const { id, name, currency } = fields(business)
  const code = text(fields(currency).code)
  const company = text(name)
  const places = items(locations) as VynLocation[]
  // The locations are entered twice, as `warehouses` for the screens and in `vyn.locations` for
  // the handlers. Both come from the same list and agree through `locationId`, so change them
  // together.
  const session: VynSession = {
    ...posSession,
    companies: [{ name: company, currency: code }],
    warehouses: places.map(place => ({ name: place.name, company, locationId: place.id })),
    currency: code,
    token,
    vyn: { ...vyn, business_id: Number(id), locations: places },
  }
  // The adapter gets the real clock and connection, but its log is dropped. `ask` is bound to this
  // adapter, so its questions run under the session built above.
  const adapter = new VynApiAdapter({ http, clock: systemClock, log: () => {}, vynApiUrl: () => apiUrl }, session)
  return { adapter, session, ask: asking(adapter) }
}
