import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { text } from 'node:stream/consumers'
import type { Hono } from 'hono'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Business } from './business/business.ts'
import { createBusiness } from './business/index.ts'
import { may, type PosEnv, posData, posForbidden, siteInvalid } from './contract.ts'
import { type Services, startServices } from './index.ts'

const whole = createBusiness({ seed: 1, today: '2026-03-31' })

// A business of one counter: what counts here is the protocol around it.
const createCounter = (): Business => {
  const notes: unknown[] = []
  const location = { id: 1, name: 'Quay', code: 'Q' }
  return {
    ...whole,
    companies: [
      { id: 1, name: 'One', abbr: 'O', currency: 'EUR', locations: [location, { id: 2, name: 'Mill', code: 'M' }] },
      { id: 2, name: 'Two', abbr: 'T', currency: 'KWD', locations: [{ id: 3, name: 'Souk', code: 'S' }] },
    ],
    posRoutes(app: Hono<PosEnv>) {
      app.get('/notes', context => {
        if (!may(context.get('account'), 'sell.view')) throw posForbidden()
        return context.json(posData(notes))
      })
      app.post('/notes', async context => context.json(posData({ count: notes.push(await context.req.json()) })))
    },
    erpnextMethods: {
      'orvanta.desktop_api.echo': { http: 'GET', run: ({ args }) => args },
      'orvanta.desktop_api.refuse': {
        http: 'POST',
        run() {
          throw siteInvalid('Posting date is required')
        },
      },
    },
  }
}

const device = {
  device_uuid: randomUUID(),
  device_name: 'Orvanta · desk',
  platform: 'linux',
  app_version: '1.0.0',
  os_version: '6.1',
}
const api = 'https://pos.vyn.test/mobile-app/v1'
const site = 'https://acme.enterprise.vyn.test'

interface Answer {
  status: number
  // biome-ignore lint/suspicious/noExplicitAny: answers are compared field by field
  body: any
}

let services: Services
let unroute: () => void

const send = async (url: string, body?: unknown, headers: Record<string, string> = {}): Promise<Answer> => {
  const response = await fetch(url, {
    method: body === undefined ? 'GET' : 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: body === undefined ? undefined : JSON.stringify(body),
  })
  return { status: response.status, body: await response.json() }
}

const bearing = (tokens: Record<string, string>) => ({
  authorization: `Bearer ${tokens.access_token}`,
  'x-mobile-session-id': `${tokens.session_id}`,
  'x-device-id': `${tokens.device_id}`,
})

const signIn = async (identifier = 'mara') => {
  const { body } = await send(`${api}/auth/login`, { identifier, password: services.password, device })
  return body.data.tokens
}

const registerDevice = async (): Promise<Record<string, string>> => {
  const login = await fetch(`${site}/api/method/login`, {
    method: 'POST',
    body: new URLSearchParams({ usr: 'mara@acme.test', pwd: services.password }),
  })
  const cookie =
    login.headers
      .getSetCookie()
      .find(each => each.startsWith('sid='))
      ?.split(';')[0] ?? ''
  const given = { device: { ...device, app: 'orvanta-desktop' } }
  const { body } = await send(`${site}/api/method/orvanta.desktop_api.register_device`, given, { cookie })
  return body.message
}

beforeAll(async () => {
  services = await startServices({ createBusiness: createCounter })
  unroute = services.route()
})
afterAll(async () => {
  unroute()
  await services.stop()
})
beforeEach(() => services.switches.reset())

// One of the two zones has another date than UTC at any time.
it.each(['Pacific/Kiritimati', 'Pacific/Pago_Pago'])('the records end with today in %s', async timeZone => {
  vi.stubEnv('TZ', timeZone)
  let last = ''
  const others = await startServices({
    createBusiness: ({ today }) => {
      last = today
      return createCounter()
    },
  })
  await others.stop()
  vi.unstubAllEnvs()
  expect(last).toBe(new Date().toLocaleDateString('sv', { timeZone }))
})

describe('connections', () => {
  it('reach the services by name from a process that was given the environment', async () => {
    const script = `
      import https from 'node:https'
      const page = await fetch('https://pos.vyn.test/nowhere')
      const again = await fetch('https://ACME.enterprise.vyn.test/nowhere')
      https.get('https://acme.enterprise.vyn.test/nowhere', answer => {
        answer.resume()
        console.log(page.status, again.status, answer.statusCode, answer.socket.authorized)
      })`
    const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
      env: { ...process.env, ...services.environment },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    expect(await text(child.stdout)).toBe('404 404 404 true\n')
  })

  it('are as before once the route has ended, also those that were kept', async () => {
    await (await fetch('https://pos.vyn.test/')).text()
    await new Promise(setImmediate)
    unroute()
    await expect(fetch('https://pos.vyn.test/')).rejects.toThrow()
    unroute = services.route()
  })
})

