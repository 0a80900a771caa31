// What the global filters mean: the windows of the date presets, and what each kind of request is told of them.

import {
  endOfMonth,
  endOfWeek,
  formatISO,
  startOfMonth,
  startOfQuarter,
  startOfWeek,
  startOfYear,
  subDays,
  subMonths,
  subWeeks,
} from 'date-fns'
import type { DashboardFilters } from '../../shared/dashboard.ts'
import { datePresets as BACKEND_PRESETS } from '../../shared/date-presets.ts'
import type { Asks } from '../../shared/requests/index.ts'
import type { Backend, RendererSession } from '../../shared/session.ts'
import { isVynShiftId } from './vyn-shift-labels.ts'

export { BACKEND_PRESETS }

type DatePreset = (typeof BACKEND_PRESETS)[number]

/** The filters that every page shares. A date is "yyyy-MM-dd". */
export interface WorkspaceFilters {
  preset: DatePreset
  from: string
  to: string
  /** The name of one company; absent for all. */
  company?: string
  /** The scope value of one business location; absent for all. */
  warehouse?: string
  /** A search text. */
  customer?: string
  /** A Vyn POS shift. */
  shift?: number
}

type DateWindow = Pick<WorkspaceFilters, 'preset' | 'from' | 'to'>

/** What the user can pick; "custom" comes from editing a date. */
export const datePresets: readonly { value: DatePreset; label: string }[] = [
  { value: 'today', label: 'Today' },
  { value: 'yesterday', label: 'Yesterday' },
  { value: 'last_7_days', label: 'Last 7 days' },
  { value: 'last_30_days', label: 'Last 30 days' },
  { value: 'this_week', label: 'This Week' },
  { value: 'last_week', label: 'Last Week' },
  { value: 'this_month', label: 'This month' },
  { value: 'last_month', label: 'Last month' },
  { value: 'this_quarter', label: 'This quarter' },
  { value: 'this_year', label: 'This Year' },
]

/** A day as the filters write it. */
export const isoDay = (date: Date): string => formatISO(date, { representation: 'date' })

const fromMonday = { weekStartsOn: 1 } as const

const windows: Record<string, (today: Date) => [from: Date, to: Date]> = {
  today: today => [today, today],
  yesterday: today => [subDays(today, 1), subDays(today, 1)],
  last_7_days: today => [subDays(today, 6), today],
  last_30_days: today => [subDays(today, 29), today],
  this_week: today => [startOfWeek(today, fromMonday), today],
  last_week: today => {
    const day = subWeeks(today, 1)
    return [startOfWeek(day, fromMonday), endOfWeek(day, fromMonday)]
  },
  this_month: today => [startOfMonth(today), today],
  last_month: today => {
    const day = subMonths(today, 1)
    return [startOfMonth(day), endOfMonth(day)]
  },
  this_quarter: today => [startOfQuarter(today), today],
  this_year: today => [startOfYear(today), today],
}

/** The preset with its window around a day; what has no window of its own gives this month. */
export const presetRange = (preset: string, date: Date = new Date()): DateWindow => {
  const known = datePresets.find(({ value }) => value === preset)?.value ?? 'this_month'
  const [from, to] = (windows[known] as (today: Date) => [Date, Date])(date)
  return { preset: known, from: isoDay(from), to: isoDay(to) }
}

export const wirePreset = (preset: string): DatePreset => BACKEND_PRESETS.find(known => known === preset) ?? 'custom'

/** Without the members that are empty texts: these are not sent. */
const texts = <Params extends object>(members: Params): Params =>
  Object.fromEntries(Object.entries(members).filter(([, value]) => typeof value === 'string' && value !== '')) as Params

/** For the invoice lists and summaries, the activity feed and the dashboard. */
export const filterParams = ({ shift, ...filters }: WorkspaceFilters | DashboardFilters): Asks<'dashboard'> => ({
  ...texts({ ...filters, preset: wirePreset(filters.preset) }),
  ...(isVynShiftId(shift) && { shift_id: shift }),
})

/** What the dashboard of a back end can be filtered by; also the key under which its snapshot is stored. */
export const dashboardFiltersForBackend = (
  { shift, ...filters }: WorkspaceFilters,
  backend: Backend | undefined,
): DashboardFilters => {
  if (backend !== 'vyn') return filters
  const { preset, from, to, company, warehouse } = filters
  return {
    preset,
    from,
    to,
    ...(company !== undefined && { company }),
    ...(warehouse && { warehouse }),
    ...(isVynShiftId(shift) && { shift }),
  }
}

/** Amounts in several currencies cannot be added up: one company must be chosen first. */
export const dashboardNeedsCompany = (filters: WorkspaceFilters, session: RendererSession | null): boolean => {
  if (!session || session.backend === 'vyn' || filters.company) return false
  const codes = session.companies.map(({ currency }) => (currency ?? '').trim()).filter(code => code !== '')
  return new Set(codes).size > 1
}

export const inventoryScopeParams = ({ company, warehouse }: WorkspaceFilters) => texts({ company, warehouse })

const datedScopeParams = ({ preset, from, to, company }: WorkspaceFilters) =>
  texts({ preset: wirePreset(preset), from, to, company })

export const expenseFilterParams = datedScopeParams
export const walletFilterParams = datedScopeParams

export const projectScopeParams = ({ company }: WorkspaceFilters) => texts({ company })

/** One of the server's shift options, and the business date that a report of it covers. */
export interface ReportShiftState {
  shift: string
  businessDate: string
}

/** A sales report covers either a period or one shift of one day. */
export type ReportParams = Asks<'sales_person_performance'>

export const shiftReportParams = (filters: WorkspaceFilters, shiftState?: ReportShiftState | null): ReportParams =>
  shiftState && filters.company
    ? { company: filters.company, shift: shiftState.shift, business_date: shiftState.businessDate }
    : datedScopeParams(filters)
