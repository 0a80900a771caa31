import { randomUUID } from 'node:crypto'
import {
  isVynAiConnectionId,
  isVynAiConnectionProvider,
  isVynAiHostname,
  normalizeVynAiConnection,
  normalizeVynAiConnectionList,
  normalizeVynAiConnectionStart,
  normalizeVynAiImapPreset,
  type VynAiConnection,
  type VynAiConnectionList,
  type VynAiConnectionStart,
  type VynAiDeleted,
  type VynAiEmailAccountErrors,
  type VynAiEmailAccountInput,
  type VynAiEmailAccountPatch,
  type VynAiImapPreset,
  validateVynAiEmailAccountInput,
} from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/checks.ts'
import { query } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { type AssistantTransport, refuse } from './transport.ts'

/** The service signs in at both mail servers meanwhile. */
const VERIFICATION_TIMEOUT = 60_000

const connectionId = (id: string): string =>
  isVynAiConnectionId(id) ? id.toLowerCase() : refuse('That connected account is not available.')

/** The domain in lower case, when mail servers can be suggested for it; else an empty text. */
export const mailDomain = (value: unknown): string => {
  const domain = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return isVynAiHostname(domain) && domain.includes('.') ? domain : ''
}
export const NO_MAIL_DOMAIN = 'Enter the full email address first so Vyn can suggest settings for its domain.'

export const firstAccountError = (errors: VynAiEmailAccountErrors): string =>
  Object.values(errors)[0] || 'Check the email account details.'

const normalizedConnection = (answer: unknown, expectedId?: string): { connection: VynAiConnection } => {
  const connection = normalizeVynAiConnection(fields(answer).connection ?? answer)
  return connection && (expectedId === undefined || connection.id === expectedId)
    ? { connection }
    : refuse('Vyn returned invalid connected account details.', true)
}

/** The outside accounts that the assistant may use. */
export const connectionMethods = (transport: AssistantTransport) => ({
  async connections(session: DesktopSession): Promise<VynAiConnectionList> {
    const list = normalizeVynAiConnectionList(await transport.request(session, 'GET', '/connections'))
    return list ?? refuse('Vyn returned an invalid list of connected accounts.', true)
  },

  /** The user then signs in at the address that it gives. */
  async startConnection(
    session: DesktopSession,
    provider: string,
    redirect: 'desktop',
    key: string = randomUUID(),
  ): Promise<VynAiConnectionStart> {
    if (!isVynAiConnectionProvider(provider)) return refuse('That provider is not available.')
    if (redirect !== 'desktop') return refuse('That connection request is invalid.')
    const answer = await transport.request(session, 'POST', `/connections/${provider}/start`, {
      body: { redirect },
      key,
    })
    return (
      normalizeVynAiConnectionStart(answer) ??
      refuse('Vyn did not return a usable sign-in link for that account.', true)
    )
  },

  async deleteConnection(
    session: DesktopSession,
    connection: string,
    key: string = randomUUID(),
  ): Promise<VynAiDeleted<string>> {
    const id = connectionId(connection)
    const { deleted, id: confirmed = id } = fields(
      await transport.delete(session, `/connections/${id}`, { deleted: true }, { key }),
    )
    return deleted === true && typeof confirmed === 'string' && confirmed.toLowerCase() === id
      ? { deleted, id }
      : refuse('Vyn did not confirm that the account was disconnected.', true)
  },

  /** Null when the service knows no servers for the domain. */
  async imapPresets(session: DesktopSession, domain: string): Promise<{ preset: VynAiImapPreset | null }> {
    const name = mailDomain(domain) || refuse(NO_MAIL_DOMAIN)
    const answer = await transport.request(session, 'GET', `/connections/imap/presets${query({ domain: name })}`)
    return { preset: normalizeVynAiImapPreset(fields(answer).preset) }
  },

  async createImapConnection(
    session: DesktopSession,
    account: VynAiEmailAccountInput,
    givenKey?: string,
  ): Promise<{ connection: VynAiConnection }> {
    const { input: body, errors } = validateVynAiEmailAccountInput(account)
    if (errors) return refuse(firstAccountError(errors))
    return transport.create(session, '/connections/imap', {
      input: body,
      write: () => ({ body, timeout: VERIFICATION_TIMEOUT }),
      read: answer => normalizedConnection(answer),
      addressOf: ({ connection }) => `/connections/${connection.id}`,
      givenKey,
    })
  },

  /** An absent password stays as it was saved. */
  async updateConnection(
    session: DesktopSession,
    { id: connection, ...patch }: VynAiEmailAccountPatch & { id: string },
    key: string = randomUUID(),
  ): Promise<{ connection: VynAiConnection }> {
    const id = connectionId(connection)
    const { input: body, errors } = validateVynAiEmailAccountInput(patch, { partial: true })
    if (errors) return refuse(firstAccountError(errors))
    const call = { body, key, timeout: VERIFICATION_TIMEOUT }
    return normalizedConnection(await transport.request(session, 'PATCH', `/connections/${id}`, call), id)
  },

  async testConnection(
    session: DesktopSession,
    connection: string,
    key: string = randomUUID(),
  ): Promise<{ verified: true; connection: VynAiConnection | null }> {
    const id = connectionId(connection)
    const call = { body: {}, key, timeout: VERIFICATION_TIMEOUT }
    const answer = fields(await transport.request(session, 'POST', `/connections/${id}/test`, call))
    if (answer.ok === false || answer.verified === false)
      return refuse('Vyn could not verify that account right now.', true)
    const tested = normalizeVynAiConnection(answer.connection)
    return { verified: true, connection: tested?.id === id ? tested : null }
  },
})
