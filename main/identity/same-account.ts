// Whose a session is. A renewal makes another record of the same account, so records are compared with each other only
// where a new token matters. Everything else compares by one of these, each for its own purpose. Digests that files
// keep rest on the texts marked as stored: their form must not change.

import { sha256 } from '../core/index.ts'
import { type DesktopSession, isSessionExpired } from './session-record.ts'

const setOf = (values: readonly string[]): string[] => [...new Set(values)].sort()
const sorted = (records: readonly object[]): string[] => setOf(records.map(record => JSON.stringify(record)))

// --- Who ---

/** For what is handed from one request to the next: the same person at the same site, on this device. */
export const hasSameOutputIdentity = (expected: DesktopSession, active: DesktopSession): boolean =>
  expected.siteUrl === active.siteUrl && expected.user.id === active.user.id && expected.deviceId === active.deviceId

/** For work that takes a while: also the same business. An assistant's proof that is yet to come names none. */
export const sameIdentity = (expected: DesktopSession, active: DesktopSession | null): active is DesktopSession =>
  active !== null &&
  active.backend === expected.backend &&
  hasSameOutputIdentity(expected, active) &&
  (!expected.vyn || !active.vyn || active.vyn.business_id === expected.vyn.business_id)

/** For the deletion of a Vyn POS account, which no other session may confirm. */
export const hasSameAccountDeletionIdentity = (expected: DesktopSession, active: DesktopSession): boolean =>
  isNativeVyn(expected) &&
  isNativeVyn(active) &&
  sameIdentity(expected, active) &&
  expected.vyn?.device_id === active.vyn?.device_id

export const isNativeVyn = (session: DesktopSession): boolean =>
  session.backend === 'vyn' && session.vyn !== undefined && session.vyn.source !== 'enterprise'

/** For renewals of a workspace's session. The workspace may rename its record of the device with each new token. */
export const sameEnterpriseIdentity = (expected: DesktopSession, active: DesktopSession): boolean =>
  expected.backend === 'erpnext' &&
  active.backend === 'erpnext' &&
  expected.provider === active.provider &&
  expected.authMethod === active.authMethod &&
  hasSameOutputIdentity(expected, active)

const sameVynIdentity = (left: DesktopSession, right: DesktopSession): boolean =>
  left.backend === 'vyn' &&
  right.backend === 'vyn' &&
  left.provider === right.provider &&
  left.authMethod === right.authMethod &&
  left.vyn?.business_id === right.vyn?.business_id &&
  hasSameOutputIdentity(left, right)

/** For the stored session: whether the newest credential of one is also that of the other. */
export const sharesCredentials = (left: DesktopSession, right: DesktopSession): boolean =>
  sameVynIdentity(left, right) ||
  (left.backend === 'erpnext' && right.backend === 'erpnext' && hasSameOutputIdentity(left, right))

/** For refused requests: the same credential for the workspace, whatever proof for the assistant each of them carries. */
export const sameEnterprisePrimary = (expected: DesktopSession, active: DesktopSession): boolean =>
  sameEnterpriseIdentity(expected, active) &&
  expected.token === active.token &&
  expected.tokenType === active.tokenType &&
  expected.expiresAt === active.expiresAt

// --- Who, with which rights ---

/** For documents, mail and memories: changes with the account, its rights and its data, in whatever order they come. */
export const documentOutputScope = (session: DesktopSession): string =>
  JSON.stringify([
    session.backend,
    session.siteUrl,
    session.user.id,
    session.deviceId,
    setOf(session.permissions),
    setOf(session.roles),
    session.permissionProjectionVersion,
    sorted(session.companies),
    sorted(session.warehouses),
    session.backend === 'vyn'
      ? [session.vyn?.business_id, sorted(session.vyn?.locations ?? []), session.vyn?.capabilities]
      : null,
  ])

/** For answers to business requests: also how the account signed in. */
export const requestScope = (session: DesktopSession): string =>
  JSON.stringify([
    documentOutputScope(session),
    session.provider,
    session.authMethod,
    session.backend === 'vyn' ? session.vyn?.device_id : null,
  ])

// --- The assistant's account ---

