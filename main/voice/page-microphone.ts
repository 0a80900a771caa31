import type { Stop } from '../../platform/index.ts'
import type { Clock } from '../core/index.ts'
import type { AudioSessionArbiter } from './audio-session-arbiter.ts'

/** How long a session may take to begin after the press that asked for it: its proof may have to be renewed first. */
const BEGINNING_MS = 30_000

interface PageMicrophoneOptions {
  audio: AudioSessionArbiter
  clock: Clock
  /** Whether a person has just asked for it. */
  isPressed(): boolean
  /** Whatever the page hears by ends. */
  close(): void
}

/**
 * The page listens for as long as a voice session runs, or is about to begin. A page that was taken over would go on
 * after it.
 */
export class PageMicrophone {
  private stopWaiting: Stop = () => undefined

  constructor(private readonly options: PageMicrophoneOptions) {
    options.audio.onFree(options.close)
  }

  mayOpen(): boolean {
    const { audio, clock, isPressed, close } = this.options
    if (audio.current) return true
    if (!isPressed()) return false
    this.stopWaiting()
    this.stopWaiting = clock.after(BEGINNING_MS, () => {
      if (!audio.current) close()
    })
    return true
  }
}
