import { desktopApiPath, type GetEndpoint } from '../../shared/endpoint-policy.ts'
import { desktopBridge } from '../desktop-bridge.ts'

/** Reads one of the business endpoints. Their answers are checked where they enter the main process. */
export const readBusiness = async <Answer>(endpoint: GetEndpoint, params: Record<string, unknown>): Promise<Answer> => {
  const bridge = desktopBridge()
  if (!bridge) throw new Error('Orvanta cannot reach your business.')
  return (await bridge.api({ method: 'GET', path: desktopApiPath(endpoint), params })) as Answer
}
