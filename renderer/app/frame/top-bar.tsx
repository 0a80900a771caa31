/*
 * Draws the bar above the page, with the scope, the tools and the window controls. A single state
 * says which of its own menus is open, and a small helper turns that state into the props that
 * control each of them. The path picks the filters on offer or hides them, and a change of path
 * closes the open menu. Toggling the sidebar, searching and logging out are passed on to the
 * caller.
 */
import { ListFilter, Menu as MenuIcon, Search } from 'lucide-react'
import { type Ref, useState } from 'react'
import type { RendererSession } from '../../../shared/session.ts'
import { classes, IconButton, Popover, WindowControls } from '../../kit/index.ts'
import { FilterBar, type FilterBarProps, isWithin, withShortcutHint } from '../../shell/index.ts'
import { ConnectionBadge } from './connection-badge.tsx'
import { HelpMenu } from './help-menu.tsx'
import { Notifications } from './notifications.tsx'
import { isScopeless, sectionOf } from './page-places.ts'
import { ProfileMenu } from './profile-menu.tsx'
import { useRealtimeFeed } from './realtime-feed.ts'
import { ScopeSelector } from './scope-selector.tsx'
import styles from './top-bar.module.css'

/**
 * The help menu is not among them: it gets no open state from here, so opening one of these
 * doesn't close it through this state.
 */
type TopBarMenu = 'filters' | 'notifications' | 'profile'

/**
 * Looked up by section. A section without an entry yields undefined, which spreads to no props, so
 * the filter bar falls back to its defaults. Paths within /sales/reports skip this table.
 */
const filterVariants: Record<string, FilterBarProps> = {
  '/': { dashboardOnly: true },
  '/inventory': { inventoryOnly: true },
  '/expenses': { expensesOnly: true },
  '/projects': { projectsOnly: true },
  '/wallet': { walletOnly: true },
}
/** They cover a period of a business, whatever location or customer is chosen. */
const ofReports: FilterBarProps = { walletOnly: true }

export const TopBar = ({
  session,
  path,
  toggle,
  onToggleSidebar,
  onSearch,
  onLogout,
}: {
  session: RendererSession
  path: string
  toggle: Ref<HTMLButtonElement>
  onToggleSidebar?: () => void
  onSearch: () => void
  onLogout: () => Promise<void>
}) => {
  const { notifications, clear } = useRealtimeFeed()
  // The path is kept with the menu so that a page change shows during render. Resetting there
  // makes React render again before the old menu can appear on the new page, and the second pass
  // finds null, so it doesn't loop.
  const [open, setOpen] = useState<{ menu: TopBarMenu; path: string } | null>(null)
  const section = sectionOf(path)
  // Both this and the settings section leave out the filters, but only this one also changes the
  // style of the bar.
  const compact = isScopeless(path)
  // Another page closes the menu for good: whoever comes back finds the page without it.
  if (open && open.path !== path) setOpen(null)

  /** Opening one menu closes the others. */
  const menu = (name: TopBarMenu) => ({
    open: open?.menu === name,
    onOpenChange: (next: boolean) =>
      setOpen(current => {
        if (next) return { menu: name, path }
        // A late close from one menu must not shut its successor: if profile has opened and
        // filters then reports that it closed, current.menu is "profile" and stays. The updater
        // form lets both calls in one batch see the latest state.
        return current?.menu === name ? null : current
      }),
  })

  return (
    <header className={classes(styles.bar, compact && styles.compact)} data-window-drag>
      {onToggleSidebar && (
        <IconButton
          ref={toggle}
          label="Toggle navigation"
          icon={MenuIcon}
          iconSize={18}
          className={classes(styles.tool, styles.toggle)}
          onClick={onToggleSidebar}
        />
      )}
      <ScopeSelector session={session} path={path} />
      <div className={styles.tools}>
        <ConnectionBadge />
        {!compact && section !== '/settings' && (
          <Popover
            {...menu('filters')}
            label="Filters"
            width={600}
            shift={-164}
            trigger={<IconButton label="Filters" icon={ListFilter} iconSize={18} className={styles.tool} />}
          >
            <div className={styles.filters}>
              <FilterBar {...(isWithin(path, '/sales/reports') ? ofReports : filterVariants[section])} />
            </div>
          </Popover>
        )}
        <IconButton
          label={withShortcutHint('Search your business', 'find')}
          aria-label="Search your business"
          icon={Search}
          iconSize={18}
          className={styles.tool}
          onClick={onSearch}
        />
        <Notifications {...menu('notifications')} notifications={notifications} onClear={clear} />
        <HelpMenu variant="topbar" listenForMenuRequests />
        <ProfileMenu {...menu('profile')} session={session} onLogout={onLogout} />
      </div>
      <WindowControls />
    </header>
  )
}
