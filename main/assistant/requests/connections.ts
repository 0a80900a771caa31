/*
 * Serves the requests about connected accounts: listing, starting, testing, changing and removing
 * them, and looking up mail settings by domain. The readers check the exact shape first and then
 * the values, so the client gets only lower-case ids and validated accounts. Creating, changing
 * and testing an account also pass through connectionOutcome, which turns a failed verification by
 * a mail server into an ordinary answer; other failures still reject.
 */
import {
  isVynAiConnectionId,
  isVynAiConnectionProvider,
  type VynAiConnectionRefusal,
  type VynAiEmailAccountInput,
  type VynAiEmailAccountPatch,
  validateVynAiEmailAccountInput,
} from '../../../shared/assistant/index.ts'
import { exactObject } from '../../../shared/checks.ts'
import { firstAccountError, mailDomain, NO_MAIL_DOMAIN } from '../client/connections.ts'
import { VynAiConnectionVerificationError } from '../failures.ts'
import { fail } from './input.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const ACCOUNT = ['account_email', 'display_name', 'imap', 'smtp']

/**
 * Lower case gives one spelling per account, whatever case the screen sent.
 */
const connectionTarget = (value: unknown): string =>
  isVynAiConnectionId(value) ? value.toLowerCase() : fail('That connected account is not available.')

const readTarget = (value: unknown): string =>
  connectionTarget(exactObject(value, ['id'], 'That connected account request is invalid.').id)

const readStart = (value: unknown) => {
  const sentence = 'That connection request is invalid.'
  const { provider, redirect } = exactObject(value, ['provider', 'redirect'], sentence)
  if (!isVynAiConnectionProvider(provider)) return fail('That provider is not available.')
  // 'desktop' is the only redirect accepted, and the literal is written out so that the type stays
  // exact.
  return redirect === 'desktop' ? { provider, redirect: 'desktop' as const } : fail(sentence)
}

const readAccount = (value: unknown): VynAiEmailAccountInput => {
  const { input, errors } = validateVynAiEmailAccountInput(
    exactObject(value, ACCOUNT, 'That email account is invalid.'),
  )
  // The validator may find several errors, but a failure carries one sentence, so only the first
  // is told.
  return errors ? fail(firstAccountError(errors)) : input
}

const readChange = (value: unknown): VynAiEmailAccountPatch & { id: string } => {
  // The id is split off before validation, so the validator sees account fields alone. With
  // partial set, a change may name just some of them.
  const { id, ...patch } = exactObject(value, ['id', ...ACCOUNT], 'That email account change is invalid.')
  const target = connectionTarget(id)
  const { input, errors } = validateVynAiEmailAccountInput(patch, { partial: true })
  return errors ? fail(firstAccountError(errors)) : { id: target, ...input }
}

/** A mail server's refusal is an answer: the form shows it at that server. */
const connectionOutcome = async <T>(operation: Promise<T>): Promise<T | VynAiConnectionRefusal> => {
  try {
    // The await matters: returning the bare promise would let its rejection pass by the catch
    // below.
    return await operation
  } catch (failure) {
    // Only a failed verification becomes data. A lost session or network failure is thrown on, so
    // that it isn't shown as a mail server's answer.
    if (!(failure instanceof VynAiConnectionVerificationError)) throw failure
    return { error: { code: failure.code, message: failure.message } }
  }
}

/** The outside accounts that the assistant may use. */
export const registerConnections = (services: AssistantRequestServices): void => {
  const { requests, vynAi, opener } = services
  const calls = new AssistantCalls(services)
  requests.handle(
    'vynAiConnections',
    value => (value === undefined ? undefined : fail('That connected accounts request is invalid.')),
    () => calls.read(session => vynAi.connections(session)),
  )
  requests.handle('vynAiStartConnection', readStart, async ({ provider, redirect }) => {
    // The address to open comes from the service's answer, so the browser can open only after the
    // start has succeeded.
    const start = await calls.change((session, key) => vynAi.startConnection(session, provider, redirect, key))
    await opener.url(start.authorization_url)
    return start
  })
  requests.handle('vynAiDeleteConnection', readTarget, id =>
    calls.change((session, key) => vynAi.deleteConnection(session, id, key)),
  )
  // mailDomain's result is tested for being empty: a value without a usable domain fails here and
  // no presets are asked for.
  requests.handle(
    'vynAiImapPresets',
    value =>
      mailDomain(exactObject(value, ['domain'], 'That settings request is invalid.').domain) || fail(NO_MAIL_DOMAIN),
    domain => calls.read(session => vynAi.imapPresets(session, domain)),
  )
  requests.handle('vynAiCreateImapConnection', readAccount, account =>
    connectionOutcome(calls.read(session => vynAi.createImapConnection(session, account))),
  )
  requests.handle('vynAiUpdateConnection', readChange, change =>
    connectionOutcome(calls.change((session, key) => vynAi.updateConnection(session, change, key))),
  )
  requests.handle('vynAiTestConnection', readTarget, id =>
    connectionOutcome(calls.change((session, key) => vynAi.testConnection(session, id, key))),
  )
}
