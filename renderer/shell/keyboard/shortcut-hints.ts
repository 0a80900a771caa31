import { withShortcutHint as hinted, type ShortcutCommand, shortcutHints } from '../../../shared/shortcuts.ts'
import { desktopBridge } from '../../desktop-bridge.ts'

export const isDarwin = (): boolean => desktopBridge().isDarwin

/** The keys of a command on this computer, as "Ctrl+F". */
export const shortcutHint = (command: ShortcutCommand): string => shortcutHints(command, isDarwin())[0] ?? ''

export const withShortcutHint = (label: string, command: ShortcutCommand): string => hinted(label, command, isDarwin())
