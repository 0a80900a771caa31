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
  const control = desktopBridge()?.computerControl
  const { pathname } = useLocation()
  const [request, setRequest] = useState<ConsentRequest | null>(null)
  const lastPress = useRef<AnswerPress | null>(null)
  useEffect(() => control?.onConsentRequested(setRequest), [control])
  if (!control || !request || isChatPath(pathname)) return null
  const { id } = request
  const decide = async (decision: ConsentDecision) => {
    await control.respondConsent({ id, decision })
    setRequest(current => (current?.id === id ? null : current))
  }
  return <Consent key={id} request={request} lastPress={lastPress} onDecide={decide} />
}
