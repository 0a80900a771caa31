// A mailbox that the user enters by its servers. The form and the main process check it alike.

import { compact, exactText, fields, trimmed } from '../checks.ts'
import { MAX_VYN_AI_DISPLAY_NAME_LENGTH, MAX_VYN_AI_EMAIL_LENGTH, MAX_VYN_AI_MAIL_PASSWORD_LENGTH } from './limits.ts'
import {
  boundedVynAiText,
  isVynAiEmailAddress,
  isVynAiHostname,
  normalizeVynAiMailPort,
  normalizeVynAiMailSecurity,
  type VynAiMailSecurity,
} from './mail-servers.ts'

interface VynAiMailServerInput {
  host: string
  port: number
  security: VynAiMailSecurity
  username: string
  password: string
}

export interface VynAiEmailAccountInput {
  account_email: string
  display_name?: string
  imap: VynAiMailServerInput
  smtp: VynAiMailServerInput
}

/** Only what changes. An empty display name clears it. */
export interface VynAiEmailAccountPatch {
  account_email?: string
  display_name?: string
  imap?: Partial<VynAiMailServerInput>
  smtp?: Partial<VynAiMailServerInput>
}

export type VynAiMailSection = 'imap' | 'smtp'
/**
 * Server fields are named by their section, as in 'imap.host', so that the errors of both servers
 * fit into one record.
 */
export type VynAiEmailAccountField =
  'account_email' | 'display_name' | `${VynAiMailSection}.${keyof VynAiMailServerInput}`
export type VynAiEmailAccountErrors = Partial<Record<VynAiEmailAccountField, string>>

/**
 * Testing errors for null tells the compiler which half it has: an input or errors, never both.
 */
type Checked<T> = { input: T; errors: null } | { input: null; errors: VynAiEmailAccountErrors }

const isUsablePassword = (password: string): boolean =>
  password.length <= MAX_VYN_AI_MAIL_PASSWORD_LENGTH && !/[\u0000-\u001f\u007f]/.test(password)

/** The fields that are given, cleaned; null when one of them, or a missing one, is at fault. */
export const checkMailServer = (
  section: VynAiMailSection,
  raw: unknown,
  partial: boolean,
  requirePassword: boolean,
): { value: Partial<VynAiMailServerInput> | null; errors: VynAiEmailAccountErrors } => {
  const server = fields(raw)
  const direction = section === 'imap' ? 'incoming' : 'outgoing'
  const errors: VynAiEmailAccountErrors = {}

  const host = trimmed(server.host).toLowerCase()
  // The pattern for the text fields here: an empty one is at fault only in a whole account, a
  // filled one is checked either way. In a change, an empty host gives no error and is left out
  // below.
  if (host === '' ? !partial : !isVynAiHostname(host))
    errors[`${section}.host`] =
      host === ''
        ? `Enter the ${direction} mail server.`
        : `Enter the ${direction} mail server name, such as ${section}.example.com.`

  // An emptied form field counts as not given. Null or 0 counts as given and gets the error about
  // the range.
  const hasPort = server.port !== undefined && server.port !== ''
  const port = normalizeVynAiMailPort(server.port) ?? undefined
  if (hasPort ? port === undefined : !partial)
    errors[`${section}.port`] = hasPort ? 'Enter a port between 1 and 65535.' : `Enter the ${direction} mail port.`

  const security = normalizeVynAiMailSecurity(server.security) ?? undefined
  // Unlike the port, an empty choice counts as given, so it is an error even in a change.
  if (security === undefined && (server.security !== undefined || !partial))
    errors[`${section}.security`] = 'Choose SSL/TLS, STARTTLS or none.'

  const username = trimmed(server.username)
  if (username === '' ? !partial : exactText(username, MAX_VYN_AI_EMAIL_LENGTH) === '')
    errors[`${section}.username`] =
      username === ''
        ? 'Enter the username for this account, usually your email address.'
        : 'That username is too long or contains unusable characters.'

  // Not trimmed, unlike the other texts: blanks at either end stay part of the password.
  const password = typeof server.password === 'string' ? server.password : ''
  if (password === '' ? requirePassword : !isUsablePassword(password))
    errors[`${section}.password`] =
      password === '' ? 'Enter the password or app password for this account.' : 'That password is too long.'

  const given = {
    host: host || undefined,
    port,
    security,
    username: username || undefined,
    password: password || undefined,
  }
  // One error withholds the whole server. A change that gives nothing yields an empty object
  // without errors, which the caller has to tell apart.
  return { value: Object.keys(errors).length === 0 ? compact(given) : null, errors }
}

/** Whole for a new account; with `partial`, a change of one that is there. Errors stand in the order of the form. */
export function validateVynAiEmailAccountInput(
  value: unknown,
  options?: { partial?: false },
): Checked<VynAiEmailAccountInput>
export function validateVynAiEmailAccountInput(
  value: unknown,
  options: { partial: true },
): Checked<VynAiEmailAccountPatch>
/**
 * Callers see only the two signatures above. That a new account has all its required fields rests
 * on the checks below, not on the types, since this body returns the looser patch.
 */
export function validateVynAiEmailAccountInput(
  value: unknown,
  { partial = false }: { partial?: boolean } = {},
): Checked<VynAiEmailAccountPatch> {
  const account = fields(value)
  const errors: VynAiEmailAccountErrors = {}

  const address = trimmed(account.account_email)
  if (address === '' ? !partial : !isVynAiEmailAddress(address))
    errors.account_email =
      address === ''
        ? 'Enter the email address of the account.'
        : 'Enter the full email address, such as name@example.com.'

  const name = trimmed(account.display_name)
  if (name !== '' && boundedVynAiText(name, MAX_VYN_AI_DISPLAY_NAME_LENGTH) === null)
    errors.display_name = 'Keep the display name under 120 characters.'

  const server = (section: VynAiMailSection) => {
    // A change may leave out a whole server. For a new account a missing one is still checked, so
    // that its fields are reported.
    if (partial && account[section] === undefined) return undefined
    // Only a new account must bring a password; a change without one is accepted.
    const checked = checkMailServer(section, account[section], partial, !partial)
    Object.assign(errors, checked.errors)
    // An empty server counts as no change, so { imap: {} } alone ends in the error at the bottom.
    return checked.value && Object.keys(checked.value).length > 0 ? checked.value : undefined
  }
  // Incoming before outgoing: the order of these calls is the order of their errors. Both run
  // before the return, so the form gets every error at once.
  const imap = server('imap')
  const smtp = server('smtp')
  if (Object.keys(errors).length > 0) return { input: null, errors }

  // In a change, a display name sent as blanks is kept as '' and so clears the old one. In a new
  // account it is left out.
  const keepsName = name !== '' || (partial && account.display_name !== undefined)
  const input = compact({
    account_email: address || undefined,
    display_name: keepsName ? name : undefined,
    imap,
    smtp,
  })
  // Only a change can come out empty here, since a new account without an address has already
  // returned.
  return Object.keys(input).length > 0
    ? { input, errors: null }
    : { input: null, errors: { account_email: 'There is nothing to change on this account.' } }
}
