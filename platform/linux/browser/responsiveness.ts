import type { Stop } from '../../index.ts'
import type { Session } from './protocol.ts'

/**
 * The browser doesn't tell when a page hangs, so it is asked now and then. A page that waits for the user's answer to a
 * question of its own is silent as well, and so is one that isn't there.
 */
export const watchResponses = (
  session: Session,
  patience: number,
  isThere: () => boolean,
  silent: () => void,
): Stop => {
  let questionOpen = false
  let asked: number | null = null
  let told = false
  session.on('Page.javascriptDialogOpening', () => {
    questionOpen = true
  })
  session.on('Page.javascriptDialogClosed', () => {
    questionOpen = false
  })
  const ask = () => {
    const now = Date.now()
    asked = now
    const settle = () => {
      if (asked === now) asked = null
      told = false
    }
    session.send('Runtime.evaluate', { expression: '1' }).then(settle, settle)
  }
  const timer = setInterval(() => {
    if (questionOpen || !isThere()) asked = null
    else if (asked === null) ask()
    else if (!told && Date.now() - asked >= patience) {
      told = true
      silent()
    }
  }, patience / 2)
  timer.unref()
  return () => clearInterval(timer)
}
