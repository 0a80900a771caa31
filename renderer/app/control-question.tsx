import { useEffect, useRef, useState } from 'react'
import type { ConsentRequest } from '../../shared/computer-control/records.ts'
import type { ConsentDecision } from '../../shared/computer-control/tools.ts'
import type { AnswerPress } from '../computer-control/index.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { isChatPath, lazyPage, useLocation } from '../shell/index.ts'

const Consent = lazyPage(
  async () => (await import('./control-consent.ts')).VynAiComputerControlConsent,
  () => null,
)

/** Wherever the person is, the assistant's question about this computer finds them. The chat's page asks by itself. */
export const ControlQuestion = () => {
  const control = desktopBridge().computerControl
  const { pathname } = useLocation()
  const [request, setRequest] = useState<ConsentRequest | null>(null)
  const lastPress = useRef<AnswerPress | null>(null)
  useEffect(() => {
    if (!control) return
    // What is told is newer than the answer to the question what waits already.
    let isTold = false
    const stop = control.onConsentRequested(asked => {
      isTold = true
      setRequest(asked)
    })
    control.status().then(
      ({ consent }) => {
        if (!isTold) setRequest(consent)
      },
      () => undefined, // The strip above the screen asks as well.
    )
    return stop
  }, [control])
  if (!control || !request || isChatPath(pathname)) return null
  const { id } = request
  const decide = async (decision: ConsentDecision) => {
    await control.respondConsent({ id, decision })
    setRequest(current => (current?.id === id ? null : current))
  }
  return <Consent key={id} request={request} lastPress={lastPress} onDecide={decide} />
}
