// How exports and their files name what they cover.

import type { ReportShiftState, WorkspaceFilters } from './filters.ts'

export const ALL_BUSINESS_LOCATIONS = 'All business locations'

/**
 * `High Street #8` becomes `high-street-8`. Runs collapse to one dash, so one at each end is all
 * there is to strip. Text without a-z or digits leaves nothing and gets `whenEmpty`.
 */
const slug = (text: string, whenEmpty: string) =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || whenEmpty

export const scopeLabel = (company?: string): string => company?.trim() || ALL_BUSINESS_LOCATIONS

export const scopeSlug = (company?: string): string => slug(scopeLabel(company), 'all-business-locations')

/**
 * The shift names the file only while a company is chosen too.
 */
export const reportWindowSlug = (filters: WorkspaceFilters, shiftState?: ReportShiftState | null): string =>
  shiftState && filters.company
    ? `${slug(shiftState.shift, 'shift')}-${shiftState.businessDate}`
    : `${filters.from}-to-${filters.to}`
