/*
 * Checks which filters of the app store survive a change of session or company. The tests drive
 * the one shared store through its own actions and read the result back, so each begins from the
 * initial state. Most go through a helper that signs in, chooses filters and then sets the next
 * session.
 */
import { beforeEach, expect, it } from 'vitest'
import { useAppStore } from './app-store.ts'
import type { WorkspaceFilters } from './filters.ts'
import { erpnextSession, everyPermission, vynSession } from './sessions.fixture.ts'

const store = useAppStore.getState
const dates = { preset: 'custom', from: '2026-03-01', to: '2026-03-09' } as const

// The true replaces the whole state instead of merging into it, so nothing leaks from one test to
// the next.
beforeEach(() => useAppStore.setState(useAppStore.getInitialState(), true))

const afterwards = (
  held: Parameters<ReturnType<typeof store>['setSession']>[0],
  chosen: Partial<WorkspaceFilters>,
  next: typeof held,
) => {
  store().setSession(held)
  store().setFilters({ ...dates, ...chosen })
  store().setSession(next)
  // The dates are checked here for every case and taken out, so callers compare only the remaining
  // filters.
  const { preset, from, to, ...scope } = store().filters
  expect({ preset, from, to }).toEqual(dates)
  return scope
}

/**
 * Shift 4 is missing from every expected result below, even after a renewal: only a vyn session
 * keeps a shift.
 */
const chosen = { company: 'North Wind', warehouse: 'Main store', customer: 'Bo', shift: 4 }

it('drops the customer with the company', () => {
  store().setFilters({ company: 'North Wind', customer: 'Bo' })
  // Names the company with its old value. That is no change, so the customer stays.
  store().setFilters({ warehouse: 'Main store', company: 'North Wind' })
  expect(store().filters.customer).toBe('Bo')
  store().setFilters({ company: undefined, warehouse: undefined })
  expect(store().filters).not.toHaveProperty('customer')
})

it.each([
  ['a renewal', erpnextSession(), { company: 'North Wind', warehouse: 'Main store', customer: 'Bo' }],
  [
    'customers withdrawn',
    erpnextSession({ permissions: everyPermission.filter(name => name !== 'customers') }),
    { company: 'North Wind', warehouse: 'Main store' },
  ],
  ['the company withdrawn', erpnextSession({ companies: [{ name: 'South Wind', currency: 'SAR' }] }), {}],
  ['another user', erpnextSession({ user: { id: 'bo', email: '', fullName: 'Bo' } }), {}],
  ['another site', erpnextSession({ siteUrl: 'https://south.enterprise.vyn.test' }), {}],
  ['signing out', null, {}],
])('keeps of the filters what still holds after %s', (_, next, kept) => {
  expect(afterwards(erpnextSession(), chosen, next)).toEqual(kept)
})

it.each([
  ['High Street', '7'],
  ['7', '7'],
  ['Harbour', undefined],
  ['12', undefined],
])('stores the Vyn POS location "%s" by its id', (warehouse, kept) => {
  expect(afterwards(vynSession(), { warehouse, shift: 4 }, vynSession())).toEqual({
    shift: 4,
    ...(kept && { warehouse: kept }),
  })
})

it('counts another first business of a Vyn POS user as another account', () => {
  const other = vynSession({ companies: [{ name: 'Kiosk', currency: 'AED' }] })
  expect(afterwards(vynSession(), { customer: 'Bo', shift: 4 }, other)).toEqual({})
})

it('has the same filters after a renewal: whoever is changing them goes on', () => {
  store().setSession(erpnextSession())
  store().setFilters(dates)
  const { filters } = store()
  store().setSession(erpnextSession())
  // Compares by identity: an equal copy would fail, since whoever is editing the filters relies on
  // the same object.
  expect(store().filters).toBe(filters)
})
