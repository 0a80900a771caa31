/*
 * Shows the shared filters and writes changes straight to the store, so "Apply filters" merely
 * closes the panel. The backend, the permissions and the page's props decide which fields appear.
 * Two kinds of input can't go to the store as they are, and each has a hook with local state:
 * usePeriod holds a date that makes no valid period yet, and useCustomerText holds text that is
 * still being typed. Both also watch the store, so a change made elsewhere replaces what they
 * hold. While the panel is closed, FiguresScope is given the filters that apply to the page.
 */
import { Search, SlidersHorizontal } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import { filters as filterFields } from '../../../shared/requests/common.ts'
import { isWithinTwoYears, twoCalendarYearsAfter } from '../../../shared/requests/periods.ts'
import { Button, classes, DateField, SelectField, TextField } from '../../kit/index.ts'
import { useAppStore } from '../app-store.ts'
import { warehouseScopeOptions } from '../business-locations.ts'
import { useDebouncedValue } from '../debounced-value.ts'
import { FiguresScope } from '../figures-scope.tsx'
import { datePresets, isoDay, presetRange } from '../filters.ts'
import { sessionHasVynShifts, vynShiftLabel } from '../vyn-shift-labels.ts'
import { useVynShifts } from '../vyn-shifts.ts'
import styles from './filter-bar.module.css'

/** What doesn't apply to a page is left out. */
export interface FilterBarProps {
  /**
   * Matters only with the "vyn" backend, where it removes the Customer field and clears that
   * filter.
   */
  dashboardOnly?: boolean
  /**
   * Leaves the company and the location; presets, dates, shift and customer go.
   */
  inventoryOnly?: boolean
  /**
   * Leaves the company and the dates.
   */
  expensesOnly?: boolean
  /**
   * Leaves the company alone, so there is no panel and no button to open one.
   */
  projectsOnly?: boolean
  /**
   * Leaves the company and the dates, and the shift where the account has any.
   */
  walletOnly?: boolean
}

