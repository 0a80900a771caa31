// Both services behind their names, with what the switches let go wrong on the way.

import type { HttpBindings } from '@hono/node-server'
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import { type Context, Hono, type MiddlewareHandler } from 'hono'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import { createErpnext, type Erpnext, siteFailure } from './erpnext/index.ts'
import { createPos, type Pos, posFailure } from './pos/index.ts'
import type { SpeechModels } from './speech-models/index.ts'
import type { Fault, RequestRecord } from './switches.ts'
import type { Releases } from './updates/index.ts'
import type { World } from './world.ts'

interface NodeEnv {
  Bindings: HttpBindings
}

/** Both services over one world; a reset replaces all three. */
export interface Stage {
  world: World
  pos: Pos
  erpnext: Erpnext
  app: Hono<NodeEnv>
}

const readBody = async (request: Request): Promise<unknown> => {
  if (request.method === 'GET' || request.method === 'HEAD') return null
  const type = request.headers.get('content-type') ?? ''
  const copy = request.clone()
  if (type.startsWith('multipart/')) return { multipart: (await copy.arrayBuffer()).byteLength }
  const text = await copy.text()
  if (type.startsWith('application/x-www-form-urlencoded')) return Object.fromEntries(new URLSearchParams(text))
  try {
    return text === '' ? null : JSON.parse(text)
  } catch {
    return text
  }
}

const record = async (context: Context, host: string): Promise<RequestRecord> => ({
  at: new Date().toISOString(),
  host,
  method: context.req.method,
  path: context.req.path,
  query: context.req.query(),
  headers: context.req.header(),
  idempotencyKey: context.req.header('idempotency-key') ?? null,
  body: await readBody(context.req.raw),
  status: null,
})

const escapeText = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

const matches = (fault: Fault, method: string, path: string, apiPath: string): boolean => {
  if (fault.method !== undefined && fault.method !== method) return false
  const pattern = new RegExp(`^${fault.path.split('*').map(escapeText).join('.*')}$`)
  const short = path.startsWith(`${apiPath}/`)
    ? path.slice(apiPath.length)
    : path.replace(/^\/api(\/v2)?\/method\//, '')
  return pattern.test(path) || pattern.test(short)
}

/** Writes each request down and lets go wrong what the switches ask for. */
const observed =
  (world: World, isPos: (host: string) => boolean): MiddlewareHandler<NodeEnv> =>
  async (context, next) => {
    const { hostname } = new URL(context.req.url)
    const entry = await record(context, hostname)
    world.requests.push(entry)
    const breakOff = () => {
      const { socket } = context.env.incoming
      // Before any answer a reader may take it for a connection that was kept too long, and ask again.
      if (context.req.method !== 'GET') socket.destroy()
      else socket.write('HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n', () => socket.destroy())
      return RESPONSE_ALREADY_SENT
    }

    const { method, path } = context.req
    const fault = world.faults.find(each => matches(each, method, path, world.options.posApiPath))
    if (fault) {
      fault.left -= 1
      if (fault.left === 0) world.faults.splice(world.faults.indexOf(fault), 1)
      if (fault.delay) await new Promise(resolve => setTimeout(resolve, fault.delay).unref())
      if (fault.drop === 'before') return breakOff()
      if (fault.status !== undefined || fault.body !== undefined) {
        const status = fault.status ?? 200
        const message = `The local services were asked to answer ${status}.`
        const type = status === 403 ? 'PermissionError' : 'ServerError'
        const own = isPos(hostname)
          ? posFailure(fault.code ?? 'REQUESTED_FAILURE', message)
          : siteFailure(path, type, message)
        const body = fault.body ?? own
        entry.status = status
        // The server adds its own to them.
        const headers = { ...fault.headers }
        return typeof body === 'string'
          ? context.body(body, status as ContentfulStatusCode, headers)
          : context.json(body, status as ContentfulStatusCode, headers)
      }
    }
    await next()
    if (fault?.drop === 'after') return breakOff()
    entry.status = context.res.status
  }

export const createStage = (world: World, releases: Releases, speechModels: SpeechModels): Stage => {
  const { posSite, enterpriseDomain, workspaces } = world.options
  const posHost = new URL(posSite).hostname
  const sites = new Set(workspaces.map(name => `${name}.${enterpriseDomain}`))
  const pos = createPos(world, speechModels)
  const erpnext = createErpnext(world)
  const app = new Hono<NodeEnv>()
  app.use(observed(world, host => host === posHost))
  app.route(new URL(releases.address).pathname, releases.routes)
  app.route(new URL(speechModels.address).pathname, speechModels.routes)
  app.all('*', context => {
    const { hostname } = new URL(context.req.url)
    if (hostname === posHost) return pos.app.fetch(context.req.raw, context.env)
    if (sites.has(hostname)) return erpnext.app.fetch(context.req.raw, context.env)
    return context.text('There is no such site.', 404)
  })
  return { world, pos, erpnext, app }
}
