import type { AppWindow, Stop } from '../../platform/index.ts'
import { onPageLeft } from '../core/index.ts'

/** Ends what listens for a window once that window can't be seen any more. */
export class WindowWatch {
  private window: AppWindow | null = null
  private stopWatching: Stop = () => undefined

  constructor(private readonly left: () => void) {}

  /** From now on this window counts. */
  watch(window: AppWindow): void {
    if (this.window === window) return
    this.stopWatching()
    this.window = window
    this.stopWatching = onPageLeft(window, ['hide', 'minimize', 'closed', 'crashed'], this.left)
  }

  stop(): void {
    this.stopWatching()
  }
}
