/*
 * Holds the people who can sign in and works out what one of them is in a given service. A person
 * has a separate place at the POS and at the workspaces, and `accountOf` turns the fitting one
 * into an account, using the companies and the withdrawn permissions that the caller passes in.
 * Nothing is stored or changed on the way, so an account shows the state at the moment of the call
 * and must be worked out again after a change.
 */
import type { Account, Company, Permission } from './contract.ts'
import { posPermissions, workspacePermissions } from './contract.ts'

/**
 * What a person may reach in one service. The two places of a person can differ: the one with id
 * 11 has the first company at the POS but the first two at the workspaces.
 */
interface Place {
  /** Positions in the business's list of companies. */
  companies: readonly number[]
  roles: readonly string[]
  permissions: readonly Permission[]
  /** How many of the companies' locations are permitted, from the first on; all when absent. */
  locations?: number
}

export interface Person {
  id: number
  email: string
  username: string
  fullName: string
  /** What the terminal says about the account. */
  about: string
  secondFactor?: boolean
  pos: Place
  workspace: Place
}

/**
 * Hand these objects on as they are, not as copies: the deletions in `pos/account.ts` are kept
 * under the object itself.
 */
export const people: readonly Person[] = [
  {
    id: 11,
    email: 'mara@acme.test',
    username: 'mara',
    fullName: 'Mara Lindqvist',
    about: 'owner; all companies, several currencies',
    pos: { companies: [0], roles: ['Owner'], permissions: posPermissions },
    workspace: { companies: [0, 1], roles: ['System Manager'], permissions: workspacePermissions },
  },
  {
    id: 12,
    email: 'tomas@acme.test',
    username: 'tomas',
    fullName: 'Tomas Reyes',
    about: 'sales only, one location',
    pos: {
      companies: [0],
      roles: ['Cashier'],
      permissions: [
        'dashboard.data',
        'invoice.view',
        'sell.view',
        'sell.create',
        'sell.update',
        'customer.view',
        'product.view',
      ],
      locations: 1,
    },
    workspace: {
      companies: [0],
      roles: ['Sales User'],
      permissions: ['dashboard', 'sales', 'customers', 'contacts', 'inventory'],
      locations: 1,
    },
  },
  {
    id: 13,
    email: 'ines@acme.test',
    username: 'ines',
    fullName: 'Ines Okafor',
    about: 'manager with a second factor at the POS; one company',
    secondFactor: true,
    pos: { companies: [0], roles: ['Manager'], permissions: posPermissions },
    workspace: { companies: [0], roles: ['Accounts Manager'], permissions: workspacePermissions },
  },
  {
    id: 14,
    email: 'yusuf@acme.test',
    username: 'yusuf',
    fullName: 'Yusuf Haddad',
    about: 'owner of the second company, whose currency has three decimals',
    pos: { companies: [1], roles: ['Owner'], permissions: posPermissions },
    workspace: { companies: [1], roles: ['System Manager'], permissions: workspacePermissions },
  },
]

/**
 * `withdrawn` takes away permissions but leaves the roles as listed, so a role does not prove that
 * a permission is still there.
 */
export const accountOf = (
  person: Person,
  service: Account['service'],
  all: readonly Company[],
  withdrawn: ReadonlySet<string>,
): Account => {
  const place = service === 'pos' ? person.pos : person.workspace
  // A position beyond the end of the list is left out silently: `[0, 1]` with a single company
  // gives just that one.
  const companies = place.companies.flatMap(at => all[at] ?? [])
  // The order counts, because `locations` cuts this joined list and not each company's own. With
  // ids 5 and 6 and a limit of 1, only 5 stays; without a limit `slice` keeps them all.
  const locations = companies.flatMap(company => company.locations.map(location => location.id))
  return {
    service,
    id: person.id,
    email: person.email,
    username: person.username,
    fullName: person.fullName,
    roles: place.roles,
    permissions: place.permissions.filter(permission => !withdrawn.has(permission)),
    companies,
    locationIds: locations.slice(0, place.locations),
  }
}
