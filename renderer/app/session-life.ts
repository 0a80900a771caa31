// How the screens follow the session, which lives in the main process.

import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { RendererSession } from '../../shared/session.ts'
import {
  emptyQueryCache,
  isChatPath,
  navigate,
  pathname,
  queryClient,
  readScreenWhenConnected,
  seesNoLess,
  useAppStore,
  vynAiAccountScope,
  withHeldAssistant,
} from '../shell/index.ts'

type SessionBridge = OrvantaBridge['session']

/**
 * The same account with the same rights goes on as if nothing had happened; anybody else finds nothing of it. Returns the
 * end of what it still waits for.
 */
const renew = (renewed: RendererSession): (() => void) => {
  const store = useAppStore.getState()
  const session = withHeldAssistant(store.session, renewed)
  const otherAccount = store.session !== null && vynAiAccountScope(store.session) !== vynAiAccountScope(session)
  const keeps = store.session !== null && seesNoLess(store.session, session)
  // The chat on screen belongs to the account that was.
  if (otherAccount && isChatPath(pathname())) navigate('/vyn-ai', { replace: true })
  if (!keeps) emptyQueryCache()
  store.setSession(session)
  // What is on screen stays there, and is read again behind it.
  if (keeps) return readScreenWhenConnected(queryClient)
  store.setConnection('connecting')
  return () => undefined
}

const leave = (connection: 'offline' | 'expired') => {
  const store = useAppStore.getState()
  emptyQueryCache()
  store.setSession(null)
  store.setConnection(connection)
}

/**
 * Restores the stored session, and follows its renewals and its end. `restore` may give one that was asked for earlier;
 * when that has its answer, the splash is never painted. `unrestored` tells why a session that is still there could not
 * be had.
 */
export const useSessionSource = (bridge: SessionBridge, restore = bridge.restore) => {
  const restored = useRef<Promise<RendererSession | null>>(null)
  const [unrestored, setUnrestored] = useState<string>()
  const [restoring, setRestoring] = useState(false)
  const signedIn = useAppStore(state => state.session !== null)
  useEffect(() => {
    if (signedIn) setUnrestored(undefined)
  }, [signedIn])

  useLayoutEffect(() => {
    let mounted = true
    let stopReading: () => void = () => undefined
    const renewed = (session: RendererSession) => {
      stopReading()
      stopReading = renew(session)
    }
    const stops = [bridge.onUpdated(renewed), bridge.onExpired(() => leave('expired')), () => stopReading()]
    restored.current ??= restore()
    const answer = restored.current.catch((reason: Error) => {
      if (mounted) setUnrestored(reason.message)
      return null
    })
    void answer.then(session => {
      const { booting, setSession, setBooting } = useAppStore.getState()
      if (!mounted || !booting) return
      setSession(session)
      setBooting(false)
    })
    return () => {
      mounted = false
      for (const stop of stops) stop()
    }
  }, [bridge, restore])

  const tryAgain = useCallback(async () => {
    setRestoring(true)
    try {
      const session = await bridge.restore()
      setUnrestored(undefined)
      // Somebody may have signed in meanwhile.
      if (session && !useAppStore.getState().session) renew(session)
    } catch (reason) {
      setUnrestored((reason as Error).message)
    } finally {
      setRestoring(false)
    }
  }, [bridge])

  return { unrestored, restoring, tryAgain }
}

/** Signing in and out on the screens' side. `failure` tells what went wrong with the last sign-out. */
export const useSignInAndOut = (bridge: SessionBridge) => {
  const [failure, setFailure] = useState<string>()
  const [signingOut, setSigningOut] = useState(false)
  const signIns = useRef(0)

  const signedIn = useCallback((session: RendererSession) => {
    signIns.current++
    setFailure(undefined)
    setSigningOut(false)
    navigate('/', { replace: true })
    useAppStore.getState().setSession(session)
    useAppStore.getState().setConnection('connecting')
  }, [])

  const signOut = useCallback(async () => {
    const before = signIns.current
    let problem: string | undefined
    setSigningOut(true)
    try {
      await bridge.logout()
    } catch (reason) {
      problem = `You are signed out, but this computer may still hold your sign-in. ${(reason as Error).message}`
    }
    // The session may have expired meanwhile, and somebody may have signed in again.
    if (signIns.current !== before) return
    leave('offline')
    setSigningOut(false)
    setFailure(problem)
  }, [bridge])

  return { signedIn, signOut, signingOut, failure }
}
