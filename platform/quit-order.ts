import { errorText } from '../shared/failures.ts'
import type { LifeCycle } from './index.ts'
import { Listeners } from './listeners.ts'
import { within } from './within.ts'

/** Where the platform tells of a failure that nobody waits for. It fits the application's log. */
export type Report = (level: 'error' | 'warn', message: string, context?: Record<string, unknown>) => void

/** A listener that hangs must not keep the process alive, nor keep the listeners after it from running. */
const LONGEST_WAIT = 3_000

/** From the first quit request to the end of the process. */
export class QuitOrder {
  private readonly requests = new Listeners<[request: { hold(): void }]>()
  private readonly disposers = new Listeners()
  private asking = false
  private askedAgain = false
  private held = false
  private passed = false

  constructor(
    private readonly end: () => void | Promise<void>,
    private readonly report: Report,
    private readonly longestWait = LONGEST_WAIT,
  ) {}

  /** The quit has gone through and can't be held any more. */
  get ending(): boolean {
    return this.passed
  }

  /** It will end, even if somebody still holds the request. */
  get asked(): boolean {
    return this.passed || this.held
  }

  readonly onQuitRequest: LifeCycle['onQuitRequest'] = listener => this.requests.add(listener)
  readonly onQuit: LifeCycle['onQuit'] = (listener, longestWait = this.longestWait) =>
    this.disposers.add(async () => within(longestWait, 'It took too long.', Promise.resolve(listener())))

  /**
   * Whoever holds a request quits again when ready, so each request asks all listeners anew: a user's second
   * request is absorbed by the same listener, since only it knows whether its work has ended.
   */
  readonly quit = (): void => {
    if (this.passed) return
    if (this.asking) {
      this.askedAgain = true
      return
    }
    this.asking = true
    this.askedAgain = false
    this.held = this.ask()
    this.asking = false
    if (!this.held) {
      this.passed = true
      void this.finish()
    } else if (this.askedAgain) setImmediate(this.quit)
  }

  private ask(): boolean {
    let held = false
    for (const listener of this.requests.now()) {
      try {
        listener({
          hold: () => {
            held = true
          },
        })
      } catch (failure) {
        this.report('error', 'A listener failed on the request to quit', { error: errorText(failure) })
      }
      if (held) return true
    }
    return false
  }

  private async finish(): Promise<void> {
    for (const dispose of this.disposers.now()) {
      try {
        await dispose()
      } catch (failure) {
        this.report('error', 'A part of the application did not end in order', { error: errorText(failure) })
      }
    }
    try {
      await this.end()
    } catch (failure) {
      this.report('error', 'The platform did not end in order', { error: errorText(failure) })
    }
  }
}
