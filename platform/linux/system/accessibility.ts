/*
 * Turns on the desktop's accessibility switch over the session bus and later puts it back, one
 * request after the other. Only a switch that was found off leaves a file behind, and only with
 * that file is it turned off again.
 */
import { existsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Accessibility } from '../../index.ts'
import type { Bus } from './bus.ts'

const STATUS = { name: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Status' }

/** The switch is one of the user's own settings. A file remembers that it was off, also when this process dies. */
export class UserAccessibility implements Accessibility {
  private queue: Promise<void> = Promise.resolve()

  constructor(
    private readonly session: Bus,
    private readonly memory: string,
  ) {}

  use(wanted: boolean): Promise<void> {
    const next = this.queue.then(() => (wanted ? this.ask() : this.restore()))
    // A failure reaches its caller, but the requests queued behind it still run.
    this.queue = next.catch(() => undefined)
    return next
  }

  private async ask(): Promise<void> {
    if ((await this.session.property(STATUS, 'IsEnabled')) === true) return
    await mkdir(dirname(this.memory), { recursive: true })
    // Written before the switch is set: if the process dies in between, there is still a note to
    // restore from.
    await writeFile(this.memory, '')
    await this.set(true)
  }

  private async restore(): Promise<void> {
    if (!existsSync(this.memory)) return
    await this.set(false)
    // Goes last, so that a reset that failed can be tried again.
    await rm(this.memory, { force: true })
  }

  private async set(enabled: boolean): Promise<void> {
    const { library } = await this.session.connect()
    const properties = { ...STATUS, interface: 'org.freedesktop.DBus.Properties' }
    await this.session.call(properties, 'Set', 'ssv', [
      STATUS.interface,
      'IsEnabled',
      new library.Variant('b', enabled),
    ])
  }
}
