/*
 * Builds the Linux side of the application from its parts and closes it again. The parts share one
 * pair of buses, one runner of programs and the environment from the facts, and a caller may put
 * its own in place of some. The life of the application is made last, because it uses the
 * notifications that were finally chosen. One close then ends what was opened here.
 */
import { join, resolve } from 'node:path'
import type { NativeWindow } from '../../browser.ts'
import type {
  Accessibility,
  Dialogs,
  Facts,
  GlobalShortcuts,
  Notifications,
  Opener,
  Power,
  Tray,
  Vault,
} from '../../index.ts'
import type { Report } from '../../quit-order.ts'
import { UserAccessibility } from './accessibility.ts'
import { createBuses } from './bus.ts'
import { createDialogs } from './dialogs.ts'
import { EscapeKey } from './escape-key.ts'
import { userFolder } from './facts.ts'
import { createIdle } from './idle.ts'
import { createLife, type LinuxLife } from './life.ts'
import { DesktopNotifications } from './notifications.ts'
import { createOpener } from './opener.ts'
import { DesktopPower } from './power.ts'
import { Programs } from './programs.ts'
import { PanelTray } from './tray.ts'
import { KeyringVault } from './vault.ts'

export { createFacts, type FactsOptions } from './facts.ts'

/** The parts of the system that a test may replace by scripted ones. */
export interface SystemParts {
  dialogs: Dialogs
  opener: Opener
  vault: Vault
  notifications: Notifications
  tray: Tray
  power: Power
  shortcuts: GlobalShortcuts
  accessibility: Accessibility
}

interface SystemOptions {
  facts: Facts
  report: Report
  nativeWindow: NativeWindow
  replace?: Partial<SystemParts>
  /** The program and the arguments that start the application again; by default those of this process. */
  command?: readonly string[]
  ready(): Promise<void>
  /** Ends the windows and then the process. */
  end(failed: boolean): Promise<void>
}

export interface LinuxSystem extends SystemParts {
  life: LinuxLife
  /** Leaves nothing open: no connection, no dialog, no icon, no listener. */
  close(): void
}

/** Nothing here connects or loads anything before it is used. */
export const createLinuxSystem = (options: SystemOptions): LinuxSystem => {
  const { facts, report, nativeWindow, replace } = options
  const { environment } = facts
  const buses = createBuses(environment)
  const programs = new Programs(environment)
  const icon = join(facts.applicationRoot, 'build/icon.png')
  // Its seconds function is passed on by itself below; that works because it uses the variables
  // around it and not this.
  const idle = createIdle(environment)
  const escapeKey = new EscapeKey(environment.DISPLAY)
  const tray = new PanelTray(buses.session.address, report)
  // The replacements are spread last and so win over the parts above them, which are still
  // constructed.
  const parts: SystemParts = {
    dialogs: createDialogs({ bus: buses.session, programs, nativeWindow, temporary: facts.temporary }),
    opener: createOpener(programs, buses.session),
    vault: new KeyringVault(buses.session),
    notifications: new DesktopNotifications(buses.session, icon),
    tray,
    power: new DesktopPower(buses, environment, idle.seconds),
    shortcuts: escapeKey,
    accessibility: new UserAccessibility(buses.session, join(facts.userData, 'accessibility-was-off')),
    ...replace,
  }
  const [, script = ''] = process.argv
  // Taking the notifications from parts lets a replaced one reach this too. The script's path is
  // made absolute, so that a new start doesn't depend on its working directory.
  const life = createLife({
    facts,
    programs,
    notifications: parts.notifications,
    report,
    data: userFolder(environment, 'XDG_DATA_HOME', '.local/share'),
    command: options.command ?? [process.execPath, resolve(script)],
    icon,
    ready: options.ready,
    end: options.end,
  })
  return {
    ...parts,
    life,
    // Closes the tray and key built here, even where replacements stand in parts; those stay with
    // their owner. The buses go last, after life, whose usual notifications speak through the
    // session bus.
    close() {
      life.close()
      tray.close()
      idle.close()
      escapeKey.close()
      programs.close()
      buses.session.close()
      buses.system.close()
    },
  }
}
