import type { LifeCycle, Stop } from '../../platform/index.ts'
import type { Clock } from '../core/index.ts'

const QUIT_HOLD_MS = 5_000

/**
 * Holds the first request to quit until `finish` has ended, though never longer than five seconds, and then asks
 * again. Requests that arrive meanwhile are absorbed; everything after that passes.
 */
export const holdFirstQuit = (
  life: Pick<LifeCycle, 'onQuitRequest' | 'quit'>,
  clock: Clock,
  finish: () => Promise<void>,
  passed: () => void = () => undefined,
): Stop => {
  let state: 'waiting' | 'holding' | 'passed' = 'waiting'
  return life.onQuitRequest(request => {
    if (state === 'passed') return
    request.hold()
    if (state === 'holding') return
    state = 'holding'
    let stopTimer: Stop = () => {}
    const pass = () => {
      if (state === 'passed') return
      state = 'passed'
      stopTimer()
      passed()
      life.quit()
    }
    stopTimer = clock.after(QUIT_HOLD_MS, pass)
    void finish().then(pass, pass)
  })
}
