/*
 * Draws the primary navigation, full width or as a rail of icons, and keeps the current entry in
 * view when the entries overflow. Two effects do the latter, one on window resizes and one on path
 * changes, and both find the entry in the DOM by its aria-current mark. The help menu and the
 * assistant button stand below, outside the scrolling nav. The width is not decided here: a press
 * is handed to the caller, which passes the new rail value back.
 */
import { PanelLeftClose, Sparkles } from 'lucide-react'
import { type Ref, useEffect, useRef } from 'react'
import { classes, IconButton, Logo, Tooltip } from '../../kit/index.ts'
import { useLocation } from '../../shell/index.ts'
import type { NavigationEntry } from '../page-table.tsx'
import { HelpMenu } from './help-menu.tsx'
import { NavLink } from './nav-link.tsx'
import { isAssistantPath } from './page-places.ts'
import styles from './sidebar.module.css'

/**
 * The assistant button carries the same mark while it is open, but it stands outside the nav
 * element, so a query from there doesn't find it.
 */
const CURRENT = '[aria-current=page]'

export const Sidebar = ({
  toggle,
  rail,
  brand,
  entries,
  onToggle,
  onAssistant,
}: {
  toggle: Ref<HTMLButtonElement>
  /** Icons only. */
  rail: boolean
  /**
   * Without the brand, an empty drag area takes its place and no toggle is drawn here, whatever
   * the rail says. The caller then has to offer the button elsewhere.
   */
  brand: boolean
  /**
   * Labels serve as React keys, so they must be unique.
   */
  entries: readonly NavigationEntry[]
  onToggle: () => void
  /** Absent when the account has no assistant. */
  onAssistant?: () => void
}) => {
  const { pathname: path } = useLocation()
  const assistantIsOpen = isAssistantPath(path)
  const nav = useRef<HTMLElement>(null)
  // The entry last brought into view. On the assistant's page it becomes null if no entry is
  // current, so returning to the same entry scrolls to it again.
  const shown = useRef<Element | null>(null)

  // In a low or zoomed window the entries scroll.
  useEffect(() => {
    // A resize can hide the entry though the page is the same, so this doesn't compare with the
    // one shown before. With "nearest", an entry already in full view stays where it is.
    const show = () => nav.current?.querySelector(CURRENT)?.scrollIntoView?.({ block: 'nearest' })
    window.addEventListener('resize', show)
    return () => window.removeEventListener('resize', show)
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page may have another entry
  useEffect(() => {
    const entry = nav.current?.querySelector(CURRENT) ?? null
    // The pages within one are spared the layout that this forces.
    if (entry !== shown.current) entry?.scrollIntoView?.({ block: 'nearest' })
    shown.current = entry
  }, [path])

  return (
    <div className={styles.sidebar} data-rail={rail || undefined}>
      {brand ? (
        <div className={styles.brand} data-window-drag>
          <Logo compact />
          {!rail && (
            <>
              <Logo inverse />
              <IconButton
                ref={toggle}
                label="Toggle navigation"
                icon={PanelLeftClose}
                onClick={onToggle}
                className={styles.toggle}
              />
            </>
          )}
        </div>
      ) : (
        <div className={styles.windowButtons} data-window-drag />
      )}
      <nav ref={nav} className={styles.entries} aria-label="Primary navigation">
        {entries.map(({ label, icon: Icon, ...scope }) => (
          <Tooltip key={label} text={label} side="right" disabled={!rail}>
            <NavLink {...scope} className={styles.entry} aria-label={label}>
              <Icon size={18} />
              <span className={styles.label}>{label}</span>
            </NavLink>
          </Tooltip>
        ))}
      </nav>
      <div className={styles.foot}>
        <HelpMenu variant={rail ? 'rail' : 'sidebar'} />
        {onAssistant && (
          <Tooltip text="Vyn AI" side="right" disabled={!rail}>
            <button
              type="button"
              aria-label="Open Vyn AI"
              aria-current={assistantIsOpen ? 'page' : undefined}
              className={classes(styles.assistant, assistantIsOpen && styles.active)}
              onClick={onAssistant}
            >
              <Sparkles size={18} />
              <span className={styles.label}>
                <strong>Vyn AI</strong>
                <small>Ask about your business</small>
              </span>
            </button>
          </Tooltip>
        )}
      </div>
    </div>
  )
}
