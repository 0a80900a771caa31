import type { OrvantaBridge } from '../bridge/index.ts'
import { desktopBridge } from './desktop-bridge.ts'

/** Asks for the stored session, and hears what becomes of it until the screens listen themselves. */
const restoreEarly = (session: OrvantaBridge['session']) => {
  const answer = session.restore()
  // Whoever takes it hears of a failure.
  answer.catch(() => undefined)
  let newest = answer
  const stops = [
    session.onUpdated(renewed => {
      newest = Promise.resolve(renewed)
    }),
    session.onExpired(() => {
      newest = Promise.resolve(null)
    }),
  ]
  const take = () => {
    for (const stop of stops) stop()
    return newest
  }
  return { answer, take }
}

const bridge = desktopBridge()

/** Runs before the screens' libraries are evaluated: the main process looks for the session meanwhile. */
export const earlyRestore = bridge && restoreEarly(bridge.session)
