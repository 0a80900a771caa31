/*
 * Lets an owner list, add, change, test and remove mail connections, and serves the pages where a
 * provider's sign-in ends. Mail servers are given directly and merged with what is stored; other
 * providers go through `start` here and `finish` on the page, joined by a state value. Connections
 * leave through one view that drops the server passwords.
 */
import { randomUUID } from 'node:crypto'
import type { Hono } from 'hono'
import { posData } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import { isRecord } from '../../secrets.ts'
import type { Assistant } from '../assistant.ts'
import { now } from '../chats.ts'
import { type Connection, type MailServer, providers } from '../connections.ts'
import { type AssistantContext, invalid, ownerOf, textOf } from './common.ts'

/** Domains whose mail servers everybody knows. */
const KNOWN = ['acme.test', 'post.test']

/**
 * The password is taken out here, so server settings must pass through this before they are sent.
 */
const serverView = (server?: MailServer) => {
  if (!server) return undefined
  const { password: _, ...shown } = server
  return shown
}

/**
 * An empty name and absent servers become undefined, which JSON leaves out.
 */
const view = ({ id, provider, address, name, status, connectedAt, lastUsedAt, imap, smtp }: Connection) => ({
  id,
  provider,
  account_email: address,
  display_name: name || undefined,
  scopes: ['read', 'draft'],
  capabilities: ['message.read', 'message.draft'],
  status,
  connected_at: connectedAt,
  last_used_at: lastUsedAt,
  imap: serverView(imap),
  smtp: serverView(smtp),
})

/**
 * Both the list of allowed names and the order in which a missing one is reported.
 */
const SERVER = ['host', 'port', 'security', 'username', 'password']

/** What is not sent stays as it was; a new account must name everything. */
const readServer = (body: Record<string, unknown>, section: 'imap' | 'smtp', stored?: MailServer): MailServer => {
  // A section that was not sent counts as empty, so a stored server passes unchanged and a new
  // account fails on "host".
  const given = body[section] ?? {}
  if (!isRecord(given) || Object.keys(given).some(name => !SERVER.includes(name)))
    throw invalid(section, 'The server is not valid.')
  // Sent values win over stored ones. A body with only a new port keeps the stored host and
  // password, so a caller can change a server without knowing its password.
  const server = { ...stored, ...given }
  // Checked after merging, so stored values count. Empty text counts as missing: a stored password
  // can be replaced but not cleared.
  for (const name of SERVER)
    if (server[name as keyof typeof server] === undefined || server[name as keyof typeof server] === '')
      throw invalid(`${section}.${name}`, `The ${name} of the server is required.`)
  return server as unknown as MailServer
}

/**
 * The same fields serve for adding and for changing an account.
 */
const ACCOUNT = ['account_email', 'display_name', 'imap', 'smtp']

export const connectionRoutes = (app: Hono<SignedInEnv>, { connections }: Assistant): void => {
  // The lookup takes the owner along with the id, so each route below works on the signed-in
  // owner's connections.
  const connectionOf = (context: AssistantContext) => connections.get(ownerOf(context), context.req.param('id') ?? '')

  // A provider with a reason is shown as unavailable; one without is available.
  app.get('/connections', context =>
    context.json(
      posData({
        connections: connections.of(ownerOf(context)).map(view),
        providers: providers.map(({ summary, reason, ...provider }) => ({
          ...provider,
          icon: null,
          scopes_summary: summary,
          available: reason === undefined,
          reason,
        })),
      }),
    ),
  )

  // A domain that is not in KNOWN, or none at all, gives a null preset and not an error.
  app.get('/connections/imap/presets', context => {
    const { domain = '' } = context.req.query()
    const preset = KNOWN.includes(domain)
      ? {
          imap: { host: `imap.${domain}`, port: 993, security: 'ssl' },
          smtp: { host: `smtp.${domain}`, port: 587, security: 'starttls' },
        }
      : null
    return context.json(posData({ preset }))
  })

  app.post('/connections/imap', async context => {
    const body = await readBody(context, ...ACCOUNT)
    // All fields are read before `keep` is called, so a refused one leaves nothing stored.
    const connection: Connection = {
      id: randomUUID(),
      owner: ownerOf(context),
      provider: 'imap_smtp',
      address: textOf(body, 'account_email', 254, true),
      name: textOf(body, 'display_name', 120),
      status: 'active',
      connectedAt: now(),
      lastUsedAt: null,
      imap: readServer(body, 'imap'),
      smtp: readServer(body, 'smtp'),
    }
    connections.keep(connection)
    return context.json(posData({ connection: view(connection) }), 201)
  })

  app.post('/connections/:provider/start', async context => {
    const { redirect } = await readBody(context, 'redirect')
    if (redirect !== 'desktop') throw invalid('redirect', 'The redirect is not known.')
    // Only begins the sign-in; the connection comes from `finish` on the page below.
    return context.json(posData(connections.start(ownerOf(context), context.req.param('provider'))))
  })

  app.patch('/connections/:id', async context => {
    const stored = connectionOf(context)
    const body = await readBody(context, ...ACCOUNT)
    // Built as a new object with the same id, so a refused field leaves the stored connection as
    // it was until `keep`.
    const changed: Connection = {
      ...stored,
      address: body.account_email === undefined ? stored.address : textOf(body, 'account_email', 254, true),
      name: body.display_name === undefined ? stored.name : textOf(body, 'display_name', 120),
      imap: readServer(body, 'imap', stored.imap),
      smtp: readServer(body, 'smtp', stored.smtp),
    }
    connections.keep(changed)
    return context.json(posData({ connection: view(changed) }))
  })

  app.post('/connections/:id/test', async context => {
    const connection = connectionOf(context)
    await readBody(context)
    // The outcome is read from the connection's status and not from a return value, so the test
    // must come before the view is made.
    connections.test(connection)
    connection.lastUsedAt = now()
    return context.json(posData({ verified: connection.status === 'active', connection: view(connection) }))
  })

  app.delete('/connections/:id', context => {
    const connection = connectionOf(context)
    connections.remove(connection)
    return context.json(posData({ deleted: true, id: connection.id }))
  })
}

/** Where a provider would ask the person. They are taken to have agreed, unless the switches say otherwise. */
export const connectionPages = (site: Hono, { connections, world }: Assistant): void => {
  site.get('/connect/:provider', context => {
    // Leaves before `finish`, so refusing makes no connection.
    if (!world.browserAccount) return context.text('You did not agree. You can close this page.')
    // This page has no signed-in owner: the state from the link is all that ties it to the sign-in
    // that was started. A missing state is passed as empty text, and no connection in return gives
    // status 400.
    const connection = connections.finish(context.req.query('state') ?? '')
    return connection
      ? context.text(`Vyn AI may use ${connection.address} now. You can close this page and return to Orvanta.`)
      : context.text('This sign-in link is not valid.', 400)
  })
}
