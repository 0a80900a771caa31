import { desktopApiPath, type GetEndpoint, type PostEndpoint } from '../../shared/endpoint-policy.ts'
import { desktopBridge } from '../desktop-bridge.ts'

/** Reads one of the business endpoints. What a workspace answers comes as it is: nothing has checked its shape. */
export const readBusiness = async <Answer>(endpoint: GetEndpoint, params: Record<string, unknown>): Promise<Answer> => {
  return (await desktopBridge().api({ method: 'GET', path: desktopApiPath(endpoint), params })) as Answer
}

/** Changes something through one of them. */
export const writeBusiness = async <Answer>(endpoint: PostEndpoint, body: Record<string, unknown>): Promise<Answer> =>
  (await desktopBridge().api({ method: 'POST', path: desktopApiPath(endpoint), body })) as Answer
