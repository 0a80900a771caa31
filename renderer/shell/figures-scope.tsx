import type { RendererSession } from '../../shared/session.ts'
import { selectedPeriodLabel } from '../kit/index.ts'
import { useAppStore } from './app-store.ts'
import { warehouseScopeOptions } from './business-locations.ts'
import styles from './figures-scope.module.css'
import { isoDay, type WorkspaceFilters } from './filters.ts'

/** What a chosen location is called, whatever the filters hold of it. */
export const locationLabel = (value: string | undefined, session: RendererSession | null): string | undefined =>
  warehouseScopeOptions(session?.warehouses ?? [], session?.backend).find(one => one.value === value)?.label ?? value

const periodLabel = ({ from, to }: Pick<WorkspaceFilters, 'from' | 'to'>): string => {
  const label = selectedPeriodLabel(from, to)
  const year = to.slice(0, 4)
  const needsYear = year !== '' && year !== isoDay(new Date()).slice(0, 4) && !label.includes(year)
  return needsYear ? `${label}, ${year}` : label
}

/** Names what narrows the figures beside it, as "Dec 1–26 · Marina Shop". The frame names the business. */
export const FiguresScope = ({
  filters: { from, to, warehouse, shift, customer },
  ofSales = false,
}: {
  filters: Partial<WorkspaceFilters>
  /** The figures could be those of one customer. Where they aren't although one is chosen, that is said. */
  ofSales?: boolean
}) => {
  const chosen = useAppStore(state => state.filters.customer)
  const session = useAppStore(state => state.session)
  const shifts = useAppStore(state => state.shifts)
  const words = [
    from !== undefined && to !== undefined && periodLabel({ from, to }),
    locationLabel(warehouse, session),
    shift !== undefined && `Shift ${shifts.find(({ id }) => id === shift)?.name ?? shift}`,
    customer ? `Customer “${customer}”` : ofSales && chosen && 'All customers',
  ].filter(Boolean)
  return words.length > 0 && <p className={styles.scope}>{words.join(' · ')}</p>
}
