/*
 * Derives two hashes from a session: a scope for the account, and an authorization that also
 * covers its device and rights. The second is built on the first, so both are null for the same
 * sessions, and another scope means another authorization.
 */
import { sha256 } from '../../core/index.ts'
import type { DesktopSession } from '../../identity/index.ts'

const isEnterprise = (session: DesktopSession | null) =>
  session?.backend === 'erpnext' && session.vyn?.source === 'enterprise'

/** Names the account whose documents the assistant works on; null for one that has none. */
export const documentNotificationScope = (session: DesktopSession | null): string | null => {
  if (!session?.vyn || !isEnterprise(session)) return null
  const { backend, siteUrl, user, vyn } = session
  return sha256(JSON.stringify([backend, new URL(siteUrl).origin, user.id, vyn.business_id]))
}

/**
 * Sorted and without repeats, so the order of arrival can't change a hash: sales, dashboard, sales
 * becomes dashboard, sales.
 */
const setOf = (values: readonly string[]): string[] => [...new Set(values)].sort()

/** Changes with the account, its device and everything that it may do and see. */
export const documentNotificationAuthorization = (session: DesktopSession | null): string | null => {
  const scope = documentNotificationScope(session)
  if (!session?.vyn || scope === null) return null
  const { companies, deviceId, permissionProjectionVersion, permissions, roles, siteUrl, vyn, warehouses } = session
  // Each warehouse becomes a string because a Set compares objects by identity and would keep
  // equal ones twice.
  const places = warehouses.map(({ company, name, locationId }) => JSON.stringify([company, name, locationId ?? null]))
  // Trailing slashes are cut from the path, so "/erp/" and "/erp" give the same hash.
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
