// Which areas of a business an account may open. The screens offer by it, and the main process holds them to it.

import { contactAccess } from './contact-access.ts'
import type { ProjectedPermission } from './session.ts'

export interface AccountRights {
  readonly permissions: readonly string[]
  readonly companies: readonly unknown[]
}

/** Nobody, who may open nothing. */
export const noRights: AccountRights = { permissions: [], companies: [] }

interface Need {
  permissions: readonly ProjectedPermission[]
  /** What it shows belongs to a company. */
  company?: true
}

const needs = {
  dashboard: { permissions: ['dashboard'], company: true },
  sales: { permissions: ['dashboard', 'sales'], company: true },
  purchases: { permissions: ['dashboard', 'purchases'], company: true },
  expenses: { permissions: ['dashboard', 'expenses'], company: true },
  settings: { permissions: ['companies'], company: true },
  inventory: { permissions: ['inventory'] },
  projects: { permissions: ['projects'] },
  wallet: { permissions: ['wallet'] },
} as const satisfies Record<string, Need>

/** Contacts have rights by kind: see contact-access.ts. */
export type BusinessArea = keyof typeof needs

export const isBusinessArea = (name: unknown): name is BusinessArea =>
  typeof name === 'string' && Object.hasOwn(needs, name)

const hasCompanyWorkspace = ({ permissions, companies }: AccountRights, permission: ProjectedPermission): boolean =>
  companies.length > 0 && permissions.includes(permission)

export const mayOpenArea = (account: AccountRights, area: BusinessArea): boolean => {
  const need: Need = needs[area]
  return need.permissions.every(name =>
    need.company ? hasCompanyWorkspace(account, name) : account.permissions.includes(name),
  )
}

export const mayOpenAnyArea = (account: AccountRights): boolean =>
  contactAccess(account.permissions).directory ||
  Object.keys(needs).some(area => mayOpenArea(account, area as BusinessArea))
