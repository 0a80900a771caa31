import type { Person } from '../people.ts'
import type { World } from '../world.ts'
import type { Owner } from './records.ts'

/** The service's own numbers of workspaces and their people begin here, so that nobody takes them for the POS's. */
const WORKSPACES = 501
const WORKSPACE_PEOPLE = 9000

/** Without a workspace: the person at the POS. */
export const ownerIn = (world: World, person: Person, siteUrl = ''): Owner => {
  if (siteUrl === '') {
    const businessId = world.account(person, 'pos').companies[0]?.id ?? 0
    return { businessId, userId: person.id, person, service: 'pos', siteUrl }
  }
  const { workspaces, enterpriseDomain } = world.options
  const at = workspaces.findIndex(name => siteUrl === `https://${name}.${enterpriseDomain}`)
  if (at < 0) throw new Error(`There is no workspace at ${siteUrl}`)
  return { businessId: WORKSPACES + at, userId: WORKSPACE_PEOPLE + person.id, person, service: 'erpnext', siteUrl }
}

export const ownersOf = (world: World, person: Person): Owner[] => [
  ownerIn(world, person),
  ...world.options.workspaces.map(name => ownerIn(world, person, `https://${name}.${world.options.enterpriseDomain}`)),
]
