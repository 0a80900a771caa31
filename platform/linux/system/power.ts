import type { Power, Stop } from '../../index.ts'
import { Listeners } from '../../listeners.ts'
import type { Bus, Buses, BusObject } from './bus.ts'
import type { Environment } from './programs.ts'

const LOGIN: BusObject = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
}

const at = (path: string, kind: 'Session' | 'User'): BusObject => ({
  name: LOGIN.name,
  path,
  interface: `org.freedesktop.login1.${kind}`,
})

/** Each desktop has its own, which bears the name of its interface. */
const SCREEN_SAVERS = ['freedesktop', 'gnome', 'cinnamon', 'mate', 'xfce'].map(desktop => `org.${desktop}.ScreenSaver`)

type PowerEvent = Parameters<Power['on']>[0]

/** The login session of the screen. A program that the user's service manager started belongs to none itself. */
const findSession = async (system: Bus, environment: Environment): Promise<string> => {
  if (environment.XDG_SESSION_ID) {
    const [path] = await system.call(LOGIN, 'GetSession', 's', [environment.XDG_SESSION_ID])
    return path as string
  }
  const [user] = (await system.call(LOGIN, 'GetUser', 'u', [process.getuid?.() ?? 0])) as [string]
  const display = (await system.property(at(user, 'User'), 'Display')) as [id: string, path: string]
  if (!display[0]) throw new Error('The user has no session with a screen.')
  return display[1]
}

/** Suspend from the login service; the screen lock from there and, where that isn't told, from the screen saver. */
export class DesktopPower implements Power {
  private readonly listeners: Record<PowerEvent, Listeners> = {
    lock: new Listeners(),
    unlock: new Listeners(),
    suspend: new Listeners(),
    resume: new Listeners(),
  }
  /** The sources that say now that the screen is locked. */
  private readonly lockedBy = new Set<string>()
  /** Whether any source has told of the lock. */
  private told = false
  /** Settles once every source listens or has turned out to be missing. */
  watching: Promise<unknown> | null = null

  constructor(
    private readonly buses: Buses,
    private readonly environment: Environment,
    readonly idleSeconds: () => Promise<number>,
  ) {}

  lockState(): ReturnType<Power['lockState']> {
    if (!this.told) return 'unknown'
    return this.lockedBy.size > 0 ? 'locked' : 'unlocked'
  }

  on(event: PowerEvent, listener: () => void): Stop {
    this.watching ??= Promise.allSettled([this.watchSleep(), this.watchSession(), this.watchSaver()])
    return this.listeners[event].add(listener)
  }

  private async watchSleep(): Promise<void> {
    const { system } = this.buses
    await system.onSignal(LOGIN.name, { interface: LOGIN.interface, member: 'PrepareForSleep' }, ([starting]) =>
      this.listeners[starting === true ? 'suspend' : 'resume'].emit(),
    )
  }

  private async watchSession(): Promise<void> {
    const { system } = this.buses
    const session = at(await findSession(system, this.environment), 'Session')
    const changed = { path: session.path, interface: 'org.freedesktop.DBus.Properties', member: 'PropertiesChanged' }
    await system.onSignal(LOGIN.name, changed, ([, values]) => {
      const locked = (values as Record<string, { value: unknown } | undefined>).LockedHint
      if (locked) this.setLocked(LOGIN.name, locked.value === true)
    })
    if ((await system.property(session, 'LockedHint')) === true) this.lockedBy.add(LOGIN.name)
    this.told = true
  }

  private async watchSaver(): Promise<void> {
    const { session } = this.buses
    const watch = (name: string) =>
      session.onSignal(name, { interface: name, member: 'ActiveChanged' }, ([active]) =>
        this.setLocked(name, active === true),
      )
    await Promise.all(SCREEN_SAVERS.map(watch))
  }

  private setLocked(source: string, locked: boolean): void {
    const before = this.lockedBy.size > 0
    if (locked) this.lockedBy.add(source)
    else this.lockedBy.delete(source)
    this.told = true
    const now = this.lockedBy.size > 0
    if (now !== before) this.listeners[now ? 'lock' : 'unlock'].emit()
  }
}
