import type { OrvantaBridge } from '../bridge/index.ts'
import { findDesktopBridge } from './desktop-bridge.ts'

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

/** The configuration is the same as long as the application runs: one answer does for all. */
const readConfigEarly = (bridge: Pick<OrvantaBridge, 'config'>) => {
  const answer = bridge.config()
  // After a failure whoever takes it asks again.
  answer.catch(() => undefined)
  return { answer, take: () => answer.catch(() => bridge.config()) }
}

const bridge = findDesktopBridge()

// These run before the screens' libraries are evaluated: the main process looks for the answers meanwhile.
export const earlyRestore = bridge && restoreEarly(bridge.session)
export const earlyConfig = bridge && readConfigEarly(bridge)
