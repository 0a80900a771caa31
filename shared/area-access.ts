// Which areas of a business an account may open. The screens offer by it, and the main process holds them to it.

import { contactAccess } from './contact-access.ts'
import type { ProjectedPermission } from './session.ts'

export interface AccountRights {
  readonly permissions: readonly string[]
  readonly companies: readonly unknown[]
}

/** Nobody, who may open nothing. */
export const noRights: AccountRights = { permissions: [], companies: [] }

/** The kinds of record. Whatever has something for each of them is typed by this list, so that none is forgotten. */
export const recordDomains = [
  'contacts',
  'inventory',
  'sales',
  'purchases',
  'expenses',
  'wallet',
  'projects',
  'settings',
] as const
export type RecordDomain = (typeof recordDomains)[number]

/** Contacts have rights by kind: see contact-access.ts. */
export type BusinessArea = 'dashboard' | Exclude<RecordDomain, 'contacts'>

interface Need {
  permissions: readonly ProjectedPermission[]
  /** What it shows belongs to a company. */
  company?: true
}

const needs: Readonly<Record<BusinessArea, Need>> = {
  dashboard: { permissions: ['dashboard'], company: true },
  sales: { permissions: ['dashboard', 'sales'], company: true },
  purchases: { permissions: ['dashboard', 'purchases'], company: true },
  expenses: { permissions: ['dashboard', 'expenses'], company: true },
  settings: { permissions: ['companies'], company: true },
  inventory: { permissions: ['inventory'] },
  projects: { permissions: ['projects'] },
  wallet: { permissions: ['wallet'] },
}

export const isBusinessArea = (name: unknown): name is BusinessArea =>
  typeof name === 'string' && Object.hasOwn(needs, name)

const hasCompanyWorkspace = ({ permissions, companies }: AccountRights, permission: ProjectedPermission): boolean =>
  companies.length > 0 && permissions.includes(permission)

export const mayOpenArea = (account: AccountRights, area: BusinessArea): boolean => {
  const { permissions, company } = needs[area]
  return permissions.every(name => (company ? hasCompanyWorkspace(account, name) : account.permissions.includes(name)))
}

export const mayOpenAnyArea = (account: AccountRights): boolean =>
  contactAccess(account.permissions).directory ||
  Object.keys(needs).some(area => mayOpenArea(account, area as BusinessArea))