describe('Vyn POS', () => {
  it('replaces both tokens on renewal and refuses the old ones at once', async () => {
    const old = await signIn()
    const renewal = { refresh_token: old.refresh_token, device_uuid: device.device_uuid, app_version: '1' }
    const { body } = await send(`${api}/auth/refresh`, renewal)
    const renewed = body.data
    expect((await send(`${api}/bootstrap`, undefined, bearing(old))).status).toBe(401)
    expect((await send(`${api}/auth/refresh`, renewal)).status).toBe(401)
    expect((await send(`${api}/bootstrap`, undefined, bearing(renewed))).body.data.business.name).toBe('One')
    expect(
      (await send(`${api}/bootstrap`, undefined, { ...bearing(renewed), 'x-device-id': randomUUID() })).status,
    ).toBe(401)
  })

  it.each([
    ['a member', { remember: true }],
    ['a part of the device', { device: { ...device, app: 'orvanta-desktop' } }],
  ])('refuses a sign-in with %s that it does not know', async (_name, wrong) => {
    const given = { identifier: 'mara', password: services.password, device, ...wrong }
    expect((await send(`${api}/auth/login`, given)).status).toBe(422)
  })

  it('asks for the second factor and takes its code once', async () => {
    const given = { identifier: 'ines@acme.test', password: services.password, device }
    const challenge = await send(`${api}/auth/login`, given)
    expect(challenge).toMatchObject({ status: 202, body: { data: { two_factor_required: true } } })
    const { challenge_token } = challenge.body.data
    expect((await send(`${api}/auth/two-factor`, { challenge_token, code: '000000' })).status).toBe(422)
    const { body } = await send(`${api}/auth/two-factor`, { challenge_token, code: services.code })
    expect(body.data.token_type).toBe('Bearer')
    expect((await send(`${api}/auth/two-factor`, { challenge_token, code: services.code })).status).toBe(410)
  })

  it('answers a repeated write again without doing it twice, also when the first answer was lost', async () => {
    const headers = { ...bearing(await signIn()), 'idempotency-key': randomUUID() }
    services.switches.fault({ path: '/notes', method: 'POST', drop: 'after' })
    await expect(send(`${api}/notes`, { text: 'a' }, headers)).rejects.toThrow()
    expect((await send(`${api}/notes`, { text: 'a' }, headers)).body.data).toEqual({ count: 1 })
    expect((await send(`${api}/notes`, { text: 'b' }, headers)).status).toBe(409)
    services.switches.fault({ path: '/notes', drop: 'before' })
    const other = { ...headers, 'idempotency-key': randomUUID() }
    await expect(send(`${api}/notes`, { text: 'c' }, other)).rejects.toThrow()
    expect((await send(`${api}/notes`, undefined, headers)).body.data).toEqual([{ text: 'a' }])
    expect(services.switches.requests().map(({ method, status }) => [method, status])).toEqual([
      ['POST', 200],
      ['POST', null],
      ['POST', 200],
      ['POST', 409],
      ['POST', null],
      ['GET', 200],
    ])
  })

  it('sends the browser back with a code that signs in once', async () => {
    const query = new URLSearchParams({
      state: randomUUID(),
      redirect_uri: 'orvanta://auth/callback',
      device_uuid: device.device_uuid,
    })
    const page = await fetch(`${services.switchAddress}/desktop-auth/google?${query}`, { redirect: 'manual' })
    const link = new URL(page.headers.get('location') ?? '')
    expect(link.protocol + link.host + link.pathname).toBe('orvanta:auth/callback')
    expect(link.searchParams.get('state')).toBe(query.get('state'))
    const code = link.searchParams.get('code')
    const exchange = { provider: 'google', code, device, redirect_uri: 'orvanta://auth/callback' }
    expect((await send(`${api}/auth/desktop/exchange`, exchange)).body.data.tokens.session_id).toBeTruthy()
    expect((await send(`${api}/auth/desktop/exchange`, exchange)).status).toBe(401)
  })

  it('signs in by QR code after it was approved', async () => {
    const base = `${api}/auth/desktop/trusted-sign-in`
    const { data } = (await send(base, { device, timezone: 'Europe/Berlin' })).body
    expect(data.qr_image).toMatch(/^data:image\/png;base64,/)
    const held = { device_token: data.device_token, device_uuid: device.device_uuid }
    const finalize = () => send(`${base}/${data.id}/finalize`, { ...held, device })
    expect((await finalize()).status).toBe(409)
    const answered = await send(`${services.switchAddress}/switches/answerQr`, ['approved', 'tomas'])
    expect(answered.status).toBe(200)
    expect((await send(`${base}/${data.id}/status`, held)).body.data.status).toBe('approved')
    const done = (await finalize()).body.data
    expect(done).toMatchObject({ status: 'consumed', expires_at: data.expires_at })
    const { user, locations } = (await send(`${api}/bootstrap`, undefined, bearing(done.tokens))).body.data
    expect([user.username, locations]).toEqual(['tomas', [{ id: 1, name: 'Quay', code: 'Q' }]])
  })

  it('deletes an account only after its identity was confirmed, and ends its access', async () => {
    const headers = { ...bearing(await signIn('tomas')), 'idempotency-key': randomUUID() }
    const given = { confirmation: 'DELETE MY ACCOUNT' }
    expect((await send(`${api}/account/deletion-request`, given, headers)).status).toBe(403)
    const wrong = await send(`${api}/auth/reauthenticate/password`, { password: 'x' }, headers)
    expect(wrong).toMatchObject({ status: 401, body: { error: { code: 'REAUTHENTICATION_FAILED' } } })
    await send(`${api}/auth/reauthenticate/password`, { password: services.password }, headers)
    // The refusal did nothing, so its key serves again.
    const { body } = await send(`${api}/account/deletion-request`, given, headers)
    expect(body.data).toMatchObject({ created: true, access_revoked: true, request: { scope: 'individual' } })
    expect((await send(`${api}/bootstrap`, undefined, headers)).status).toBe(401)
    const back = { identifier: 'tomas', password: services.password, device }
    expect((await send(`${api}/auth/login`, back)).status).toBe(403)
  })

  it('does as the switches say', async () => {
    const tokens = await signIn()
    const headers = bearing(tokens)
    services.switches.setPermission('mara', 'sell.view', false)
    expect((await send(`${api}/notes`, undefined, headers)).body.error.code).toBe('FORBIDDEN')
    const page = { body: '<p>Sign in</p>', headers: { 'content-type': 'text/html' } }
    services.switches.fault({ path: '/notes', times: 2, ...page })
    for (const _ of [1, 2]) expect(await (await fetch(`${api}/notes`)).text()).toBe(page.body)
    services.switches.fault({ path: '/boot*', status: 503, times: 2 })
    for (const status of [503, 503, 200])
      expect((await send(`${api}/bootstrap`, undefined, headers)).status).toBe(status)
    expect((await send(`${api}/unknown`, undefined, headers)).status).toBe(404)
    services.switches.endTokens('mara', 'access')
    expect((await send(`${api}/bootstrap`, undefined, headers)).status).toBe(401)
    const renewal = { refresh_token: tokens.refresh_token, device_uuid: device.device_uuid, app_version: '1' }
    expect((await send(`${api}/auth/refresh`, renewal)).status).toBe(200)
  })
})

