/*
 * Shows a help button and, behind it, the keyboard shortcuts for the current platform grouped by
 * area, then a link to the help center. The variant decides the trigger and the side on which the
 * menu opens. Whether it is open is held here, because both the menu itself and a request from the
 * application menu can change it.
 */
import { CircleQuestionMark } from 'lucide-react'
import { type ComponentProps, useEffect, useState } from 'react'
import { settings } from '../../../shared/settings.ts'
import { shortcutCommands, shortcutReference } from '../../../shared/shortcuts.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { IconButton, Menu, MenuFact, MenuGroup, MenuLink, MenuSeparator, Tooltip } from '../../kit/index.ts'
import { isDarwin } from '../../shell/index.ts'
import styles from './help-menu.module.css'
import sidebar from './sidebar.module.css'
import topBar from './top-bar.module.css'

interface HelpMenuProps {
  /** The rail is the sidebar without its words. */
  variant: 'sidebar' | 'rail' | 'topbar'
  /** Opens also when the application menu asks to show the shortcuts. */
  listenForMenuRequests?: boolean
}

/**
 * The caller's props are spread before the class and the label, so they can't replace these two.
 * The tooltip is for the rail alone, where the word beside the icon is missing.
 */
const SidebarEntry = ({ rail, ...button }: ComponentProps<'button'> & { rail: boolean }) => (
  <Tooltip text="Help" side="right" disabled={!rail}>
    <button type="button" {...button} className={sidebar.entry} aria-label="Help">
      <CircleQuestionMark size={18} />
      <span className={sidebar.label}>Help</span>
    </button>
  </Tooltip>
)

export const HelpMenu = ({ variant, listenForMenuRequests = false }: HelpMenuProps) => {
  const [open, setOpen] = useState(false)
  const { app } = desktopBridge()

  useEffect(() => {
    // What `onShowShortcuts` returns is handed to React as the cleanup. Every mounted menu with
    // this flag opens at the same request, so set it on one at a time.
    if (listenForMenuRequests) return app.onShowShortcuts(() => setOpen(true))
  }, [listenForMenuRequests, app])

  // Leaves out the update shortcut where the app can't check for updates, so the list doesn't name
  // a command without effect.
  const commands = shortcutCommands.filter(command => app.canCheckForUpdates || command !== 'check-for-updates')
  const inSidebar = variant !== 'topbar'

  return (
    <Menu
      open={open}
      onOpenChange={setOpen}
      width={300}
      side={inSidebar ? 'top' : 'bottom'}
      align="start"
      trigger={
        inSidebar ? (
          <SidebarEntry rail={variant === 'rail'} />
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
