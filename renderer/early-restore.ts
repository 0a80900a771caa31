import { desktopBridge } from './desktop-bridge.ts'

/**
 * The stored session, asked for before the screens' libraries are evaluated: the main process looks for it meanwhile.
 * Null without a bridge.
 */
export const earlyRestore = desktopBridge()?.session.restore() ?? null

// Whoever uses it hears of a failure.
earlyRestore?.catch(() => undefined)