/** Changes the filters that every page shares. Every change takes effect at once. */
export const FilterBar = ({
  dashboardOnly = false,
  inventoryOnly = false,
  expensesOnly = false,
  projectsOnly = false,
  walletOnly = false,
}: FilterBarProps) => {
  const filters = useAppStore(state => state.filters)
  const setFilters = useAppStore(state => state.setFilters)
  const session = useAppStore(state => state.session)
  const { shifts } = useVynShifts()
  const [expanded, setExpanded] = useState(false)
  const panel = useId()
  const filtersButton = useRef<HTMLButtonElement>(null)

  const backend = session?.backend
  const companies = session?.companies ?? []
  const withoutCustomer = dashboardOnly && backend === 'vyn'
  // Shift and customer build on this: a page without dates has neither.
  const dated = !inventoryOnly && !projectsOnly
  // An account with no shifts gets no field, since "None" would be its only choice.
  const byShift = dated && !expensesOnly && sessionHasVynShifts(session) && shifts.length > 0
  const byCustomer =
    dated && !expensesOnly && !walletOnly && !withoutCustomer && session?.permissions.includes('customers') === true
  // Once a company is chosen, only its locations are offered. Choosing another also clears the
  // location, which might not belong to it.
  const locations = warehouseScopeOptions(
    (session?.warehouses ?? []).filter(({ company }) => !filters.company || company === filters.company),
    backend,
  )
  // Worked out on each render, so the limit moves on with the first render after midnight.
  const today = isoDay(new Date())
  const period = usePeriod()
  const { waiting } = period
  const customer = useCustomerText(withoutCustomer)
  const toggle = () => setExpanded(open => !open)
  const close = () => {
    setExpanded(false)
    // The button that was pressed goes with the panel.
    filtersButton.current?.focus()
  }
  // Shared by "Filter by date" and "Filters", which open the same panel. The panel's id is given
  // only while it is open, as no element carries it otherwise.
  const opener = { 'aria-expanded': expanded, 'aria-controls': expanded ? panel : undefined, onClick: toggle }

  return (
    <section className={styles.bar} aria-label="Filters">
      <div className={styles.row}>
        {dated && (
          <div className={styles.presets}>
            {datePresets.map(({ value, label }) => {
              // After a date is edited the preset is "custom", which is none of these, and "Filter
              // by date" is marked instead.
              const chosen = filters.preset === value
              return (
                <button
                  key={value}
                  type="button"
                  aria-pressed={chosen}
                  className={classes(styles.preset, chosen && styles.chosen)}
                  onClick={() => setFilters(presetRange(value))}
                >
                  {label}
                </button>
              )
            })}
            <button
              type="button"
              {...opener}
              aria-pressed={filters.preset === 'custom'}
              className={classes(styles.preset, filters.preset === 'custom' && styles.chosen)}
            >
              Filter by date
            </button>
          </div>
        )}
        <div className={styles.business}>
          <SelectField
            label="Business or company"
            quietLabel
            value={filters.company ?? ''}
            choices={[
              { value: '', label: 'All businesses' },
              ...companies.map(({ name }) => ({ value: name, label: name })),
            ]}
            disabled={projectsOnly && companies.length === 0}
            onChange={company => setFilters({ company: company || undefined, warehouse: undefined })}
          />
          {!projectsOnly && (
            <Button
              ref={filtersButton}
              icon={SlidersHorizontal}
              {...opener}
              className={classes(expanded && styles.pressed)}
            >
              Filters
            </Button>
          )}
        </div>
      </div>
      {!expanded && (
        <FiguresScope
          filters={{
            ...(dated && filters.preset === 'custom' && { from: filters.from, to: filters.to }),
            ...(!projectsOnly && !expensesOnly && !walletOnly && { warehouse: filters.warehouse }),
            ...(byShift && { shift: filters.shift }),
            ...(byCustomer && { customer: filters.customer }),
          }}
        />
      )}
      {expanded && !projectsOnly && (
        <div id={panel} className={styles.panel}>
          {dated && (
            <>
              <DateField
                label="From date"
                rested
                value={period.from}
                max={earlier(today, waiting.to)}
                error={period.wrong === 'from' ? period.problem : null}
                onChange={from => period.change({ from })}
              />
              <DateField
                label="To date"
                rested
                value={period.to}
                min={waiting.from}
                max={earlier(today, waiting.from && twoCalendarYearsAfter(waiting.from))}
                error={period.wrong === 'to' ? period.problem : null}
                onChange={to => period.change({ to })}
              />
            </>
          )}
          {byShift && (
            <SelectField
              label="Shift"
              value={String(filters.shift ?? '')}
              choices={[
                { value: '', label: 'None' },
                ...shifts.map(shift => ({ value: String(shift.id), label: vynShiftLabel(shift) })),
              ]}
              onChange={shift => setFilters({ shift: shift ? Number(shift) : undefined })}
            />
          )}
          {!expensesOnly && !walletOnly && (
            <SelectField
              label="Business location"
              value={filters.warehouse ?? ''}
              choices={[{ value: '', label: 'All locations' }, ...locations]}
              onChange={warehouse => setFilters({ warehouse: warehouse || undefined })}
            />
          )}
          {byCustomer && (
            <TextField
              label="Customer"
              type="search"
              icon={Search}
              placeholder="All customers"
              limits={filterFields.customer}
              value={customer.text}
              onChange={event => customer.setText(event.target.value)}
            />
          )}
          <Button
            variant="primary"
            className={styles.apply}
            disabled={dated && period.wrong !== undefined}
            onClick={close}
          >
            Apply filters
          </Button>
        </div>
      )}
    </section>
  )
}

/**
 * Days written "yyyy-MM-dd" sort as text in date order. With today 2026-03-12, a limit of
 * 2028-02-02 gives today and one of 2021-06-30 gives itself; an absent or empty one gives today.
 */
const earlier = (day: string, other: string | undefined) => (other && other < day ? other : day)

