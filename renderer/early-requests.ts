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

/** The answer is for the first who asks; whoever comes later asks anew. */
const readConfigEarly = (bridge: Pick<OrvantaBridge, 'config'>) => {
  const answer = bridge.config()
  // Whoever takes it hears of a failure.
  answer.catch(() => undefined)
  let taken = false
  const take = () => {
    if (taken) return bridge.config()
    taken = true
    return answer
  }
  return { answer, take }
}

const bridge = desktopBridge()

// These run before the screens' libraries are evaluated: the main process looks for the answers meanwhile.
export const earlyRestore = bridge && restoreEarly(bridge.session)
export const earlyConfig = bridge && readConfigEarly(bridge)