/** For conversations and memories, which go on while a lapsed token is being renewed. Null without a proof. Stored. */
export const assistantAccount = (session: DesktopSession | null): string | null => {
  if (!session?.vyn) return null
  const { backend, siteUrl, user, deviceId, vyn, permissions } = session
  const values = [backend, siteUrl, user?.id, deviceId, vyn.source, vyn.business_id, [...(permissions ?? [])].sort()]
  return JSON.stringify(values.map(value => value ?? null))
}

/** For the voice shortcut, which a lapsed session doesn't have. */
export const voiceSessionIdentity = (session: DesktopSession | null, now: number): string | null =>
  session && !isSessionExpired(session, now) ? assistantAccount(session) : null

/** For computer control: whose actions these are, and who has allowed them. Stored. */
export const ownerOf = (session: DesktopSession | null): string =>
  sha256(JSON.stringify([session?.backend, session?.siteUrl, session?.user.id, session?.vyn?.business_id]))

/** For questions in the background; null without an assistant. Stored. */
export const backgroundScope = (session: DesktopSession | null): string | null =>
  session?.vyn
    ? sha256(JSON.stringify([session.backend, session.siteUrl, session.user.id, session.vyn.business_id]))
    : null

/** For notices of finished documents; null for an account whose assistant makes none. Stored. */
export const documentNotificationScope = (session: DesktopSession | null): string | null => {
  if (session?.backend !== 'erpnext' || session.vyn?.source !== 'enterprise') return null
  const { backend, siteUrl, user, vyn } = session
  return sha256(JSON.stringify([backend, new URL(siteUrl).origin, user.id, vyn.business_id]))
}

/** For what such a notice opens: changes also with the device and everything that the account may do and see. */
export const documentNotificationAuthorization = (session: DesktopSession | null): string | null => {
  const scope = documentNotificationScope(session)
  if (!session?.vyn || scope === null) return null
  const { companies, deviceId, permissionProjectionVersion, permissions, roles, siteUrl, vyn, warehouses } = session
  const places = warehouses.map(({ company, name, locationId }) => JSON.stringify([company, name, locationId ?? null]))
  return sha256(
    JSON.stringify([
      scope,
      new URL(siteUrl).pathname.replace(/\/+$/, ''),
      deviceId,
      vyn.device_id ?? null,
      setOf(companies.map(({ name }) => name)),
      setOf(places),
      setOf(permissions),
      setOf(roles),
      permissionProjectionVersion ?? null,
      [...new Set((vyn.locations ?? []).map(({ id }) => id))].sort((left, right) => left - right),
      vyn.capabilities?.documents ?? null,
    ]),
  )
}

// --- Accounts that files keep something for ---

/** For approvals and their settings; null for an account that has none. Stored. */
export const approvalPreferenceScope = (session: DesktopSession | null, now: number): string | null => {
  if (session?.backend !== 'erpnext' || isSessionExpired(session, now)) return null
  return sha256(JSON.stringify([session.siteUrl, session.user.id, session.deviceId]))
}

const siteOf = (siteUrl: string): string => {
  const withoutEnd = (address: string) => address.replace(/\/+$/, '')
  if (!URL.canParse(siteUrl)) return withoutEnd(siteUrl).toLowerCase()
  const { origin, pathname } = new URL(siteUrl)
  return origin.toLowerCase() + withoutEnd(pathname)
}

/** For clearing stored dashboards: one user of one site, whatever rights the session has. Stored. */
export const sessionPrincipal = ({ siteUrl, user }: DesktopSession): string =>
  `${siteOf(siteUrl)}\0${user.id.toLowerCase()}`

const normalizedTextSet = (values: readonly string[]): string[] =>
  [...new Set(values)].sort((left, right) => left.localeCompare(right) || (left < right ? -1 : 1))

/** For finding them: whoever gains or loses a right or a place doesn't find the earlier ones again. Stored. */
export const sessionIdentity = (session: DesktopSession): string => {
  const { backend, companies, warehouses, permissions, roles } = session
  const scope = {
    companies: normalizedTextSet(companies.map(({ name }) => name)),
    warehouses: normalizedTextSet(
      warehouses.map(({ company, name, locationId }) =>
        [company, name, ...(backend === 'vyn' ? [locationId ?? ''] : [])].join('\0'),
      ),
    ),
    permissions: normalizedTextSet(permissions),
    roles: normalizedTextSet(roles),
  }
  return `${sessionPrincipal(session)}\0${sha256(JSON.stringify(scope))}`
}
