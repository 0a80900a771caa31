/*
 * Draws the Help button and the menu it opens: the keyboard shortcuts grouped by area, then a link
 * to the help center. The rows are worked out on each render from the shared shortcut list, the
 * platform and what the desktop bridge says about updates. Whether the menu is open is kept here,
 * because both the menu itself and a request through the bridge can change it.
 */
import { CircleQuestionMark } from 'lucide-react'
import { useEffect, useState } from 'react'
import { settings } from '../../../shared/settings.ts'
import { shortcutCommands, shortcutReference } from '../../../shared/shortcuts.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { IconButton, Menu, MenuFact, MenuGroup, MenuLink, MenuSeparator } from '../../kit/index.ts'
import { isDarwin } from '../keyboard/shortcut-hints.ts'
import styles from './help-menu.module.css'
import sidebar from './sidebar.module.css'
import topBar from './top-bar.module.css'

interface HelpMenuProps {
  /**
   * Picks the trigger and where the menu unfolds: above a sidebar entry, below a top bar button.
   */
  variant: 'sidebar' | 'topbar'
  /** Opens also when the application menu asks to show the shortcuts. */
  listenForMenuRequests?: boolean
}

export const HelpMenu = ({ variant, listenForMenuRequests = false }: HelpMenuProps) => {
  const [open, setOpen] = useState(false)
  const bridge = desktopBridge()

  useEffect(() => {
    // What the subscription returns becomes the effect's cleanup. Without a bridge or this method
    // the result is undefined, and React has nothing to undo. Each mounted menu with the flag set
    // opens on a request.
    if (listenForMenuRequests) return bridge?.app.onShowShortcuts?.(() => setOpen(true))
  }, [listenForMenuRequests, bridge])

  // Only an explicit false hides the update command; a missing bridge or an undefined field leaves
  // it listed.
  const canCheck = bridge?.app.canCheckForUpdates !== false
  const commands = shortcutCommands.filter(command => canCheck || command !== 'check-for-updates')
  const inSidebar = variant === 'sidebar'

  return (
    <Menu
      open={open}
      onOpenChange={setOpen}
      width={300}
      side={inSidebar ? 'top' : 'bottom'}
      align={inSidebar ? 'start' : 'end'}
      trigger={
        inSidebar ? (
          <button type="button" className={sidebar.entry} aria-label="Help">
            <CircleQuestionMark size={18} />
            <span className={sidebar.label}>Help</span>
          </button>
        ) : (
          <IconButton label="Help" icon={CircleQuestionMark} iconSize={18} className={topBar.tool} />
        )
      }
    >
      <p className={styles.heading}>Keyboard shortcuts</p>
      {shortcutReference(isDarwin(), commands).map(({ area, items }) => (
        <MenuGroup key={area} label={area}>
          {items.map(({ command, description, hints }) => (
            <MenuFact
              key={command}
              end={
                <span className={styles.keys}>
                  {hints.map(hint => (
                    <kbd key={hint}>{hint}</kbd>
                  ))}
                </span>
              }
            >
              {description}
            </MenuFact>
          ))}
        </MenuGroup>
      ))}
      <MenuSeparator />
      <MenuLink href={settings.helpCenter}>Visit help center</MenuLink>
    </Menu>
  )
}
