import type { Fields } from '../../../shared/checks.ts'
import { KnownFailure } from '../../../shared/failures.ts'
import type { SessionWarehouse } from '../../../shared/session.ts'
import type { DesktopSession } from '../../identity/index.ts'

export const unavailableScope = () => new KnownFailure('refused', 'This Orvanta data scope is not available')

/** A Vyn POS location goes by its id. Its name serves too, unless another one shares it or it could be an id. */
const findWarehouse = ({ backend, warehouses }: DesktopSession, value: string): SessionWarehouse | undefined => {
  if (backend !== 'vyn') return warehouses.find(({ name }) => name === value)
  if (/^\d+$/.test(value)) return warehouses.find(({ locationId }) => String(locationId) === value)
  const [warehouse, ...others] = warehouses.filter(({ name }) => name === value)
  return others.length === 0 ? warehouse : undefined
}

const isNamed = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The company, warehouse, customer and shift that a request names belong to what the session may see. */
export const assertFilterScope = (session: DesktopSession, values: Fields): void => {
  const { company, warehouse, customer, shift_id } = values
  const { companies } = session
  if (isNamed(company) && !companies.some(({ name }) => name === company)) throw unavailableScope()
  if (isNamed(warehouse)) {
    const found = findWarehouse(session, warehouse)
    if (!found) throw unavailableScope()
    if (isNamed(company) && found.company !== company) throw unavailableScope()
    if (companies.length > 0 && !companies.some(({ name }) => name === found.company)) throw unavailableScope()
  }
  if (customer !== undefined && !session.permissions.includes('customers')) throw unavailableScope()
  if (shift_id !== undefined && session.backend !== 'vyn') throw unavailableScope()
}
