import { type RendererApiRequest, UNSUPPORTED_REQUEST } from '../../../shared/api-request.ts'
import { isRecord, read, z } from '../../../shared/checks.ts'
import { policyByPath, type RendererApiEntry } from '../../../shared/endpoint-policy.ts'
import { bodies } from './bodies.ts'
import { parameters } from './parameters.ts'

const record = z.custom<Record<string, unknown>>(isRecord)

const requestShape = z.discriminatedUnion('method', [
  z.strictObject({ method: z.literal('GET'), path: z.string(), params: record.optional() }),
  z.strictObject({ method: z.literal('POST'), path: z.string(), body: record }),
])

export const requestEntry = ({ method, path }: RendererApiRequest): RendererApiEntry => {
  const entry = policyByPath.get(path)
  if (entry?.method !== method) throw new Error(UNSUPPORTED_REQUEST)
  return entry
}

/** The request names an endpoint that the screens may use and carries what that endpoint takes, and nothing else. */
export function assertRendererApiRequest(value: unknown): asserts value is RendererApiRequest {
  const request = read(requestShape, value, UNSUPPORTED_REQUEST)
  const entry = requestEntry(request)
  if (request.method === 'GET' && entry.method === 'GET')
    read(parameters[entry.endpoint], request.params ?? {}, UNSUPPORTED_REQUEST)
  if (request.method === 'POST' && entry.method === 'POST')
    read(bodies[entry.endpoint], request.body, UNSUPPORTED_REQUEST)
}
