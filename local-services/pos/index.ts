/*
 * Builds the web app of the point-of-sale API and the state behind it. createPos makes one set of
 * sessions, QR sign-ins, channels and assistant, hands them to the route modules and returns them
 * with the app, so that its caller works on the same objects. Sign-in routes are mounted first and
 * answer before the session check of the later ones is reached. Failures thrown by the routes end
 * in one handler, which gives them a common JSON form.
 */
import { Hono } from 'hono'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import { Assistant, assistantRoutes, channelOf, connectionPages, ownerIn, type Voices } from '../assistant/index.ts'
import { type PosEnv, PosError, posForbidden } from '../contract.ts'
import type { World } from '../world.ts'
import { accountRoutes } from './account.ts'
import { Channels, channelRoutes } from './channels.ts'
import { idempotent } from './idempotency.ts'
import { QrSignIns, qrSignInRoutes } from './qr-sign-in.ts'
import { PosSessions, type SignedInEnv } from './sessions.ts'
import { signInRoutes } from './sign-in.ts'

export interface Pos {
  app: Hono
  sessions: PosSessions
  qr: QrSignIns
  channels: Channels
  assistant: Assistant
}

export const posFailure = (code: string, message: string, details: unknown = null) => ({
  ok: false,
  error: { code, message, details },
})

export const createPos = (world: World, voices: Voices): Pos => {
  const app = new Hono()
  const sessions = new PosSessions(world.lifetimes)
  const qr = new QrSignIns()
  const channels = new Channels()
  const assistant = new Assistant(world, (...frame) => channels.publish(...frame), voices)
  // Set afterwards because each needs the other: the assistant publishes through the channels, and
  // a joined channel resumes the turns of the chats that belong to it.
  channels.onJoin = channel => assistant.turns.resume(chat => channelOf(chat.owner) === channel)

  app.onError((failure, context) => {
    if (failure instanceof PosError) {
      const { status, code, message, details, headers } = failure
      return context.json(posFailure(code, message, details), status as ContentfulStatusCode, headers)
    }
    // JSON.parse throws a SyntaxError on a malformed body, which is the client's mistake and not a
    // 500.
    if (failure instanceof SyntaxError)
      return context.json(posFailure('BAD_REQUEST', 'The request could not be read.'), 400)
    // Only unexpected failures are logged; the client learns no details of them.
    console.error(`${context.req.method} ${context.req.path}`, failure)
    return context.json(posFailure('SERVER_ERROR', 'Something went wrong.'), 500)
  })
  app.notFound(context => context.json(posFailure('ROUTE_NOT_FOUND', 'There is no such address.'), 404))

  const open = new Hono()
  signInRoutes(open, app, world, sessions)
  qrSignInRoutes(open, world, sessions, qr)
  app.route(world.options.posApiPath, open)
  world.business.posOpenRoutes(app)
  connectionPages(app, assistant)

  const signedIn = new Hono<SignedInEnv>()
  signedIn.use(async (context, next) => {
    const session = sessions.check({
      authorization: context.req.header('authorization'),
      session: context.req.header('x-mobile-session-id'),
      device: context.req.header('x-device-id'),
    })
    const account = world.account(session.person, 'pos')
    const business = account.companies[0]
    if (!business) throw posForbidden('This account has no business.')
    const owner = ownerIn(world, session.person, session.siteUrl)
    // The header is optional, but when sent it must name the business of the session's owner.
    const named = context.req.header('x-business-id')
    if (named !== undefined && named !== String(owner.businessId))
      throw posForbidden('This session belongs to another business.')
    context.set('session', session)
    context.set('owner', owner)
    context.set('account', account)
    context.set('business', business)
    // What a workspace's assistant holds opens the assistant, its frames and its own end, but no business.
    const own = /^\/(auth\/logout$|vyn-ai\/|realtime(\/|$))/.test(
      context.req.path.slice(world.options.posApiPath.length),
    )
    // The path is tested without posApiPath: /realtime and /realtime/x pass, /auth/logout passes,
    // and /sales is refused.
    if (session.kind === 'enterprise' && !own) throw posForbidden('This session is for the assistant only.')
    await next()
  })
  // One instance, so the account routes and the records share a store of answers. It reads the
  // account from the context and must run after the middleware above.
  const once = idempotent()
  accountRoutes(signedIn, world, sessions, once)
  channelRoutes(signedIn, world, channels)
  signedIn.route('/vyn-ai', assistantRoutes(assistant))

  const records = new Hono<PosEnv>()
  records.use(once)
  world.business.posRoutes(records)
  signedIn.route('/', records)
  app.route(world.options.posApiPath, signedIn)

  return { app, sessions, qr, channels, assistant }
}
