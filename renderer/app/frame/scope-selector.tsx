/*
 * Lets the user narrow the pages to one business or one location, and writes the choice to the
 * store's filters. The session's backend decides which of the two is offered; the path decides
 * whether the selector appears, is replaced by a fixed text in the settings, or is left out.
 * Choosing one kind of scope clears the other.
 */
import { Select } from '@base-ui/react/select'
import { ChevronsUpDown } from 'lucide-react'
import type { RendererSession } from '../../../shared/session.ts'
import { ChoiceList, keepSelectAll, Tooltip } from '../../kit/index.ts'
import type { WorkspaceFilters } from '../../shell/index.ts'
import { type ScopeOption, useAppStore, warehouseScopeOptions } from '../../shell/index.ts'
import { isScopeless, sectionOf } from './page-places.ts'
import styles from './scope-selector.module.css'

const ALL = 'All businesses'
/** Directories of Vyn POS that no location narrows down. */
const withoutLocation = ['/contacts', '/projects', '/expenses', '/wallet']

/**
 * What differs between the backends, so that the selector below is drawn once for both.
 */
interface Scope {
  caption: string
  options: ScopeOption[]
  chosen: string
  /**
   * Answers a partial change for setFilters, with both scope fields in it.
   */
  choose: (value: string) => Partial<WorkspaceFilters>
}

/**
 * The POS is scoped by warehouse, any other backend by company. A company's name serves as value
 * and label alike.
 */
const scopeOf = ({ backend, companies, warehouses }: RendererSession, filters: WorkspaceFilters): Scope =>
  backend === 'vyn'
    ? {
        caption: 'Location scope',
        options: warehouseScopeOptions(warehouses, backend),
        chosen: filters.warehouse ?? '',
        // An empty value becomes undefined, which lifts the scope. The company is cleared along
        // with it, as a location is the scope here.
        choose: value => ({ warehouse: value || undefined, company: undefined }),
      }
    : {
        caption: 'Business scope',
        options: companies.map(({ name }) => ({ value: name, label: name })),
        chosen: filters.company ?? '',
        choose: value => ({ company: value || undefined, warehouse: undefined }),
      }

/** Which part of the business every page shows. */
export const ScopeSelector = ({ session, path }: { session: RendererSession; path: string }) => {
  // The hooks stand before the early returns, because React needs them called in the same order at
  // each rendering.
  const filters = useAppStore(state => state.filters)
  const setFilters = useAppStore(state => state.setFilters)
  const section = sectionOf(path)

  if (isScopeless(path)) return null
  if (section === '/settings') {
    return (
      <div className={styles.scope} role="group" aria-label="Company directory scope: All readable companies">
        <span className={styles.words}>
          <small>Directory scope</small>
          <strong>All readable companies</strong>
        </span>
      </div>
    )
  }

  const { caption, options, chosen, choose } = scopeOf(session, filters)
  // With fewer than two options there is nothing to choose between, so a single company gets no
  // selector.
  if (options.length < 2 || (session.backend === 'vyn' && withoutLocation.includes(section))) return null
  const choices = [{ value: '', label: ALL }, ...options]
  const label = choices.find(({ value }) => value === chosen)?.label ?? ALL
  // Base UI may report null for no value. That is ignored, whereas the choice for all businesses
  // goes through choose like the others.
  return (
    <Select.Root value={chosen} onValueChange={value => value !== null && setFilters(choose(value))}>
      <Tooltip text={label}>
        <Select.Trigger onKeyDown={keepSelectAll} className={styles.scope} aria-label={caption}>
          <span className={styles.words}>
            <small>{caption}</small>
            <strong>{label}</strong>
          </span>
          <ChevronsUpDown />
        </Select.Trigger>
      </Tooltip>
      <ChoiceList choices={choices} />
    </Select.Root>
  )
}
