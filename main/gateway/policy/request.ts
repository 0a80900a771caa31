/*
 * Refuses a request unless its form, its endpoint and what it carries are all known. The form is
 * read first, since its method and path pick the policy entry, whose endpoint in turn picks the
 * shape for the values. The refusals share one message and keep the broken rule as their cause.
 */
import { type RendererApiRequest, UNSUPPORTED_REQUEST } from '../../../shared/api-request.ts'
import { isRecord, isUuid, z } from '../../../shared/checks.ts'
import { policyByPath, type RendererApiEntry } from '../../../shared/endpoint-policy.ts'
import { businessRequests } from '../../../shared/requests/index.ts'
import { Misfit, type Shape } from '../../../shared/requests/shapes.ts'

const record = z.custom<Record<string, unknown>>(isRecord)

const requestShape = z.discriminatedUnion('method', [
  z.strictObject({
    method: z.literal('GET'),
    path: z.string(),
    params: record.optional(),
    anew: z.boolean().optional(),
  }),
  z.strictObject({
    method: z.literal('POST'),
    path: z.string(),
    body: record,
    formKey: z.custom<string>(isUuid).optional(),
  }),
])

export const requestEntry = ({ method, path }: RendererApiRequest): RendererApiEntry => {
  const entry = policyByPath.get(path)
  // An unknown path gives undefined and fails the same comparison as a wrong method.
  if (entry?.method !== method) throw refusal(new Misfit('a known endpoint'))
  return entry
}

/** One sentence for the user, whatever the rule. The rule is the failure's cause. */
const refusal = (cause: unknown) => new Error(UNSUPPORTED_REQUEST, { cause })

export const assertFits = (what: string, shape: Shape, value: unknown): void => {
  try {
    shape.read(value)
  } catch (failure) {
    throw refusal(Misfit.in(what, failure))
  }
}

/** The request names an endpoint that the screens may use and carries what that endpoint takes, and nothing else. */
export function assertRendererApiRequest(value: unknown): asserts value is RendererApiRequest {
  const { data: request } = requestShape.safeParse(value)
  if (!request) throw refusal(new Misfit('a request'))
  const { endpoint } = requestEntry(request)
  // A GET without params is read as an empty object, so a missing required parameter is refused by
  // the endpoint's own shape.
  assertFits(
    endpoint,
    businessRequests[endpoint].asks,
    request.method === 'GET' ? (request.params ?? {}) : request.body,
  )
}
