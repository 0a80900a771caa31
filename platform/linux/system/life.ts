import { errorText } from '../../../shared/failures.ts'
import type { Facts, LifeCycle, Notifications } from '../../index.ts'
import { Listeners } from '../../listeners.ts'
import { QuitOrder, type Report } from '../../quit-order.ts'
import { SingleInstance } from './instance.ts'
import { registerLinks } from './links.ts'
import { isMissing, type Programs } from './programs.ts'

export interface LifeOptions {
  facts: Facts
  programs: Programs
  notifications: Notifications
  report: Report
  /** The user's data folder, which holds the desktop's entries. */
  data: string
  /** The program and the arguments that start the application again. */
  command: readonly string[]
  icon: string
  /** Finds what the windows need. */
  ready(): Promise<void>
  /** Everything has been told of the end. */
  end(): Promise<void>
}

export interface LinuxLife extends LifeCycle {
  windowsClosed(): void
  close(): void
}

export const createLife = (options: LifeOptions): LinuxLife => {
  const { facts, programs, report } = options
  const quitting = new QuitOrder(options.end, report)
  const allClosed = new Listeners()
  const instance = new SingleInstance({
    userData: facts.userData,
    start: { arguments: [...facts.arguments], folder: process.cwd() },
    ending: () => quitting.ending,
    report,
  })
  let claimed: Promise<boolean> | null = null
  const signals = ['SIGINT', 'SIGTERM'] as const
  for (const signal of signals) process.on(signal, quitting.quit)

  let about = { name: 'Orvanta', version: facts.version, owner: '' }
  let aboutShown = false

  const notifyAbout = async () => {
    const title = `${about.name} ${about.version}`
    await options.notifications.show({ title, body: about.owner }, {})
  }
  const showAbout = async () => {
    const text = [about.name, `Version ${about.version}`, about.owner].filter(Boolean).join('\n')
    try {
      await programs.run('zenity', ['--info', '--no-markup', `--title=About ${about.name}`, `--text=${text}`])
    } catch (failure) {
      if (!isMissing(failure)) throw failure
      await notifyAbout()
    }
  }

  return {
    claimSingleInstance() {
      claimed ??= instance.claim()
      return claimed
    },
    onSecondInstance: listener => instance.onOther(listener),
    registerLinks: scheme => registerLinks(scheme, { ...options }),
    // Links arrive as arguments of a second start, and there is no dock.
    onOpenUrl: () => () => undefined,
    onActivate: () => () => undefined,
    onAllWindowsClosed: listener => allClosed.add(listener),
    ready: options.ready,
    onQuitRequest: quitting.onQuitRequest,
    onQuit: quitting.onQuit,
    quit: quitting.quit,
    setAbout(next) {
      about = next
    },
    showAbout() {
      if (aboutShown) return
      aboutShown = true
      showAbout()
        .catch(failure => report('warn', 'The about panel could not be shown', { error: errorText(failure) }))
        .finally(() => {
          aboutShown = false
        })
    },
    setApplicationId: () => undefined,
    windowsClosed: () => allClosed.emit(),
    close() {
      for (const signal of signals) process.off(signal, quitting.quit)
      instance.close()
    },
  }
}
