import { type Context, Hono } from 'hono'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import { type ErpnextCall, SiteError, siteInvalid, siteNotFound } from '../contract.ts'
import type { Person } from '../people.ts'
import { isRecord, newSecret, sameText } from '../secrets.ts'
import type { World } from '../world.ts'
import { Devices } from './devices.ts'
import { grantOf, readDeviceId, sessionMethods } from './session-methods.ts'

export interface Erpnext {
  app: Hono
  devices: Devices
}

/** The body of a failure, as the first and the second form of the method routes write it. */
export const siteFailure = (path: string, type: string, message: string): Record<string, unknown> => {
  const exception = `orvanta.exceptions.${type}: ${message}`
  if (path.startsWith('/api/v2/')) return { errors: [{ type, exc_type: type, exception, message, indicator: 'red' }] }
  const shown = JSON.stringify({ message, title: 'Message', indicator: 'red' })
  return { exc_type: type, exception, _server_messages: JSON.stringify([shown]) }
}

const readArgs = async (context: Context): Promise<Pick<ErpnextCall, 'args' | 'files'>> => {
  const args: Record<string, unknown> = { ...context.req.query() }
  const files: ErpnextCall['files'] = []
  if (context.req.method !== 'POST') return { args, files }
  const type = context.req.header('content-type') ?? ''
  if (type.startsWith('multipart/') || type.startsWith('application/x-www-form-urlencoded')) {
    for (const [field, value] of await context.req.raw.formData()) {
      if (typeof value === 'string') args[field] = value
      else {
        const content = new Uint8Array(await value.arrayBuffer())
        files.push({ field, name: value.name, type: value.type, content })
      }
    }
    return { args, files }
  }
  const text = await context.req.text()
  if (text === '') return { args, files }
  const body: unknown = JSON.parse(text)
  if (!isRecord(body)) throw siteInvalid('The request must be a JSON object')
  return { args: { ...args, ...body }, files }
}

export const createErpnext = (world: World): Erpnext => {
  const app = new Hono()
  const devices = new Devices(world.options.deviceTokenPrefix, world.lifetimes)
  /** Signed in by password in a browser's way; good for registering a device. */
  const cookies = new Map<string, Person>()
  const own = sessionMethods(world, devices)

  const siteOf = (context: Context): string => `https://${new URL(context.req.url).hostname}`
  const answer = (context: Context, value: unknown) =>
    context.json(context.req.path.startsWith('/api/v2/') ? { data: value ?? null } : { message: value ?? null })

  app.onError((failure, context) => {
    const { path } = context.req
    if (failure instanceof SiteError)
      return context.json(siteFailure(path, failure.type, failure.message), failure.status as ContentfulStatusCode)
    if (failure instanceof SyntaxError)
      return context.json(siteFailure(path, 'BadRequest', 'The request could not be read'), 400)
    console.error(`${context.req.method} ${path}`, failure)
    return context.json(siteFailure(path, 'InternalError', 'Something went wrong'), 500)
  })
  app.notFound(context => context.html('<h1>Page not found</h1>', 404))

  app.post('/api/method/login', async context => {
    const { args } = await readArgs(context)
    const person = world.find(String(args.usr ?? ''))
    if (!person || !sameText(String(args.pwd ?? ''), world.options.password))
      throw new SiteError(401, 'AuthenticationError', 'Invalid login credentials')
    const sid = newSecret()
    cookies.set(sid, person)
    context.header('Set-Cookie', `full_name=${encodeURIComponent(person.fullName)}; Path=/`, { append: true })
    context.header('Set-Cookie', `sid=${sid}; Path=/; HttpOnly; Secure; SameSite=Lax`, { append: true })
    return context.json({ message: 'Logged In', home_page: '/app', full_name: person.fullName })
  })

  app.on(['GET', 'POST'], ['/api/method/:name', '/api/v2/method/:name'], async context => {
    const name = context.req.param('name')
    const call = await readArgs(context)
    const demand = (http: string) => {
      if (context.req.method !== http) throw new SiteError(405, 'MethodNotAllowedError', `${name} needs ${http}`)
    }

    if (name === 'orvanta.desktop_api.register_device') {
      demand('POST')
      const sid = /(?:^|;\s*)sid=([^;]*)/.exec(context.req.header('cookie') ?? '')?.[1]
      const person = cookies.get(sid ?? '')
      if (!person) throw new SiteError(403, 'PermissionError', 'Sign in to register a device')
      return answer(context, grantOf(world, devices.register(person, readDeviceId(call.args), siteOf(context))))
    }

    const device = devices.check(context.req.header('authorization'), siteOf(context))
    const session = Object.hasOwn(own, name) ? own[name] : undefined
    if (session) {
      demand(session.http)
      return answer(context, session.run({ args: call.args, device }))
    }
    const { erpnextMethods } = world.business
    const method = Object.hasOwn(erpnextMethods, name) ? erpnextMethods[name] : undefined
    if (!method) throw siteNotFound(`There is no method ${name}`)
    demand(method.http)
    const result = await method.run({
      ...call,
      method: method.http,
      account: world.account(device.person, 'erpnext'),
      siteUrl: device.siteUrl,
      device: { id: device.id, record: device.record },
    })
    return answer(context, result)
  })

  app.on('GET', ['/files/*', '/private/files/*'], context => {
    const device = devices.check(context.req.header('authorization'), siteOf(context))
    const path = decodeURIComponent(context.req.path)
    const file = world.business.erpnextFile(path, world.account(device.person, 'erpnext'))
    if (!file) throw siteNotFound('This file does not exist')
    return context.body(file.content, 200, { 'Content-Type': file.type })
  })

  return { app, devices }
}
