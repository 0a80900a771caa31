/*
 * Sends notices to the desktop's notification server over the bus and brings its signals back to
 * whoever showed them. `prepare` asks for the capabilities and subscribes to the signals; `show`
 * waits for it before sending, so no answer can come before somebody listens. The map `shown`,
 * keyed by the server's id, joins both halves: `show` fills it, and the closing signal or the
 * returned stop empties it.
 */
import { once } from '../../../shared/once.ts'
import type { Notice, NoticeEvents, Notifications, Stop } from '../../index.ts'
import type { Bus, BusObject } from './bus.ts'

const SERVER: BusObject = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}

/** Nobody has the name on the bus, nor could be started for it. */
const isNobodyThere = (failure: unknown): boolean =>
  /\.(ServiceUnknown|NameHasNoOwner|Spawn\.\w+)$/.test(String((failure as { type?: unknown }).type))

/**
 * The ampersand goes first: done last, it would escape the escapes, and `<` would end as
 * `&amp;lt;`.
 */
const escapeMarkup = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

export class DesktopNotifications implements Notifications {
  private readonly shown = new Map<number, NoticeEvents>()
  /** What the server is capable of; from then on its signals are heard. */
  private readonly prepare = once(() => this.listen())

  constructor(
    private readonly bus: Bus,
    private readonly icon: string,
  ) {}

  async available(): Promise<boolean> {
    try {
      await this.bus.connect()
    } catch {
      return false
    }
    try {
      await this.prepare()
      return true
    } catch (failure) {
      // A server that doesn't answer now may do so later.
      return !isNobodyThere(failure)
    }
  }

  onActivated(): Stop {
    return () => undefined
  }

  async show(notice: Notice, events: NoticeEvents): Promise<Stop> {
    const capabilities = await this.prepare()
    const { library } = await this.bus.connect()
    // A flat list of pairs, key before label. The server sends the key back in `ActionInvoked`,
    // where `listen` compares it, so the keys must match there.
    const actions = ['default', 'Open']
    const hints: Record<string, unknown> = { 'desktop-entry': new library.Variant('s', 'orvanta') }
    if (notice.reply && capabilities.includes('inline-reply')) {
      actions.push('inline-reply', 'Reply')
      hints['x-kde-reply-placeholder-text'] = new library.Variant('s', notice.reply.placeholder)
    }
    if (notice.button) actions.push('button', notice.button)
    const body = capabilities.includes('body-markup') ? escapeMarkup(notice.body) : notice.body
    const [id] = (await this.bus.call(SERVER, 'Notify', 'susssasa{sv}i', [
      'Orvanta',
      0,
      this.icon,
      notice.title,
      body,
      actions,
      hints,
      notice.stays ? 0 : -1,
    ])) as [number]
    this.shown.set(id, events)
    return () => {
      // After a closing signal the id is gone and a late stop sends nothing. Comparing the events,
      // not just the id, also spares a newer notice that was given the same id.
      if (this.shown.get(id) !== events) return
      this.shown.delete(id)
      this.bus.call(SERVER, 'CloseNotification', 'u', [id]).catch(() => undefined) // It has gone already.
    }
  }

  private async listen(): Promise<string[]> {
    const [capabilities] = (await this.bus.call(SERVER, 'GetCapabilities')) as [string[]]
    const on = (member: string, hear: (events: NoticeEvents, detail: unknown, id: number) => void) =>
      this.bus.onSignal(SERVER.name, { interface: SERVER.interface, member }, ([id, detail]) => {
        const events = this.shown.get(id as number)
        if (events) hear(events, detail, id as number)
      })
    await on('ActionInvoked', (events, action) => {
      if (action === 'default') events.clicked?.()
      else if (action === 'button') events.pressed?.()
    })
    await on('NotificationReplied', (events, text) => events.replied?.(String(text)))
    await on('NotificationClosed', (events, _why, id) => {
      // Removed before `closed` runs, so a stop called from there finds nothing left to close.
      this.shown.delete(id)
      events.closed?.()
    })
    return capabilities
  }
}