/** Why nothing can be asked for the period, told at the date that is missing or was changed last. */
const problemOf = (from: string, to: string, side: 'from' | 'to'): string | null => {
  // Comes first, because an empty text is no date to measure from.
  if (!from || !to) return 'Choose a date.'
  if (isWithinTwoYears(from, to)) return null
  // Not within two years, yet in order, so the length must be what is wrong. Below this line the
  // dates are in reverse.
  if (from <= to) return 'A period covers at most two years.'
  return side === 'from' ? 'This is after the To date.' : 'This is before the From date.'
}

/** The two dates in their fields. One that makes no period with the other waits there, marked, until that has followed. */
const usePeriod = () => {
  const held = useAppStore(state => state.filters)
  // Set only while the dates make no period; otherwise the fields show the filter's own.
  const [draft, setDraft] = useState<{
    /**
     * The filters object that was in force when the draft was made. The draft counts only while
     * the store still holds that same object.
     */
    held: object
    from: string
    to: string
    /**
     * The date that carries the message, and the one that limits the other.
     */
    wrong: 'from' | 'to'
    problem: string
  }>()
  // Other filters, chosen anywhere, take its place.
  const { from, to, wrong, problem } = draft?.held === held ? draft : { ...held, wrong: undefined, problem: null }
  const change = (side: { from: string } | { to: string }) => {
    // The other date comes from the draft if there is one, so two steps can add up: From
    // 2026-04-05 waits, then To 2026-04-10 completes the period.
    const next = { from, to, ...side }
    // A missing date takes the blame before the one just changed: with To empty, a new From date
    // still puts "Choose a date." at To. With both present it is the side that changed, and with
    // both empty it is From.
    const changed = next.from && (!next.to || 'to' in side) ? 'to' : 'from'
    const found = problemOf(next.from, next.to, changed)
    // A valid period needs no clearing of the draft: once the store holds a new filters object,
    // the old draft no longer matches and lapses.
    if (found) setDraft({ ...next, held, wrong: changed, problem: found })
    else useAppStore.getState().setFilters({ preset: 'custom', ...next })
  }
  /**
   * The one date that was chosen and has no period yet: it alone limits the other. A limit from a date in force would
   * leave only periods that overlap it.
   */
  const waiting: { from?: string; to?: string } = wrong ? { [wrong]: wrong === 'from' ? from : to } : {}
  // A date that was emptied waits as an empty text, which limits nothing: as a min it is no limit,
  // and earlier() passes over it.
  return { from, to, wrong, problem, waiting, change }
}

/** The text in the customer field. The filter follows once typing has rested, and leads when it changes elsewhere. */
const useCustomerText = (withoutCustomer: boolean) => {
  const held = useAppStore(state => state.filters.customer)
  const [text, setText] = useState(withoutCustomer ? '' : (held ?? ''))
  const settled = useDebouncedValue(text)
  // The customer that the field last told the filter or took from it. It tells an echo of the
  // field's own change from one made elsewhere, and as a ref it causes no render.
  const known = useRef(held)

  useEffect(() => {
    // What the field itself has told the filter is no news, and more may have been typed since.
    if (withoutCustomer || held !== known.current) setText(withoutCustomer ? '' : (held ?? ''))
    // Has to follow the comparison above, which needs the value from before.
    known.current = held
  }, [held, withoutCustomer])

  useEffect(() => {
    if (withoutCustomer) return
    // Read from the store, not from the render, so that this effect runs for settled text alone.
    // If it also ran when the filter changed elsewhere, to "Ada" say, the old text would be
    // written back over it.
    const { filters, setFilters } = useAppStore.getState()
    const customer = settled.trim() || undefined
    // Also stops the first run after mounting, when the text came from the filter itself.
    if (customer === filters.customer) return
    // Noted before the filter changes: otherwise the effect above would take "north" for news and
    // overwrite "north " in the field.
    known.current = customer
    setFilters({ customer })
  }, [settled, withoutCustomer])

  // Hiding the field is not enough, as the store would keep the customer and requests could still
  // be narrowed by it. The check for undefined keeps the effect from setting the filters again
  // once it is gone.
  useEffect(() => {
    if (withoutCustomer && held !== undefined) useAppStore.getState().setFilters({ customer: undefined })
  }, [held, withoutCustomer])

  return { text, setText }
}
