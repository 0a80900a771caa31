// To whom a stored dashboard belongs, and for which filters it is.

import type { DashboardFilters } from '../../shared/dashboard.ts'
import { sha256 } from '../core/index.ts'

export const isOfPrincipal = (identity: unknown, principal: string): boolean =>
  typeof identity === 'string' && (identity === principal || identity.startsWith(`${principal}\0`))

/** The same text for the same filters, in whatever order their members came. */
export const normalizedFilters = (filters: DashboardFilters): string => {
  const { preset, from, to, company = '', warehouse = '', customer = '', shift } = filters
  return JSON.stringify({ preset, from, to, company, warehouse, customer, shift })
}

export const cacheKey = (identity: string, filters: DashboardFilters): string =>
  sha256(`${identity}\0${normalizedFilters(filters)}`)
