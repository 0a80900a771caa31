// How the filters name a business location: Vyn POS locations by their id, ERPNext warehouses by their name.

import type { Backend, SessionWarehouse } from '../../shared/session.ts'

const locationId = ({ locationId }: SessionWarehouse, backend: Backend | undefined) =>
  backend === 'vyn' ? locationId : undefined

export const warehouseScopeValue = (warehouse: SessionWarehouse, backend: Backend | undefined): string =>
  String(locationId(warehouse, backend) ?? warehouse.name)

export interface ScopeOption {
  value: string
  label: string
}

/** Names that occur twice are told apart by the location's id or its company. */
export const warehouseScopeOptions = (
  warehouses: readonly SessionWarehouse[],
  backend: Backend | undefined,
): ScopeOption[] =>
  warehouses.map(warehouse => {
    const { name, company } = warehouse
    const shared = warehouses.filter(other => other.name === name).length > 1
    const id = locationId(warehouse, backend)
    return {
      value: warehouseScopeValue(warehouse, backend),
      label: shared ? `${name} · ${id === undefined ? company : `#${id}`}` : name,
    }
  })

const only = <T>(found: readonly T[]): T | undefined => (found.length === 1 ? found[0] : undefined)

/** The one location that a stored value names, if it still names exactly one. */
export const resolveWarehouseScope = (
  value: string | undefined,
  warehouses: readonly SessionWarehouse[],
  backend: Backend | undefined,
): SessionWarehouse | undefined => {
  if (!value) return undefined
  const found = warehouses.filter(warehouse => warehouseScopeValue(warehouse, backend) === value)
  if (found.length > 0) return only(found)
  // Earlier versions stored a location's name. Digits alone were always an id.
  if (backend !== 'vyn' || /^\d+$/.test(value)) return undefined
  return only(warehouses.filter(({ name }) => name === value))
}
