import type { Page } from 'puppeteer-core'

/** The display shows a frame every 16.7 ms: after a dropped one it is twice that. */
export const NO_FRAME_DROPPED_MS = 25

/** The longest time between two frames from now on. */
export const longestFrame = (page: Page, milliseconds: number): Promise<number> =>
  page.evaluate(
    time =>
      new Promise<number>(resolve => {
        let [begun, last, most] = [0, 0, 0]
        const frame = (now: number) => {
          if (last) most = Math.max(most, now - last)
          else begun = now
          last = now
          if (now - begun < time) requestAnimationFrame(frame)
          else resolve(most)
        }
        requestAnimationFrame(frame)
      }),
    milliseconds,
  )
