/*
 * Builds the application menu as data for the platform, from the system, the kind of build and a
 * set of actions. Nothing runs while it is built: the actions are called by the `click` of an
 * item, and items with a role carry no action of their own. Shortcut keys and their descriptions
 * come from the shared shortcut list. macOS gets an application menu in front, and what stands
 * there is left out of File and Help.
 */
import type { MenuItem, MenuRole, Os } from '../../platform/index.ts'
import { settings } from '../../shared/settings.ts'
import {
  menuAccelerator,
  type ShortcutCommand,
  shortcutCommands,
  shortcutReference,
  withShortcutHint,
} from '../../shared/shortcuts.ts'

export interface MenuActions {
  checkOrInstallUpdate(): void
  showMainWindow(): void
  /**
   * Hands a command on instead of carrying it out.
   */
  sendShortcut(command: ShortcutCommand): void
  showShortcuts(): void
  showAbout(): void
  openUrl(url: string): void
}

interface MenuBuild {
  os: Os
  /**
   * A store build shows no way to check for updates, neither as an item nor in the shortcut list.
   */
  storeBuild: boolean
  packaged: boolean
}

/**
 * One object stands in many places of the template, so changing it in one would change it in all
 * of them.
 */
const separator: MenuItem = { type: 'separator' }
const roles = (...names: MenuRole[]): MenuItem[] => names.map(role => ({ role }))

export const createApplicationMenuTemplate = (build: MenuBuild, actions: MenuActions): MenuItem[] => {
  const darwin = build.os === 'macos'
  const updatesShown = !build.storeBuild

  // The accelerator may be empty: Vyn AI gets none, so its label has to name the key.
  const command = (label: string, name: ShortcutCommand): MenuItem => ({
    label,
    accelerator: menuAccelerator(name, darwin),
    click: () => actions.sendShortcut(name),
  })
  // Brings its own separator along, so that spreading the empty list leaves no stray line behind.
  const checkForUpdates: MenuItem[] = updatesShown
    ? [
        {
          label: 'Check for Updates…',
          accelerator: menuAccelerator('check-for-updates', darwin),
          click: () => actions.checkOrInstallUpdate(),
        },
        separator,
      ]
    : []
  const shortcutGroups = shortcutReference(
    darwin,
    shortcutCommands.filter(name => updatesShown || name !== 'check-for-updates'),
  )
  // Each group starts with a separator, which also parts the first one from "Show Keyboard
  // Shortcuts" above it.
  const shortcutItems = shortcutGroups.flatMap(({ items }): MenuItem[] => [
    separator,
    ...items.map(item => ({
      label: `${item.description} (${item.hints.join(' / ')})`,
      // Sends even `check-for-updates` as a shortcut, whereas the menu item of that name calls
      // `checkOrInstallUpdate` directly.
      click: () => actions.sendShortcut(item.command),
    })),
  ])

  const applicationMenu: MenuItem = {
    label: 'Orvanta',
    submenu: [
      ...roles('about'),
      separator,
      ...checkForUpdates,
      ...roles('services'),
      separator,
      ...roles('hide', 'hideOthers', 'unhide'),
      separator,
      ...roles('quit'),
    ],
  }
  // Quit stands in the application menu on macOS, so File ends with close there; elsewhere File
  // has quit, and close moves to Window.
  return [
    ...(darwin ? [applicationMenu] : []),
    {
      label: 'File',
      submenu: [command('New…', 'new'), command('Save', 'save'), separator, ...roles(darwin ? 'close' : 'quit')],
    },
    {
      label: 'Edit',
      submenu: [
        ...roles('undo', 'redo'),
        separator,
        ...roles('cut', 'copy', 'paste', 'selectAll'),
        separator,
        command('Find', 'find'),
      ],
    },
    {
      label: 'View',
      submenu: [
        ...(build.packaged ? [] : [...roles('reload', 'toggleDevTools'), separator]),
        ...roles('resetZoom', 'zoomIn', 'zoomOut'),
        separator,
        ...roles('togglefullscreen'),
      ],
    },
    { label: 'Go', submenu: [command(withShortcutHint('Vyn AI', 'vyn-ai', darwin), 'vyn-ai')] },
    {
      label: 'Window',
      submenu: [
        darwin
          ? { label: 'Orvanta', accelerator: 'Command+1', click: () => actions.showMainWindow() }
          : { label: 'Show Orvanta', click: () => actions.showMainWindow() },
        separator,
        ...roles('minimize', 'zoom'),
        ...(darwin ? [separator, ...roles('front')] : roles('close')),
      ],
    },
    {
      label: 'Help',
      submenu: [
        ...(darwin ? [] : checkForUpdates),
        {
          label: 'Keyboard Shortcuts',
          submenu: [{ label: 'Show Keyboard Shortcuts', click: () => actions.showShortcuts() }, ...shortcutItems],
        },
        separator,
        { label: 'Orvanta Help Center', click: () => actions.openUrl(settings.helpCenter) },
        { label: 'Vyn website', click: () => actions.openUrl(settings.makerSite) },
        ...(darwin ? [] : [separator, { label: 'About Orvanta', click: () => actions.showAbout() }]),
      ],
    },
  ]
}
