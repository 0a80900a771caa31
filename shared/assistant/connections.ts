// The outside accounts that the assistant may use, and the providers that can still be connected. A bad row is left out
// of its list. No record holds a password or a token.

import { compact, exactLine, fields, isUuid, z } from '../checks.ts'
import { accept, acceptEach, anything, code, type Described, date, later, optional, record, uuid } from './fields.ts'
import {
  MAX_VYN_AI_CONNECTION_PROVIDERS,
  MAX_VYN_AI_CONNECTIONS,
  MAX_VYN_AI_DISPLAY_NAME_LENGTH,
  MAX_VYN_AI_EMAIL_LENGTH,
  MAX_VYN_AI_HOSTNAME_LENGTH,
} from './limits.ts'
import { isVynAiHostname, normalizeVynAiMailPort, normalizeVynAiMailSecurity } from './mail-servers.ts'

/**
 * A connection with any other status is refused, so a new one must be added here before its
 * accounts show up.
 */
const vynAiConnectionStatuses = ['active', 'revoked', 'needs_reauth'] as const

/** How a mail server refuses an account. */
const vynAiConnectionFailureCodes = [
  'IMAP_AUTH_FAILED',
  'SMTP_AUTH_FAILED',
  'IMAP_CONNECT_FAILED',
  'SMTP_CONNECT_FAILED',
] as const
export type VynAiConnectionFailureCode = (typeof vynAiConnectionFailureCodes)[number]

/** Names that don't depend on what the service offers. */
export const providerNames: Readonly<Record<string, string>> = {
  google: 'Gmail',
  microsoft: 'Outlook',
  imap_smtp: 'Email account (IMAP/SMTP)',
}
/**
 * Looks at own keys only; with a plain lookup a provider called 'constructor' would count as
 * known.
 */
const isKnown = (provider: string): boolean => Object.hasOwn(providerNames, provider)

/**
 * 'acme_drive' splits into 'acme' and 'drive' and gives 'Acme Drive'. Separators at the ends or in
 * a row leave empty pieces, which are dropped so that no double spaces arise.
 */
const titleCase = (slug: string): string =>
  slug
    .split(/[_-]+/)
    .filter(piece => piece !== '')
    .map(piece => piece.charAt(0).toUpperCase() + piece.slice(1))
    .join(' ')

/** What a provider is called when the service doesn't say. */
export const vynAiProviderName = (provider: string): string =>
  (isKnown(provider) && providerNames[provider]) || titleCase(provider)

/**
 * Trims first, so outer spaces don't count towards the maximum and a text of nothing but spaces is
 * refused as empty.
 */
const bounded = (maximum: number) => z.string().trim().pipe(exactLine(maximum))
/** A bad date counts as none. */
const dateOrNothing = bounded(80).pipe(date).nullable().catch(null)
/**
 * Never fails: what isn't an array gives an empty list, and bad entries are skipped. The cut comes
 * before the reading, so a bad entry among the first ones still takes up a place.
 */
const listOf = (items: number, length: number) =>
  z
    .array(z.unknown())
    .catch([])
    .transform(values => acceptEach(values.slice(0, items), value => accept(bounded(length), value)))

const provider = code(40)

/**
 * The order matters, because new URL throws on text that isn't a full address.
 */
const isSecureAddress = (address: string): boolean => URL.canParse(address) && new URL(address).protocol === 'https:'

/**
 * Plain fields and not a schema, so that mailServer can add a username while the preset goes
 * without. The port and security helpers give null for what they can't read, and the pipe behind
 * each turns that null into a failure.
 */
const server = {
  host: bounded(MAX_VYN_AI_HOSTNAME_LENGTH).refine(isVynAiHostname),
  port: z.unknown().transform(normalizeVynAiMailPort).pipe(z.number()),
  security: z
    .unknown()
    .transform(normalizeVynAiMailSecurity)
    .pipe(z.enum(['ssl', 'starttls', 'none'])),
}
/**
 * Has no field for a password, so one that is sent along doesn't reach the result.
 */
const mailServer = later(() => record({ ...server, username: optional(bounded(MAX_VYN_AI_EMAIL_LENGTH)) }))

/**
 * Needs a valid id, provider, status and some name for the account. The rest is dropped, emptied
 * or set to null when it is bad. A server with a bad host or port is left out as a whole, and the
 * account stays.
 */
