// The keyboard commands, in one table: the application menu and the screens' key handling and hints come from it.

export const shortcutCommands = ['save', 'find', 'new', 'vyn-ai', 'check-for-updates'] as const
/**
 * Taken from the array, so a command added there stops the three complete tables below from
 * compiling until each has an entry for it.
 */
export type ShortcutCommand = (typeof shortcutCommands)[number]

/**
 * Bare letters: `menuAccelerator` and `written` each put the modifier in front, one in the menu's
 * spelling and one for display.
 */
export const shortcutKeys: Record<ShortcutCommand, string> = {
  save: 'S',
  find: 'F',
  new: 'N',
  'vyn-ai': 'A',
  'check-for-updates': 'U',
}

/** The menu doesn't know these; the screens handle them themselves. */
export const alternateShortcutKeys: Partial<Record<ShortcutCommand, string>> = { new: 'K' }

const shortcutDescriptions: Record<ShortcutCommand, string> = {
  save: 'Save the form on screen',
  find: 'Search your business',
  new: 'New record palette',
  'vyn-ai': 'Open Vyn AI (outside text fields)',
  'check-for-updates': 'Check for updates',
}

/**
 * The order in which `shortcutReference` lists its groups, whatever order the commands come in.
 */
const shortcutAreaOrder = ['General', 'Forms', 'Vyn AI', 'Application'] as const
type ShortcutArea = (typeof shortcutAreaOrder)[number]

const shortcutAreas: Record<ShortcutCommand, ShortcutArea> = {
  save: 'Forms',
  find: 'General',
  new: 'General',
  'vyn-ai': 'Vyn AI',
  'check-for-updates': 'Application',
}

interface ShortcutItem {
  command: ShortcutCommand
  description: string
  hints: string[]
}

export interface ShortcutGroup {
  area: ShortcutArea
  items: ShortcutItem[]
}

/** Undefined for the assistant: its key must go on selecting all text in text fields. */
export const menuAccelerator = (command: ShortcutCommand, darwin: boolean): string | undefined =>
  command === 'vyn-ai' ? undefined : `${darwin ? 'Command' : 'Control'}+${shortcutKeys[command]}`

const written = (key: string, darwin: boolean) => (darwin ? `⌘${key}` : `Ctrl+${key}`)

/**
 * The main key comes first, then the alternate if there is one: "new" gives "⌘N" and "⌘K" on
 * macOS, while "save" gives only "Ctrl+S" elsewhere.
 */
export const shortcutHints = (command: ShortcutCommand, darwin: boolean): string[] => {
  const alternate = alternateShortcutKeys[command]
  return [shortcutKeys[command], ...(alternate ? [alternate] : [])].map(key => written(key, darwin))
}

/**
 * Walks the areas, not the commands, so ['save', 'find'] gives General with "find" and then Forms
 * with "save". Within an area the order of `commands` stays. Areas left without a command drop
 * out, and an empty list gives no groups.
 */
export const shortcutReference = (
  darwin: boolean,
  commands: readonly ShortcutCommand[] = shortcutCommands,
): ShortcutGroup[] =>
  shortcutAreaOrder
    .map(area => ({
      area,
      items: commands
        .filter(command => shortcutAreas[command] === area)
        .map(command => ({
          command,
          description: shortcutDescriptions[command],
          hints: shortcutHints(command, darwin),
        })),
    }))
    .filter(group => group.items.length > 0)

/**
 * Names the main key only, never the alternate: "New" becomes "New (Ctrl+N)".
 */
export const withShortcutHint = (label: string, command: ShortcutCommand, darwin: boolean): string =>
  `${label} (${written(shortcutKeys[command], darwin)})`
