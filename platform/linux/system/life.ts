import { errorText } from '../../../shared/failures.ts'
import type { Facts, LifeCycle, Notifications } from '../../index.ts'
import { Listeners } from '../../listeners.ts'
import { QuitOrder, type Report } from '../../quit-order.ts'
import { SingleInstance } from './instance.ts'
import { registerLinks } from './links.ts'
import { isMissing, type Programs } from './programs.ts'

interface LifeOptions {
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
  /** Everything has been told of the end, and the user of the failure, if it is one. */
  end(failed: boolean): Promise<void>
}

export interface LinuxLife extends LifeCycle {
  windowsClosed(): void
  close(): void
}

export const createLife = (options: LifeOptions): LinuxLife => {
  const { facts, programs, report } = options
  /** Stands until the user has read why the application ends. */
  let told: Promise<void> | null = null
  const quitting = new QuitOrder(async () => {
    await told
    await options.end(told !== null)
  }, report)
  const allClosed = new Listeners()
  const instance = new SingleInstance({
    userData: facts.userData,
    start: { arguments: [...facts.arguments], folder: process.cwd() },
    ending: () => quitting.asked,
    report,
  })
  let claimed: Promise<boolean> | null = null
  // Where it ends a desktop, the system sends the last two at once.
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const
  const onSignal = () => {
    // Whoever ends the process doesn't wait for the user.
    if (told) programs.close()
    quitting.quit()
  }
  for (const signal of signals) process.on(signal, onSignal)

  let about = { name: 'Orvanta', version: facts.version, owner: '' }
  let aboutShown = false

  /** A plain dialog, or a notification where there is none. */
  const tell = async (kind: 'info' | 'error', title: string, text: string, brief = { title, body: text }) => {
    try {
      const { code } = await programs.run('zenity', [`--${kind}`, '--no-markup', `--title=${title}`, `--text=${text}`])
      // 1: closed instead of answered. Anything else has shown nothing.
      if (code === 0 || code === 1 || code === null) return
    } catch (failure) {
      if (!isMissing(failure)) throw failure
    }
    await options.notifications.show(brief, {})
  }
  const showAbout = () => {
    const text = [about.name, `Version ${about.version}`, about.owner].filter(Boolean).join('\n')
    return tell('info', `About ${about.name}`, text, { title: `${about.name} ${about.version}`, body: about.owner })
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
    fail(reason) {
      told ??= tell('error', about.name, reason).catch(failure =>
        report('warn', 'The user could not be told of a failure', { error: errorText(failure) }),
      )
      quitting.quit()
    },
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
    startAtLogin: () => undefined,
    windowsClosed: () => allClosed.emit(),
    close() {
      for (const signal of signals) process.off(signal, onSignal)
      instance.close()
    },
  }
}
