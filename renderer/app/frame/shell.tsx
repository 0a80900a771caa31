/*
 * Arranges the signed-in window: the sidebar beside a workspace with the top bar, notices and the
 * scrolling page, and search and the command palette next to them. The session and the files
 * access become rights, from which both the sidebar entries and the palette actions are made. One
 * overlay state serves shortcuts and buttons alike, so search and palette are never open together.
 * The page area derives a place from the path, and a change of place decides whether scrolling
 * starts over or is restored.
 */
import { type ReactNode, type UIEvent, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { RendererSession } from '../../../shared/session.ts'
import { PageTitle, TooltipGroup } from '../../kit/index.ts'
import {
  isDarwin,
  navigate,
  requestNewVynAiChat,
  sessionHintsVynAi,
  useAppStore,
  useFilesAccess,
  useLocation,
  useShortcut,
} from '../../shell/index.ts'
import { CommandPalette } from '../command-palette.tsx'
import { navigationEntries } from '../page-table.tsx'
import { rightsOf } from '../rights.ts'
import { GlobalSearch } from '../search/global-search.tsx'
import { UpdateBanner } from '../update-banner/update-banner.tsx'
import { DecisionOutcome } from './decision-outcome.tsx'
import { FailedSaves } from './failed-saves.tsx'
import { useNarrowWindow } from './narrow-window.ts'
import { usePageFocus } from './page-focus.ts'
import { isAssistantPath, listOfRecord, pageBehind, pageHeading } from './page-places.ts'
import { paletteActions } from './palette-actions.ts'
import styles from './shell.module.css'
import { Sidebar } from './sidebar.tsx'
import { TopBar } from './top-bar.tsx'

const openAssistant = () => {
  useAppStore.getState().collapseSidebar()
  navigate('/vyn-ai')
}

/**
 * The request comes first, so it already stands when the navigation begins.
 */
const startChat = () => {
  requestNewVynAiChat()
  openAssistant()
}

/** The frame around every signed-in page. */
export const Shell = ({
  session,
  onLogout,
  children,
}: {
  session: RendererSession
  onLogout: () => Promise<void>
  children: ReactNode
}) => {
  const { pathname: path } = useLocation()
  const collapsed = useAppStore(state => state.sidebarCollapsed)
  const rights = rightsOf(session, useFilesAccess())
  const narrow = useNarrowWindow()
  const [overlay, setOverlay] = useState<'search' | 'palette' | null>(null)
  // Shared by the sidebar and the top bar, of which just one draws the button at a time: the
  // sidebar when it is full width and not on macOS, the top bar otherwise.
  const toggle = useRef<HTMLButtonElement>(null)
  const searchField = useRef<{ focus: () => void }>(null)

  const hinted = sessionHintsVynAi(session)
  const entries = navigationEntries(rights)
  const actions = paletteActions(rights, startChat)
  // A narrow window forces the rail without touching the stored choice: with collapsed false and
  // narrow true the rail shows, and widening the window brings the full sidebar back.
  const rail = collapsed || narrow
  const darwin = isDarwin()

  const toggleSidebar = () => {
    // The flush commits the new layout at once. Without it the ref would still hold the old
    // button, and the focus would be lost when that one is removed.
    flushSync(useAppStore.getState().toggleSidebar)
    // The button that was pressed has given way to its twin at the other place.
    toggle.current?.focus()
  }

  useShortcut('find', () => {
    if (overlay === 'search') searchField.current?.focus()
    else setOverlay('search')
  })
  useShortcut('new', () => setOverlay(overlay === 'palette' ? null : 'palette'))
  useShortcut('vyn-ai', () => {
    if (!hinted) return
    setOverlay(null)
    openAssistant()
  })

  return (
    <TooltipGroup>
      <div className={styles.shell}>
        <Sidebar
          toggle={toggle}
          rail={rail}
          brand={!darwin}
          entries={entries}
          onToggle={toggleSidebar}
          onAssistant={hinted ? openAssistant : undefined}
        />
        <div className={styles.workspace}>
          <TopBar
            session={session}
            path={path}
            toggle={toggle}
            onToggleSidebar={rail || darwin ? toggleSidebar : undefined}
            onSearch={() => setOverlay('search')}
            onLogout={onLogout}
          />
          <DecisionOutcome />
          <FailedSaves />
          <PageArea path={path}>{children}</PageArea>
          <div className={styles.updates}>
            <UpdateBanner />
          </div>
        </div>
      </div>
      <GlobalSearch ref={searchField} open={overlay === 'search'} onClose={() => setOverlay(null)} />
      <CommandPalette open={overlay === 'palette'} actions={actions} onClose={() => setOverlay(null)} />
    </TooltipGroup>
  )
}

/** Another page begins at its top. Only a list stays as far scrolled as it was while a record took its place. */
const useScrolling = (path: string) => {
  const area = useRef<HTMLElement>(null)
  // The offset is taken from scroll events, because when the layout effect runs the area already
  // holds the new page, and a shorter page may have clamped scrollTop.
  const shown = useRef({ place: '', top: 0 })
  const left = useRef(shown.current)
  const place = pageBehind(path)
  const list = listOfRecord(path)?.list

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another place is scrolled
  useLayoutEffect(() => {
    // Example: list A, scrolled to 640, gives way to its full-page record B. A is saved in left
    // and B starts at 0. Back on A, left.place equals the place again and 640 is restored. An
    // unrelated page C starts at 0 and the saved offset is dropped.
    if (list === shown.current.place) left.current = shown.current
    const top = left.current.place === place ? left.current.top : 0
    // Going from one record to another of the same list keeps the saved offset, since list still
    // equals left.place.
    if (list !== left.current.place) left.current = { place: '', top: 0 }
    shown.current = { place, top }
    if (area.current) area.current.scrollTop = top
  }, [place])

  const onScroll = ({ currentTarget, target }: UIEvent) => {
    if (target === currentTarget) shown.current = { ...shown.current, top: currentTarget.scrollTop }
  }
  return { ref: area, onScroll }
}

const PageArea = ({ path, children }: { path: string; children: ReactNode }) => {
  const scrolling = useScrolling(path)
  usePageFocus(scrolling.ref, path)
  // A list doesn't move when a record opens over it.
  const heading = pageHeading(pageBehind(path))
  // A record on a page of its own names it.
  const Title = listOfRecord(path)?.fullPage ? 'h2' : PageTitle

  return (
    <main {...scrolling} tabIndex={-1} className={styles.page} data-fills={isAssistantPath(path) || undefined}>
      {heading && (
        <header className={styles.heading}>
          <p className={styles.eyebrow}>Orvanta</p>
          <Title>{heading[0]}</Title>
          <p>{heading[1]}</p>
        </header>
      )}
      {children}
    </main>
  )
}
