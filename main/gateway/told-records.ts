import { type Fields, fields } from '../../shared/checks.ts'
import { type GetEndpoint, policyByPath } from '../../shared/endpoint-policy.ts'
import type { Asks, Gives } from '../../shared/requests/index.ts'
import type { ApiRequest } from './api-request.ts'

type Domain = 'sales' | 'expenses'
type Told = readonly [domain: Domain, id: unknown]
type Reader<E extends GetEndpoint> = (answer: Gives<E>, asked: Asks<E>) => readonly Told[]

/** What the lists call them. */
const domains = new Map<unknown, Domain>([
  ['sales', 'sales'],
  ['sale', 'sales'],
  ['invoices', 'sales'],
  ['expenses', 'expenses'],
  ['expense', 'expenses'],
])

const told = (kind: unknown, id: unknown): Told[] => {
  const domain = domains.get(kind)
  return domain ? [[domain, id]] : []
}

const readers: { [E in GetEndpoint]?: Reader<E> } = {
  dashboard: ({ recentTransactions }) => recentTransactions.flatMap(({ type, id }) => told(type, id)),
  dashboard_activity: ({ records }) => records.flatMap(({ type, id }) => told(type, id)),
  global_search: found => found.flatMap(({ domain, id }) => told(domain, id)),
  list_records: ({ records }, { domain }) => records.flatMap(({ id }) => told(domain, id)),
  record_detail: ({ id }, { domain }) => told(domain, id),
  record_performance(answer) {
    const { recent_documents: documents } = fields(answer)
    return Array.isArray(documents) ? documents.flatMap(({ resource, id }: Fields) => told(resource, id)) : []
  },
}

/**
 * The sales and expenses that whoever reads this answer knows from then on: an equal one is another one. Not so contacts
 * and products: where everything is equal, it is the same one.
 */
export const toldRecords = ({ path, params }: ApiRequest, answer: unknown): readonly Told[] => {
  const endpoint = policyByPath.get(path)?.endpoint as GetEndpoint | undefined
  const read = endpoint && (readers[endpoint] as Reader<GetEndpoint> | undefined)
  return read?.(answer as never, fields(params) as never) ?? []
}
