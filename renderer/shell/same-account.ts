// Whose a session is, on the screens' side. A renewal brings another record of the same account, so nobody compares the
// records themselves. Each of these is for one purpose.

import type { RendererSession } from '../../shared/session.ts'

const sorted = (records: readonly object[]): string[] => records.map(record => JSON.stringify(record)).sort()

/** For what is open and written: nothing of it is left for another person. */
export const personOf = ({ backend, siteUrl, user }: RendererSession): string =>
  JSON.stringify([backend, siteUrl, user.id])

/** For the filters that were chosen. At a Vyn POS another business is another account. */
export const isSameAccount = (one: RendererSession, other: RendererSession): boolean =>
  personOf(one) === personOf(other) &&
  one.provider === other.provider &&
  (one.backend !== 'vyn' || one.companies[0]?.name === other.companies[0]?.name)

const withinEach = (held: readonly unknown[], next: readonly unknown[]): boolean => {
  const known = new Set(next.map(one => JSON.stringify(one)))
  return held.every(one => known.has(JSON.stringify(one)))
}

/** For what has been read: whoever has the same rights or more may go on looking at it. */
export const seesNoLess = (held: RendererSession | null, next: RendererSession | null): boolean => {
  if (!held || !next) return held === next
  return (
    isSameAccount(held, next) &&
    withinEach(held.permissions, next.permissions) &&
    withinEach(held.roles, next.roles) &&
    withinEach(
      held.companies.map(({ name }) => name),
      next.companies.map(({ name }) => name),
    ) &&
    withinEach(
      held.warehouses.map(({ name, company, locationId }) => [name, company, locationId]),
      next.warehouses.map(({ name, company, locationId }) => [name, company, locationId]),
    ) &&
    // Without one, the assistant's proof is only late.
    (!held.vynAiScope || !next.vynAiScope || withinEach([held.vynAiScope], [next.vynAiScope])) &&
    (!held.vynCapabilities || held.vynCapabilities.documents === next.vynCapabilities?.documents)
  )
}

/** The assistant's proof may be late after a renewal. Its pages don't go for that, nor does the chat that is open. */
export const withHeldAssistant = (held: RendererSession | null, next: RendererSession): RendererSession => {
  if (!held?.vynAiAvailable || !held.vynAiScope || next.vynAiScope || !seesNoLess(held, next)) return next
  return { ...next, vynAiAvailable: true, vynAiScope: held.vynAiScope }
}

/** For a place among the files, and for uploads: empty for nobody. */
export const filesAccount = (session: RendererSession | null): string =>
  session ? JSON.stringify([personOf(session), sorted(session.companies), sorted(session.warehouses)]) : ''

/** For the assistant's chats. The last one that was open is stored under it: its form must not change. */
export const vynAiAccountScope = ({
  provider,
  backend,
  siteUrl,
  user,
  vynAiScope,
  companies,
}: RendererSession): string =>
  JSON.stringify([
    provider,
    backend,
    siteUrl,
    user.id,
    vynAiScope?.source,
    vynAiScope?.businessId,
    companies.map(({ name }) => name).sort(),
  ])
