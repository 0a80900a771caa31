import type { AppWindow, Stop } from '../../platform/index.ts'

interface WindowObserver {
  /** Nobody attends to the window any more. */
  left(): void
  /** Another document has taken the place of the page. Unless this is given, it counts as `left`. */
  replaced?(): void
  /** The page has changed its route: the document is the same. */
  routed?(url: string): void
  /** The window has come back into view. */
  returned?(): void
}

const documentOf = (url: string): string => url.replace(/#.*$/s, '')

/** Follows one window at a time: the one that was last named. */
export class WindowWatch {
  private window: AppWindow | null = null
  private stops: Stop[] = []
  private stopped = false

  /** A window that needs the focus is left as soon as another has it; one in sight when it can't be seen any more. */
  constructor(
    private readonly needs: 'sight' | 'focus',
    private readonly observer: WindowObserver,
  ) {}

  get current(): AppWindow | null {
    return this.window
  }

  /** From now on this window counts. True when it didn't before. */
  watch(window: AppWindow | null): boolean {
    if (this.stopped || !window || this.window === window) return false
    this.end()
    this.window = window
    const { observer } = this
    const left = () => observer.left()
    const returned = () => observer.returned?.()
    let { url } = window
    this.stops = [
      window.on('hide', left),
      window.on('minimize', left),
      window.on('closed', left),
      window.on('crashed', left),
      window.on('show', returned),
      window.on('focus', returned),
      window.on('navigated', next => {
        // A route is another address of the same document; a reload is the same address once more.
        const isRoute = next !== url && documentOf(next) === documentOf(url)
        url = next
        if (isRoute) observer.routed?.(next)
        else if (observer.replaced) observer.replaced()
        else observer.left()
      }),
    ]
    if (this.needs === 'focus') this.stops.push(window.on('blur', left))
    return true
  }

  /** Ends the watch for good. */
  stop(): void {
    this.stopped = true
    this.end()
  }

  private end(): void {
    for (const stop of this.stops) stop()
    this.stops = []
  }
}
