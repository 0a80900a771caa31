import type { Stop } from '../../../platform/index.ts'
import { type Clock, errorText, type Log } from '../../core/index.ts'

interface DeviceRegistrationOptions {
  heartbeatMs: number
  clock: Pick<Clock, 'after'>
  log: Log
  /** False when there is nobody to register for. */
  register(): Promise<boolean>
  changed(): void
}

/** Keeps this computer known to the assistant's service while events come from there. */
export class DeviceRegistration {
  private live = false
  private heartbeat: Stop = () => undefined
  registered = false

  constructor(private readonly options: DeviceRegistrationOptions) {}

  get isLive(): boolean {
    return this.live
  }

  setLive(live: boolean): void {
    if (live === this.live) return
    this.live = live
    this.heartbeat()
    if (live) {
      void this.refresh()
      this.beat()
    } else {
      this.registered = false
      this.options.changed()
    }
  }

  /** Never rejects. */
  async refresh(): Promise<void> {
    if (!this.live) return
    let registered = false
    try {
      if (!(await this.options.register())) return
      registered = true
    } catch (failure) {
      this.options.log('warn', 'Computer-control device registration failed', { message: errorText(failure) })
    }
    // The connection may have been lost while the service answered.
    if (!this.live || this.registered === registered) return
    this.registered = registered
    this.options.changed()
  }

  dispose(): void {
    this.live = false
    this.heartbeat()
  }

  private beat(): void {
    this.heartbeat = this.options.clock.after(this.options.heartbeatMs, () => {
      void this.refresh()
      this.beat()
    })
  }
}
