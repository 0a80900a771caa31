import type { Desktop } from '../../../platform/index.ts'
import type { ComputerControlPlatform } from '../../../shared/computer-control/index.ts'
import type { ComputerControlDriver } from '../driver.ts'
import { linuxDriver } from './linux.ts'
import { macDriver, windowsDriver } from './program-driver.ts'

/** Each system's driver. The platform's own view of the desktop serves Linux, and opens when it is first needed. */
export const driversOver = (openDesktop: () => Desktop) => {
  let linux: ComputerControlDriver | null = null
  return (platform: ComputerControlPlatform): ComputerControlDriver => {
    if (platform === 'darwin') return macDriver
    if (platform === 'win32') return windowsDriver
    linux ??= linuxDriver(openDesktop())
    return linux
  }
}
