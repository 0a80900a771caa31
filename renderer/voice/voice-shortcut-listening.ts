import { useEffect, useEffectEvent, useRef } from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'

/** Begins a conversation for each press of the global shortcut, once, and as soon as the page is ready for it. */
export const useVoiceShortcutListening = ({
  bridge,
  session,
  ready,
  start,
}: {
  /** Null in builds without conversations by voice. */
  bridge: OrvantaBridge['voiceShortcut'] | null
  /** Names the signed-in session; null without one. */
  session: string | null
  ready: boolean
  start: (requestId: string) => void
}): void => {
  const answered = useRef<string | null>(null)
  const begin = useEffectEvent(start)
  useEffect(() => {
    if (!bridge || session === null || !ready) return
    let isCurrent = true
    const look = async () => {
      const request = await bridge.pending().catch(() => null)
      if (!isCurrent || !request || request.requestId === answered.current) return
      answered.current = request.requestId
      begin(request.requestId)
    }
    const stop = bridge.onRequested(() => void look())
    void look()
    return () => {
      isCurrent = false
      stop()
    }
  }, [bridge, session, ready])
}
