/*
 * Pure helpers over the list of connected accounts: they name a provider, fold a realtime event
 * into the list and tell whether mail can be used. None of them changes the arrays it is given.
 */
import {
  providerNames,
  type VynAiConnection,
  type VynAiConnectionEvent,
  type VynAiConnectionList,
  type VynAiConnectionProvider,
  vynAiProviderName,
} from '../../../shared/assistant/index.ts'

/**
 * An empty listed name falls through to the built-in one as well, because of || instead of ??.
 */
export const vynAiConnectionProviderName = (
  provider: string,
  providers: readonly VynAiConnectionProvider[] = [],
): string => providers.find(offered => offered.provider === provider)?.name || vynAiProviderName(provider)

/** What an event tells of the accounts, until they have been read again. */
export const applyVynAiConnectionEvent = (
  connections: readonly VynAiConnection[],
  { id, provider, account_email, status, occurred_at }: VynAiConnectionEvent,
): VynAiConnection[] => {
  // Revoking an id that isn't listed changes nothing, and doesn't add a row.
  if (status === 'revoked') return connections.filter(connection => connection.id !== id)
  const isKnown = connections.some(connection => connection.id === id)
  if (isKnown)
    return connections.map(connection =>
      connection.id === id
        ? { ...connection, status, account_email: account_email || connection.account_email }
        : connection,
    )
  // The event lacks most of an account's fields, so they stay empty here; without an address the
  // provider's name stands in its place.
  const added = {
    id,
    provider,
    account_email: account_email || vynAiConnectionProviderName(provider),
    display_name: undefined,
    scopes: [],
    capabilities: [],
    status,
    connected_at: occurred_at,
    last_used_at: null,
    imap: undefined,
    smtp: undefined,
  }
  return [...connections, added]
}

/** Whether the assistant can read or send mail. */
export const hasActiveVynAiEmailConnection = ({ connections, providers }: VynAiConnectionList): boolean => {
  const offered = providers.filter(({ category }) => category === 'email').map(({ provider }) => provider)
  // When no email provider is listed, the keys of providerNames decide instead.
  const forMail = offered.length > 0 ? offered : Object.keys(providerNames)
  return connections.some(({ status, provider }) => status === 'active' && forMail.includes(provider))
}