describe('Vyn Enterprise', () => {
  const method = (name: string, version = '') => `${site}/api${version}/method/orvanta.desktop_api.${name}`

  it('gives a device its own token and a new one on renewal', async () => {
    const grant = await registerDevice()
    expect(grant).toMatchObject({ device_id: device.device_uuid, permission_projection_version: 5 })
    expect(grant.token).toMatch(/^ovd_[\w-]{64}$/)
    const old = { authorization: `Bearer ${grant.token}` }
    const given = { device: { ...device, app: 'orvanta-desktop' } }
    const renewed = (await send(method('refresh_device_session'), given, old)).body.message
    expect((await send(method('bootstrap'), undefined, old)).status).toBe(401)
    const headers = { authorization: `Bearer ${renewed.token}` }
    expect((await send(method('bootstrap'), undefined, headers)).body.message.companies).toHaveLength(2)
    const elsewhere = method('bootstrap').replace('acme', 'other')
    expect((await fetch(elsewhere, { headers })).status).toBe(404)
    await send(method('revoke_device'), { device_id: renewed.device_record }, headers)
    expect((await send(method('bootstrap'), undefined, headers)).status).toBe(401)
  })

  it('answers both forms of the method routes, failures too', async () => {
    const headers = { authorization: `Bearer ${(await registerDevice()).token}` }
    expect((await send(`${method('echo')}?a=1`, undefined, headers)).body).toEqual({ message: { a: '1' } })
    expect((await send(`${method('echo', '/v2')}?a=1`, undefined, headers)).body).toEqual({ data: { a: '1' } })
    const refused = await send(method('refuse'), {}, headers)
    expect(refused).toMatchObject({ status: 417, body: { exc_type: 'ValidationError' } })
    expect((await send(method('refuse', '/v2'), {}, headers)).body.errors[0].exc_type).toBe('ValidationError')
    expect((await send(method('toString'), undefined, headers)).status).toBe(404)
  })

  it('vouches once for the assistant, whose session opens no business', async () => {
    const headers = { authorization: `Bearer ${(await registerDevice()).token}` }
    const { assertion } = (await send(method('create_vyn_ai_exchange'), {}, headers)).body.message
    const { tokens } = (await send(`${api}/auth/enterprise/exchange`, { assertion, device })).body.data
    expect((await send(`${api}/auth/enterprise/exchange`, { assertion, device })).status).toBe(401)
    expect((await send(`${api}/notes`, undefined, bearing(tokens))).status).toBe(403)
    expect((await send(`${api}/auth/logout`, {}, bearing(tokens))).status).toBe(200)
  })
})

it('signs only for the caller’s own live channels', async () => {
  const tokens = await signIn()
  const { body } = await send(`${api}/realtime`, undefined, bearing(tokens))
  const join = (channel_name: string, headers = bearing(tokens)) =>
    send(`${api}/realtime/auth`, { socket_id: '1.2', channel_name }, headers)
  expect((await join(body.data.channel)).status).toBe(200)
  expect((await join('private-business.2')).status).toBe(403)
  expect((await join(body.data.channel, { ...bearing(tokens), 'x-device-id': 'another' })).status).toBe(401)
})
