/*
 * Works out what a report covers and offers the controls to change it. The business and the days
 * come from the global filters, while the shift and its business date are kept here, tied to the
 * business they were chosen for. From both come the parameters for the query and the slug for the
 * file name, so request and export name the same window. Choosing no shift goes back to the days
 * of the filters.
 */
import { addDays, isValid, parseISO } from 'date-fns'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { DateField, IconButton, SelectField } from '../kit/index.ts'
import {
  dashboardNeedsCompany,
  isoDay,
  type ReportShiftState,
  reportWindowSlug,
  scopeSlug,
  shiftReportParams,
  useAppStore,
} from '../shell/index.ts'
import { type ReportParams, type ReportShift, useReportShifts } from './report-queries.ts'
import styles from './reports.module.css'

/** The day before or after; a text that is no day stays as it is. */
export const stepDate = (day: string, days: 1 | -1): string => {
  // Works on the calendar, so months, years and leap days come out right: 2024-02-28 plus 1 is
  // 2024-02-29.
  const date = parseISO(day)
  return isValid(date) ? isoDay(addDays(date, days)) : day
}

/**
 * Gives "Night (22:00–06:00 +1) (default)" for a shift from 22:00:00 to 06:00:00 whose id is
 * `usual`. The "+1" says that it ends on the next day.
 */
const shiftLabel = (shift: ReportShift, usual: string | null) => {
  const [from, to] = [shift.startTime, shift.endTime].map(time => time.slice(0, 5))
  return `${shift.name} (${from}–${to}${shift.spansMidnight ? ' +1' : ''})${shift.id === usual ? ' (default)' : ''}`
}

interface ReportScope {
  /** Absent until a business is chosen, where their amounts can't be added up. */
  params?: ReportParams
  /** What an export's name says of the business and the window. */
  slug: string
  controls: ReactNode
}

/** What a report covers: the days of the global filters, or one shift of the chosen business on one of its days. */
export const useReportScope = (): ReportScope => {
  const filters = useAppStore(state => state.filters)
  const session = useAppStore(state => state.session)
  const { company } = filters
  // The window is stored with its business, so that a change of business can be noticed by
  // comparing the two.
  const [chosen, setChosen] = useState<{ company?: string; window: ReportShiftState | null }>({ company, window: null })
  // Setting state while rendering makes React render this component again at once, without waiting
  // for an effect. The companies are equal then, so it doesn't loop.
  if (chosen.company !== company) setChosen({ company, window: null })
  // The current pass still holds the old choice. Without this check, it would put the shift of one
  // business together with the name of another.
  const window = chosen.company === company ? chosen.window : null
  const { data: options } = useReportShifts(company)
  const choose = (next: ReportShiftState | null) => setChosen({ company, window: next })

  const controls = () => {
    if (!company) return <span className={styles.hint}>Choose a business location to filter by shift.</span>
    // Also covers the time until the options have arrived. The report goes by the days of the
    // filters meanwhile.
    if (!options?.available || options.shifts.length === 0) return null
    const { shifts, defaultShift } = options
    return (
      <>
        <div className={styles.shift}>
          <SelectField
            label="Shift"
            quietLabel
            value={window?.shift ?? ''}
            choices={[
              { value: '', label: 'No shift (date range)' },
              ...shifts.map(shift => ({ value: shift.id, label: shiftLabel(shift, defaultShift ?? null) })),
            ]}
            onChange={id => {
              // The empty value of "No shift (date range)" matches no shift, which clears the
              // window.
              const shift = shifts.find(one => one.id === id)
              // A newly chosen shift starts on its own current business date, not on the date
              // picked for the shift before.
              choose(shift ? { shift: id, businessDate: shift.currentBusinessDate } : null)
            }}
          />
        </div>
        {window && (
          <div role="group" aria-label="Business date" className={styles.day}>
            <IconButton
              label="Previous business date"
              icon={ChevronLeft}
              onClick={() => choose({ ...window, businessDate: stepDate(window.businessDate, -1) })}
            />
            <DateField
              label="Business date"
              quietLabel
              rested
              required
              value={window.businessDate}
              onChange={businessDate => choose({ ...window, businessDate })}
            />
            <IconButton
              label="Next business date"
              icon={ChevronRight}
              onClick={() => choose({ ...window, businessDate: stepDate(window.businessDate, 1) })}
            />
          </div>
        )}
      </>
    )
  }

  // A null window leaves the days of the filters in force. Parameters and slug are made from the
  // same filters and window, and have to stay so for a file name to tell the truth.
  return {
    params: dashboardNeedsCompany(filters, session) ? undefined : shiftReportParams(filters, window),
    slug: `${scopeSlug(company)}-${reportWindowSlug(filters, window)}`,
    controls: controls(),
  }
}