const connection = later(() =>
  z
    .object({
      id: uuid,
      provider,
      account_email: bounded(MAX_VYN_AI_EMAIL_LENGTH).nullable().catch(null),
      account_label: bounded(MAX_VYN_AI_EMAIL_LENGTH).nullable().catch(null),
      display_name: optional(bounded(MAX_VYN_AI_DISPLAY_NAME_LENGTH)),
      scopes: listOf(50, 200),
      capabilities: listOf(50, 80),
      status: z.enum(vynAiConnectionStatuses),
      connected_at: anything,
      created_at: anything,
      last_used_at: dateOrNothing,
      imap: optional(mailServer()),
      smtp: optional(mailServer()),
    })
    .transform(({ account_email, account_label, connected_at, created_at, ...others }, context) => {
      // A blank or unreadable email has become null by now, so the label steps in: ' ' with the
      // label 'Ann' gives 'Ann'.
      const account = account_email ?? account_label
      if (account === null) {
        // Either field may be null by itself, so only this step can see that both are. The issue
        // makes the parse fail; z.NEVER merely satisfies the types.
        context.addIssue('The account has no name.')
        return z.NEVER
      }
      const { id, provider, display_name, scopes, capabilities, status, last_used_at, imap, smtp } = others
      // Optional fields that weren't sent are undefined here, and compact keeps them from becoming
      // keys. The date is chosen before it is checked: created_at stands in for a missing or null
      // connected_at, not for a malformed one.
      return compact({
        id,
        provider,
        account_email: account,
        display_name,
        scopes,
        capabilities,
        status,
        connected_at: accept(dateOrNothing, connected_at ?? created_at),
        last_used_at,
        imap,
        smtp,
      })
    }),
)

/**
 * Only the provider and available must be valid. A missing category is 'email' for the providers
 * in providerNames and 'other' for the rest, and a missing kind is 'credentials' for imap_smtp
 * alone. More than one account is allowed unless multiple is exactly false.
 */
const connectionProvider = later(() =>
  z
    .object({
      provider,
      name: bounded(80).optional().catch(undefined),
      category: optional(z.enum(['email', 'calendar', 'storage', 'messaging', 'other'])),
      /** Signs in in the browser, or with servers and a password. */
      kind: optional(z.enum(['oauth', 'credentials'])),
      icon: bounded(80).nullable().catch(null),
      /** What the assistant may do with the account. */
      scopes_summary: bounded(300).nullable().catch(null),
      available: z.boolean(),
      reason: optional(bounded(500)),
      multiple: anything,
    })
    .transform(({ provider, name, category, kind, multiple, ...others }) =>
      compact({
        provider,
        name: name ?? vynAiProviderName(provider),
        category: category ?? (isKnown(provider) ? 'email' : 'other'),
        kind: kind ?? (provider === 'imap_smtp' ? 'credentials' : 'oauth'),
        ...others,
        multiple: multiple !== false,
      }),
    ),
)

/**
 * The address and the state are both required. An unreadable expiry becomes null and doesn't stop
 * the sign-in.
 */
const connectionStart = later(() =>
  z.object({
    authorization_url: bounded(4_096).refine(isSecureAddress),
    state: bounded(240),
    expires_at: dateOrNothing,
  }),
)

/**
 * Both servers are required, so one that can't be read makes the whole suggestion null.
 */
const preset = later(() => z.object({ imap: z.object(server), smtp: z.object(server) }))

/**
 * These types follow from the schemas, so a change to a transform above changes what callers get.
 */
export type VynAiMailServerSettings = Described<typeof mailServer>
export type VynAiConnection = Described<typeof connection>
export type VynAiConnectionProvider = Described<typeof connectionProvider>
export type VynAiConnectionStart = Described<typeof connectionStart>
export type VynAiImapPreset = Described<typeof preset>

export interface VynAiConnectionList {
  connections: VynAiConnection[]
  providers: VynAiConnectionProvider[]
}

/** An answer, not a failure: the screen shows it at the server that refused. */
export interface VynAiConnectionRefusal {
  error: { code: VynAiConnectionFailureCode; message: string }
}

export const isVynAiConnectionId = isUuid
/**
 * Tests the form of the name, not whether the provider is known: 'acme_drive' passes.
 */
export const isVynAiConnectionProvider = (value: unknown): value is string => provider.safeParse(value).success
/**
 * Compares one by one because includes on the typed list wouldn't accept an unknown value.
 */
export const isVynAiConnectionFailureCode = (value: unknown): value is VynAiConnectionFailureCode =>
  vynAiConnectionFailureCodes.some(code => code === value)

export const normalizeVynAiConnection = (value: unknown): VynAiConnection | null => accept(connection(), value)
export const normalizeVynAiConnectionProvider = (value: unknown): VynAiConnectionProvider | null =>
  accept(connectionProvider(), value)
export const normalizeVynAiConnectionStart = (value: unknown): VynAiConnectionStart | null =>
  accept(connectionStart(), value)
export const normalizeVynAiImapPreset = (value: unknown): VynAiImapPreset | null => accept(preset(), value)

/** Null only when the accounts are no list, or too long a one. */
export const normalizeVynAiConnectionList = (value: unknown): VynAiConnectionList | null => {
  const { connections, providers } = fields(value)
  // Too many accounts refuse the answer. A cut list would look complete while some accounts were
  // missing from it.
  if (!Array.isArray(connections) || connections.length > MAX_VYN_AI_CONNECTIONS) return null
  // Providers are only an offer, so a missing list is empty and a long one is cut.
  const offered = Array.isArray(providers) ? providers.slice(0, MAX_VYN_AI_CONNECTION_PROVIDERS) : []
  return {
    connections: acceptEach(connections, normalizeVynAiConnection),
    providers: acceptEach(offered, normalizeVynAiConnectionProvider),
  }
}
