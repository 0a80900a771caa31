/*
 * Checks the pure functions that turn the shared filters into date windows, request parameters,
 * location labels and export names. No store or rendering is involved: each case passes plain
 * filters or a session fixture and compares the result. The cases sit mostly at the edges, such as
 * month ends, unknown presets, unusable shifts and names that leave nothing to write.
 */
import { expect, it } from 'vitest'
import { warehouseScopeOptions } from './business-locations.ts'
import { reportWindowSlug, scopeSlug } from './export-names.ts'
import {
  dashboardFiltersForBackend,
  dashboardNeedsCompany,
  filterParams,
  presetRange,
  shiftReportParams,
  type WorkspaceFilters,
} from './filters.ts'
import { erpnextSession, vynSession } from './sessions.fixture.ts'

/**
 * A fixed period for the cases that aren't about dates; each names only what differs from it.
 */
const filters = (changes: Partial<WorkspaceFilters> = {}): WorkspaceFilters => ({
  preset: 'custom',
  from: '2026-03-01',
  to: '2026-03-09',
  ...changes,
})

// Weeks run from Monday: 9 March 2026 is one, so this week is that single day, and on Sunday the
// 15th it still starts on the 9th. A month before 31 March 2024 is 29 February, as the day is cut
// to the month's length.
it.each([
  ['this_week', '2026-03-09', '2026-03-09', '2026-03-09'],
  ['this_week', '2026-03-15', '2026-03-09', '2026-03-15'],
  ['last_week', '2026-03-09', '2026-03-02', '2026-03-08'],
  ['last_month', '2026-01-01', '2025-12-01', '2025-12-31'],
  ['last_month', '2024-03-31', '2024-02-01', '2024-02-29'],
  ['this_quarter', '2026-01-01', '2026-01-01', '2026-01-01'],
  ['this_quarter', '2026-06-30', '2026-04-01', '2026-06-30'],
  ['this_year', '2026-06-30', '2026-01-01', '2026-06-30'],
  ['yesterday', '2026-03-01', '2026-02-28', '2026-02-28'],
  ['last_7_days', '2026-03-03', '2026-02-25', '2026-03-03'],
  ['last_30_days', '2026-03-30', '2026-03-01', '2026-03-30'],
])('gives %s on %s its window', (preset, today, from, to) => {
  // A date with a time but no zone is read as local time, and noon keeps it well inside the
  // intended day.
  expect(presetRange(preset, new Date(`${today}T12:00`))).toEqual({ preset, from, to })
})

// "constructor" exists on every plain object, so looking it up directly among the windows would
// find something. The name is matched against the list of presets first.
it.each(['custom', 'someday', 'constructor'])('gives this month for "%s"', preset => {
  expect(presetRange(preset, new Date('2026-03-09T12:00'))).toEqual({
    preset: 'this_month',
    from: '2026-03-01',
    to: '2026-03-09',
  })
})

// An empty date is left out, and so is a shift of 0, 1.5 or the text "4": just a shift that passes
// as a number of the right kind is sent, under the name shift_id.
it.each([
  [filters({ shift: 4 }), { preset: 'custom', from: '2026-03-01', to: '2026-03-09', shift_id: 4 }],
  [filters({ shift: 0, to: '', customer: 'Bo' }), { preset: 'custom', from: '2026-03-01', customer: 'Bo' }],
  [filters({ shift: 1.5, warehouse: '7' }), { preset: 'custom', from: '2026-03-01', to: '2026-03-09', warehouse: '7' }],
  [filters({ shift: '4' as unknown as number }), { preset: 'custom', from: '2026-03-01', to: '2026-03-09' }],
])('tells a request only what is set: %j', (given, params) => {
  expect(filterParams(given)).toEqual(params)
})

it('asks the dashboard of each back end for what it can filter by', () => {
  const all = filters({ company: 'North Wind', warehouse: '7', customer: 'Bo', shift: 4 })
  // Taking one member out gives the expected result: ERPNext is asked without the shift, Vyn POS
  // without the customer.
  const { shift, ...withoutShift } = all
  const { customer, ...withoutCustomer } = all
  expect(dashboardFiltersForBackend(all, 'erpnext')).toEqual(withoutShift)
  expect(dashboardFiltersForBackend(all, 'vyn')).toEqual(withoutCustomer)
})

// The POS case has the same companies as the first, so the back end alone makes the difference. In
// the fourth, " AED " trims to "AED" and the empty code is dropped, which leaves one currency and
// nothing to choose.
it.each([
  ['two currencies', erpnextSession(), {}, true],
  ['a chosen company', erpnextSession(), { company: 'North Wind' }, false],
  ['a Vyn POS account', vynSession({ companies: erpnextSession().companies }), {}, false],
  [
    'one currency written twice, and none',
    erpnextSession({
      companies: [
        { name: 'A', currency: 'AED' },
        { name: 'B', currency: ' AED ' },
        { name: 'C', currency: '' },
      ],
    }),
    {},
    false,
  ],
  ['nobody signed in', null, {}, false],
])('knows whether a dashboard needs a company: %s', (_, session, changes, needed) => {
  expect(dashboardNeedsCompany(filters(changes), session)).toBe(needed)
})

it('tells locations of the same name apart', () => {
  // A name that occurs once stands alone; the two called Harbour get their ids.
  expect(warehouseScopeOptions(vynSession().warehouses, 'vyn')).toEqual([
    { value: '7', label: 'High Street' },
    { value: '8', label: 'Harbour · #8' },
    { value: '9', label: 'Harbour · #9' },
  ])
  // These have no id, so the company tells them apart.
  const stores = [
    { name: 'Store', company: 'North Wind' },
    { name: 'Store', company: 'South Wind' },
  ]
  expect(warehouseScopeOptions(stores, 'erpnext').map(({ label }) => label)).toEqual([
    'Store · North Wind',
    'Store · South Wind',
  ])
})

it('names exports after what they cover', () => {
  // A blank name, an absent one and one in Arabic script leave nothing for the slug, so all three
  // get the general name.
  expect(['North Wind (UAE)', ' ', undefined, 'شركة'].map(scopeSlug)).toEqual([
    'north-wind-uae',
    'all-business-locations',
    'all-business-locations',
    'all-business-locations',
  ])
  const shift = { shift: '…', businessDate: '2026-03-02' }
  // A shift counts only together with a company. Without one, the next line falls back to the
  // period.
  expect(reportWindowSlug(filters({ company: 'North Wind' }), shift)).toBe('shift-2026-03-02')
  expect(reportWindowSlug(filters(), shift)).toBe('2026-03-01-to-2026-03-09')
  // The business date takes the place of the period, so preset, from and to are not sent.
  expect(shiftReportParams(filters({ company: 'North Wind' }), shift)).toEqual({
    company: 'North Wind',
    shift: '…',
    business_date: '2026-03-02',
  })
})
