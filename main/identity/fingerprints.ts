// By what two session records are compared when they need not be the same record.

import type { DesktopSession } from './session-record.ts'

export const hasSameOutputIdentity = (expected: DesktopSession, active: DesktopSession): boolean =>
  expected.siteUrl === active.siteUrl && expected.user.id === active.user.id && expected.deviceId === active.deviceId

/** Changes with the account, its rights and its data, and stays while only tokens and times change. */
export const documentOutputScope = (session: DesktopSession): string =>
  JSON.stringify([
    session.backend,
    session.siteUrl,
    session.user.id,
    session.deviceId,
    session.permissions,
    session.roles,
    session.permissionProjectionVersion,
    session.companies,
    session.warehouses,
    session.backend === 'vyn' ? [session.vyn?.business_id, session.vyn?.locations, session.vyn?.capabilities] : null,
  ])

/** The same workspace account on this device. The workspace may rename its record of the device with each new token. */
export const sameEnterpriseIdentity = (expected: DesktopSession, active: DesktopSession): boolean =>
  expected.backend === 'erpnext' &&
  active.backend === 'erpnext' &&
  expected.provider === active.provider &&
  expected.authMethod === active.authMethod &&
  hasSameOutputIdentity(expected, active)

/** The same credential for the workspace, whatever proof for the assistant each of them carries. */
export const sameEnterprisePrimary = (expected: DesktopSession, active: DesktopSession): boolean =>
  sameEnterpriseIdentity(expected, active) &&
  expected.token === active.token &&
  expected.tokenType === active.tokenType &&
  expected.expiresAt === active.expiresAt
