import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { errorText } from '../../shared/failures.ts'
import type { AppWindow, Platform } from '../index.ts'
import { createNetwork } from '../network.ts'
import type { Report } from '../quit-order.ts'
import { createLinuxBrowser } from './browser/index.ts'
import { createFacts, createLinuxSystem, type FactsOptions, type SystemParts } from './system/index.ts'
import { type Installation, PackageUpdates } from './updates/index.ts'

export type { Installation } from './updates/index.ts'

interface LinuxPlatformOptions extends FactsOptions {
  /** What nobody waits for is told here; the application's log fits. */
  log?: (level: 'error' | 'warn' | 'info', message: string, context?: Record<string, unknown>) => void
  /** Scripted parts for end-to-end tests. */
  replace?: Partial<SystemParts>
  /** For a build that can replace itself by newer releases. */
  installation?: Installation
  /** Further flags for the browser. */
  browserArguments?: string[]
  /** The program and the arguments that start the application again; by default those of this process. */
  command?: readonly string[]
  /** Ends the process; a test that shares its process with the application waits for this call instead. */
  exit?: (code: number) => void
}

export interface LinuxPlatform extends Platform {
  /** The window's page, for end-to-end tests. */
  page(window: AppWindow): Promise<Page>
  /** Ends everything that the platform started, without asking and without ending the process. */
  close(): Promise<void>
}

/** A browser that doesn't end in time ends with our process. */
const BROWSER_END = 5_000

export const createLinuxPlatform = async (options: LinuxPlatformOptions): Promise<LinuxPlatform> => {
  const { log = () => undefined, exit = code => process.exit(code) } = options
  const report: Report = log
  const facts = createFacts(options)
  const network = createNetwork(facts.environment)
  const browser = createLinuxBrowser({
    facts,
    network,
    log: (message, context) => log('warn', message, context),
    args: options.browserArguments,
    onOpenFailed(failure) {
      const error = errorText(failure)
      log('error', 'Orvanta could not open its window', { error })
      // What the browser or the system has said follows on further lines.
      system.life.fail(`Orvanta could not open its window. ${error.split('\n', 1)}`)
    },
    onWindowsClosed: () => system.life.windowsClosed(),
    quit: () => system.life.quit(),
  })
  const close = async () => {
    const closing = browser.close().catch(failure => {
      report('warn', 'The browser did not end in order', { error: errorText(failure) })
    })
    await Promise.race([closing, pause(BROWSER_END, undefined, { ref: false })])
    // Last of all: a new start takes over when this has gone.
    system.close()
  }
  const system = createLinuxSystem({
    facts,
    report,
    nativeWindow: browser.nativeWindow,
    replace: options.replace,
    command: options.command,
    ready: () => browser.start(),
    async end(failed) {
      await close()
      await updates.finish()
      exit(failed ? 1 : 0)
    },
  })
  const updates = new PackageUpdates({
    installation: options.installation,
    facts,
    network,
    report,
    quit: () => system.life.quit(),
  })
  const { life, dialogs, opener, vault, notifications, tray, power, shortcuts, accessibility } = system
  const { screens, windows, menu } = browser
  return {
    facts,
    network,
    life,
    screens,
    windows,
    menu,
    dialogs,
    opener,
    vault,
    notifications,
    tray,
    power,
    shortcuts,
    accessibility,
    privacy: {
      isTrusted: () => true,
      screenAccess: () => 'granted',
      askForScreen: async () => undefined,
      openSettings: async () => undefined,
    },
    updates,
    page: window => browser.page(window),
    close,
  }
}
