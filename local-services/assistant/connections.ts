/*
 * Keeps the outside accounts that owners connect, and tells the owner's channel when one is
 * connected, changed or removed. There are two ways in. An OAuth provider goes through start,
 * which hands out a one-time state, and finish, which trades it for a connection. A mailbox with
 * its own servers goes through keep, which stores it only after both servers have passed the test.
 * All owners share one list, and reading goes through of, which filters by owner.
 */
import { randomUUID } from 'node:crypto'
import { type Account, PosError, posNotFound } from '../contract.ts'
import { inSeconds, newSecret, timeText } from '../secrets.ts'
import type { World } from '../world.ts'
import { now, type Publish, sameOwner } from './chats.ts'
import { channelOf, type Owner } from './records.ts'

/** What makes a mail server refuse, for those who want to see it. The terminal tells them. */
export const mailFaults = { incomingPassword: 'no-imap', outgoingPassword: 'no-smtp', deadServers: 'offline.' } as const

/** The provider's own sign-in must be finished within this time. */
const SIGN_IN_SECONDS = 10 * 60

export interface MailServer {
  host: string
  port: number
  security: 'ssl' | 'starttls' | 'none'
  username: string
  password: string
}

/**
 * Only a mailbox with its own servers has imap and smtp. An account that needs a new sign-in stays
 * in the list as needs_reauth.
 */
export interface Connection {
  id: string
  owner: Owner
  provider: string
  address: string
  name: string
  status: 'active' | 'needs_reauth'
  connectedAt: string
  lastUsedAt: string | null
  imap?: MailServer
  smtp?: MailServer
}

interface Provider {
  provider: string
  name: string
  category: 'email' | 'calendar' | 'storage' | 'messaging'
  kind: 'oauth' | 'credentials'
  summary: string | null
  /** Why it can't be connected. */
  reason?: string
  multiple: boolean
}

/**
 * What can be offered. Start accepts only the entries of kind oauth without a reason, so the IMAP
 * mailbox and Harbour Chat can't be signed in to.
 */
export const providers: readonly Provider[] = [
  { provider: 'google', name: 'Gmail', category: 'email', kind: 'oauth', summary: null, multiple: true },
  { provider: 'microsoft', name: 'Outlook', category: 'email', kind: 'oauth', summary: null, multiple: true },
  {
    provider: 'imap_smtp',
    name: 'Email account (IMAP/SMTP)',
    category: 'email',
    kind: 'credentials',
    summary: null,
    multiple: true,
  },
  {
    provider: 'google_calendar',
    name: 'Google Calendar',
    category: 'calendar',
    kind: 'oauth',
    summary: 'See your appointments and suggest free times.',
    multiple: true,
  },
  {
    provider: 'harbour_files',
    name: 'Harbour Files',
    category: 'storage',
    kind: 'oauth',
    summary: 'Find and read the files that you choose.',
    multiple: false,
  },
  {
    provider: 'harbour_chat',
    name: 'Harbour Chat',
    category: 'messaging',
    kind: 'oauth',
    summary: null,
    reason: 'Harbour Chat is not part of your plan.',
    multiple: false,
  },
]

/**
 * Contacts no server: the host and password alone decide, by comparison with mailFaults. Returns
 * nothing on success and throws a 422 otherwise, with the section as the start of its code, such
 * as IMAP_AUTH_FAILED.
 */
const verify = (section: 'IMAP' | 'SMTP', { host, password }: MailServer): void => {
  const [direction, refused] =
    section === 'IMAP' ? ['incoming', mailFaults.incomingPassword] : ['outgoing', mailFaults.outgoingPassword]
  // Checked before the password, so a server that doesn't answer is reported as such even when the
  // password would be refused too.
  if (host.startsWith(mailFaults.deadServers))
    throw new PosError(422, `${section}_CONNECT_FAILED`, `The ${direction} server ${host} did not answer.`)
  if (password === refused)
    throw new PosError(422, `${section}_AUTH_FAILED`, 'The account could not be verified.', {
      reason: `The ${direction} server refused the password.`,
    })
}

/** The outside accounts that people let the assistant use. */
export class Connections {
  private readonly all: Connection[] = []
  /**
   * Sign-ins under way, by their state. This is all that links a returning person to the owner who
   * started.
   */
  private readonly signIns = new Map<string, { owner: Owner; provider: string; expires: number }>()

  constructor(
    private readonly world: World,
    private readonly publish: Publish,
  ) {}

  /**
   * The array is new but the connections in it are the kept ones, so changing one changes the
   * list's.
   */
  of(owner: Owner): Connection[] {
    return this.all.filter(one => sameOwner(one.owner, owner))
  }

  /**
   * Ids are made in lower case, so the given one is lowered to match. An unknown id and another
   * owner's id fail alike.
   */
  get(owner: Owner, id: string): Connection {
    const found = this.of(owner).find(one => one.id === id.toLowerCase())
    if (!found) throw posNotFound('connected account')
    return found
  }

