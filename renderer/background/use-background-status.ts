import { useEffect, useState } from 'react'
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { BackgroundAiStatus } from '../../shared/background-ai.ts'

/** The status as the main process tells it, whoever changes it. Null until it is known. */
export const useBackgroundStatus = (service: OrvantaBridge['backgroundAi']) => {
  const [status, setStatus] = useState<BackgroundAiStatus | null>(null)
  const [failed, setFailed] = useState(false)

  useEffect(() => {
    let isShown = true
    let told = false
    const stop = service.onStatus(next => {
      told = true
      setStatus(next)
    })
    service.status().then(
      found => {
        // What was told meanwhile is newer.
        if (isShown && !told) setStatus(found)
      },
      () => {
        if (isShown) setFailed(true)
      },
    )
    return () => {
      isShown = false
      stop()
    }
  }, [service])

  return { status, setStatus, failed }
}
