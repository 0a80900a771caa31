// To whom a stored dashboard belongs. Whoever gains or loses a right or a place doesn't find the earlier ones again.

import type { DashboardFilters } from '../../shared/dashboard.ts'
import { sha256 } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'

const siteOf = (siteUrl: string): string => {
  const withoutEnd = (address: string) => address.replace(/\/+$/, '')
  if (!URL.canParse(siteUrl)) return withoutEnd(siteUrl).toLowerCase()
  const { origin, pathname } = new URL(siteUrl)
  return origin.toLowerCase() + withoutEnd(pathname)
}

/** One user of one site, whatever rights the session has. */
export const sessionPrincipal = ({ siteUrl, user }: DesktopSession): string =>
  `${siteOf(siteUrl)}\0${user.id.toLowerCase()}`

const normalizedTextSet = (values: readonly string[]): string[] =>
  [...new Set(values)].sort((left, right) => left.localeCompare(right) || (left < right ? -1 : 1))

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

export const isOfPrincipal = (identity: unknown, principal: string): boolean =>
  typeof identity === 'string' && (identity === principal || identity.startsWith(`${principal}\0`))

/** The same text for the same filters, in whatever order their members came. */
export const normalizedFilters = (filters: DashboardFilters): string => {
  const { preset, from, to, company = '', warehouse = '', customer = '', shift } = filters
  return JSON.stringify({ preset, from, to, company, warehouse, customer, shift })
}

export const cacheKey = (identity: string, filters: DashboardFilters): string =>
  sha256(`${identity}\0${normalizedFilters(filters)}`)
