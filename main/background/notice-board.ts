import type { Notice, NoticeEvents, Notifications, Stop } from '../../platform/index.ts'
import type { Clock } from '../core/index.ts'

const LONGEST_WAIT_MS = 10_000

/** The sentences for a notification that the system has not shown in time, or refused to show. */
interface NoticeFailures {
  late: string
  refused: string
}

/** The notifications of one kind that stand on the screen, each under its tag. */
export class NoticeBoard {
  private readonly standing = new Map<string, Stop>()

  constructor(
    private readonly notifications: Pick<Notifications, 'show'>,
    private readonly clock: Clock,
    private readonly failures: NoticeFailures,
  ) {}

  /** Resolves once the system has shown it, in the place of an earlier one with this tag. */
  async show(tag: string, notice: Notice, events: NoticeEvents): Promise<void> {
    this.dismiss(tag)
    let remove: Stop | null = null
    let dismissed = false
    const take = () => {
      dismissed = true
      remove?.()
    }
    this.standing.set(tag, take)
    const forget = () => {
      if (this.standing.get(tag) === take) this.standing.delete(tag)
    }
    const shown = this.notifications.show(notice, {
      ...events,
      closed() {
        forget()
        events.closed?.()
      },
    })
    await new Promise<void>((resolve, reject) => {
      const stopTimer = this.clock.after(LONGEST_WAIT_MS, () => reject(new Error(this.failures.late)))
      shown.then(
        stop => {
          stopTimer()
          // It may have been taken away before it was there.
          if (dismissed) stop()
          else remove = stop
          resolve()
        },
        () => {
          stopTimer()
          forget()
          reject(new Error(this.failures.refused))
        },
      )
    })
  }

  /** False when no notification with this tag was standing. */
  dismiss(tag: string): boolean {
    const take = this.standing.get(tag)
    this.standing.delete(tag)
    take?.()
    return take !== undefined
  }

  dismissAll(): void {
    for (const tag of [...this.standing.keys()]) this.dismiss(tag)
  }
}
