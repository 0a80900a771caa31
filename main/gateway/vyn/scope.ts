// The companies and locations that a request may name are those of the session.

import type { VynLocation } from '../../identity/index.ts'
import { VynCapabilityError } from '../errors.ts'
import { text } from './readers.ts'
import type { VynSession } from './transport.ts'

/** The first company when none is named. */
export const companyName = ({ companies }: VynSession, requested: unknown): string => {
  const name = text(requested)
  const company = name === '' ? companies[0] : companies.find(one => one.name === name)
  if (!company)
    throw new VynCapabilityError('this business scope', 'the selected company is not part of the Vyn session')
  return company.name
}

/** Nothing when no location is named, which means all of them. Digits are an id, never a name. */
export const location = ({ vyn }: VynSession, requested: unknown): VynLocation | undefined => {
  const name = text(requested)
  if (name === '') return undefined
  const byId = vyn.locations.find(({ id }) => String(id) === name)
  if (byId) return byId
  const [found, ...others] = /^\d+$/.test(name)
    ? []
    : vyn.locations.filter(one => one.name === name || one.code === name)
  if (!found)
    throw new VynCapabilityError('this location scope', 'the selected warehouse is not part of the Vyn session')
  if (others.length > 0)
    throw new VynCapabilityError(
      'this location scope',
      'the selected warehouse name or code is ambiguous; choose its location ID',
    )
  return found
}

export const locationName = ({ vyn }: VynSession, id: unknown): string => {
  const wanted = text(id)
  return vyn.locations.find(one => String(one.id) === wanted)?.name ?? wanted
}