  /** Managers have connected something already; everybody else begins without. */
  prepare(owner: Owner, account: Account): void {
    // The roles are joined into one text, so a part of a role's name is enough: "Sales Manager"
    // matches. An account without companies gets nothing.
    if (account.companies.length === 0 || !/Owner|Manager/.test(account.roles.join())) return
    const day = (ago: number) => new Date(Date.now() - ago * 24 * 60 * 60 * 1000).toISOString()
    // Adds straight to the list without telling anybody. The further fields come last, so they
    // replace defaults such as the empty name or the active status.
    const add = (provider: string, address: string, more: Partial<Connection> = {}) =>
      this.all.push({
        id: randomUUID(),
        owner,
        provider,
        address,
        name: '',
        status: 'active',
        connectedAt: day(57),
        lastUsedAt: day(1),
        ...more,
      })
    const login = { username: 'orders@acme.test', password: 'kept' }
    add('google', `${account.username}@post.test`, { name: account.fullName })
    add('imap_smtp', 'orders@acme.test', {
      name: 'Orders',
      imap: { host: 'imap.acme.test', port: 993, security: 'ssl', ...login },
      smtp: { host: 'smtp.acme.test', port: 587, security: 'starttls', username: 'acme-relay', password: 'kept' },
    })
    // Gives one account that waits for a new sign-in, which finish will then renew.
    add('google_calendar', account.email, { status: 'needs_reauth' })
  }

  /** Where the person signs in at the provider. */
  start(owner: Owner, name: string) {
    const provider = providers.find(one => one.provider === name && one.kind === 'oauth' && !one.reason)
    if (!provider) throw posNotFound('provider')
    // Made anew for each start, so several sign-ins of one owner can run side by side.
    const state = newSecret()
    const expires = inSeconds(SIGN_IN_SECONDS)
    this.signIns.set(state, { owner, provider: name, expires })
    const address = new URL(`/connect/${name}`, this.world.options.posSite)
    address.searchParams.set('state', state)
    return { authorization_url: address.href, state, expires_at: timeText(expires) }
  }

  /** The person comes back from the provider. Whoever had to sign in again has done so. */
  finish(state: string): Connection | null {
    // Deleted before the check of its time, so a state works once at most, and an expired one is
    // cleared away as well. Unknown, used and expired states all give null.
    const signIn = this.signIns.get(state)
    this.signIns.delete(state)
    if (!signIn || signIn.expires <= Date.now()) return null
    const { owner, provider } = signIn
    const own = this.of(owner).filter(one => one.provider === provider)
    // A connection that waits for a new sign-in is renewed rather than joined by a second one. It
    // keeps its id, address and date of connection.
    const waiting = own.find(one => one.status === 'needs_reauth')
    // Keeps the addresses of one provider apart: the first has no number, and with one already
    // connected the next gets ".2" after the username.
    const number = own.length === 0 ? '' : `.${own.length + 1}`
    const connection: Connection = waiting ?? {
      id: randomUUID(),
      owner,
      provider,
      address: `${owner.person.username}${number}@post.test`,
      name: '',
      status: 'active',
      connectedAt: now(),
      lastUsedAt: null,
    }
    // Needed for the renewed connection, which still says needs_reauth; a new one is active
    // already.
    connection.status = 'active'
    if (!waiting) this.all.push(connection)
    this.tell(connection, 'active')
    return connection
  }

  /** Keeps a mailbox, new or changed, once both of its servers have let the assistant in. */
  keep(connection: Connection): void {
    // Throws when a server refuses, before the list is touched, so a failed change is neither
    // stored nor announced.
    this.test(connection)
    // A known id is replaced at its place, which keeps the order of the list; an unknown one goes
    // to the end.
    const at = this.all.findIndex(one => one.id === connection.id)
    if (at < 0) this.all.push(connection)
    else this.all[at] = connection
    this.tell(connection, connection.status)
  }

  test({ imap, smtp }: Connection): void {
    // Incoming goes first, so when both servers would refuse, only the IMAP error is reported. A
    // connection without servers passes.
    if (imap) verify('IMAP', imap)
    if (smtp) verify('SMTP', smtp)
  }

  remove(connection: Connection): void {
    // Found by identity, so it must be the very object from the list, as get returns it, and not a
    // copy.
    this.all.splice(this.all.indexOf(connection), 1)
    this.tell(connection, 'revoked')
  }

  /**
   * Revoked appears only in this event. It isn't a status that a kept connection can have, which
   * is why the status is passed separately.
   */
  private tell({ id, owner, provider, address }: Connection, status: string): void {
    this.publish(channelOf(owner), 'vyn-ai.event', {
      schema_version: 1,
      type: 'connection',
      id,
      provider,
      account_email: address,
      status,
      occurred_at: now(),
      user_id: owner.userId,
    })
  }
}
