/*
 * Fits the platform's own desktop to the helper's driver interface. Reading calls are passed on
 * with the abort signal moved to the end, and the acting ones share a single function that
 * rejects.
 */
import type { Desktop } from '../../../platform/index.ts'
import { DriverError } from '../../../shared/computer-control/index.ts'
import type { ComputerControlDriver } from '../driver.ts'

/** Acting is withheld, though many programs would let themselves be operated. */
const onlyReads = async (): Promise<never> => {
  throw new DriverError('unsupported_platform', 'Vyn can read the screen on Linux but cannot click or type yet.')
}

/** Linux, where the platform itself reaches the other programs. */
export const linuxDriver = (desktop: Desktop): ComputerControlDriver => ({
  async probe({ signal }) {
    // Null means that the desktop can be read. Any other reason is handed on as it is, with
    // accessibility reported as unknown, since the probe doesn't say whether a permission is the
    // cause.
    const reason = await desktop.probe(signal)
    const available = reason === null
    return {
      available,
      reason,
      actSupported: false,
      display: null,
      accessibility: available ? 'granted' : 'unknown',
    }
  },
  apps: ({ signal }) => desktop.apps(signal),
  windows: ({ signal }, app) => desktop.windows(app, signal),
  read: ({ signal }, app, { windowId, ...limits }) => desktop.read(app, windowId, limits, signal),
  launch: onlyReads,
  focus: onlyReads,
  click: onlyReads,
  type: onlyReads,
  key: onlyReads,
  capture: ({ signal }, windowId, longestSide) => desktop.capture(windowId, longestSide, signal),
})
