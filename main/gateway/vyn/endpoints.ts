/*
 * Leads a desktop API request to the function that answers it. Each area builds a table from
 * endpoint names to handlers with `reads` and `writes`, or to refusals with `refuses`, and such
 * tables can be spread into one. `dispatch` takes the name from the path, looks it up and either
 * calls the handler or throws a `VynCapabilityError` that says why not.
 */
import { fields } from '../../../shared/checks.ts'
import { DESKTOP_API_PREFIX, type GetEndpoint, type PostEndpoint } from '../../../shared/endpoint-policy.ts'
import type { Asks, Gives } from '../../../shared/requests/index.ts'
import type { ApiRequest } from '../api-request.ts'
import { VynCapabilityError } from '../errors.ts'
import type { VynTransport } from './transport.ts'

/** Answers one desktop endpoint from the POS service. The policy has checked the `values`. */
export type EndpointHandler<E extends GetEndpoint | PostEndpoint> = (
  vyn: VynTransport,
  values: Asks<E>,
  request: ApiRequest,
) => Promise<Gives<E>>

interface Answered {
  method: ApiRequest['method']
  /** Each takes the values of its own endpoint. */
  answer: (vyn: VynTransport, values: never, request: ApiRequest) => Promise<unknown>
}

interface Refused {
  operation: string
  reason: string
}

export type Endpoints = Record<string, Answered | Refused>

/**
 * Ties each key to the handler type of that same endpoint, so a handler entered under another's
 * name fails the type check wherever their values or answers don't fit.
 */
type Handlers<E extends GetEndpoint | PostEndpoint> = { [K in E]?: EndpointHandler<K> }

const answered = (method: ApiRequest['method'], handlers: Record<string, Answered['answer']>): Endpoints =>
  Object.fromEntries(Object.entries(handlers).map(([name, answer]) => [name, { method, answer }]))

export const reads = (handlers: Handlers<GetEndpoint>): Endpoints => answered('GET', { ...handlers })
export const writes = (handlers: Handlers<PostEndpoint>): Endpoints => answered('POST', { ...handlers })

/** Endpoints that the service has no faithful equivalent for. */
export const refuses = (operation: string, reason: string, ...names: string[]): Endpoints =>
  Object.fromEntries(names.map(name => [name, { operation, reason }]))

/**
 * What follows the prefix must be a bare name: 'product_form' passes, while 'product_form/7' and
 * 'product_form?id=7' are refused.
 */
const endpointName = (path: string): string => {
  const name = path.startsWith(DESKTOP_API_PREFIX) ? path.slice(DESKTOP_API_PREFIX.length) : ''
  if (name === '' || /[/?]/.test(name))
    throw new VynCapabilityError('this API route', 'it is not part of the Vyn desktop mapping')
  return name
}

export const dispatch = async (endpoints: Endpoints, vyn: VynTransport, request: ApiRequest): Promise<unknown> => {
  const name = endpointName(request.path)
  // Looks at the table's own entries alone. Otherwise a name like 'constructor' would find what
  // objects inherit and be taken for an endpoint.
  const endpoint = Object.hasOwn(endpoints, name) ? endpoints[name] : undefined
  if (!endpoint) throw new VynCapabilityError(name, 'there is no native Vyn mapping for this desktop operation')
  if ('reason' in endpoint) throw new VynCapabilityError(endpoint.operation, endpoint.reason)
  const { method, answer } = endpoint
  if (request.method !== method) throw new VynCapabilityError(name, `Vyn requires ${method} for this operation`)
  // The table has lost the link between a name and its values, so the cast to `never` is what lets
  // one call fit handlers of different types.
  return answer(vyn, fields(method === 'GET' ? request.params : request.body) as never, request)
}
