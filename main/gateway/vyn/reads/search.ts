/*
 * Sends the user's words to the service's search and flattens the grouped answer into one list of
 * hits, in the order received. Each hit's native type is translated into the desktop's domain and
 * doctype.
 */
import { fields } from '../../../../shared/checks.ts'
import type { RecordDomain } from '../../../../shared/records.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { firstText, items, text } from '../readers.ts'

/**
 * Two native types may share one target: `sale` and `invoice` both open as a Sales Invoice.
 */
const kinds = new Map<string, [domain: RecordDomain, doctype: string]>([
  ['customer', ['contacts', 'Customer']],
  ['supplier', ['contacts', 'Supplier']],
  ['product', ['inventory', 'Item']],
  ['sale', ['sales', 'Sales Invoice']],
  ['invoice', ['sales', 'Sales Invoice']],
  ['purchase', ['purchases', 'Purchase Invoice']],
  ['expense', ['expenses', 'Expense Claim']],
  ['payment', ['wallet', 'Payment Entry']],
  ['project', ['projects', 'Project']],
])

export const globalSearch: EndpointHandler<'global_search'> = async (vyn, values) => {
  const answer = fields(await vyn.send('GET', '/search', { params: { q: text(values.query), limit: 20 } }))
  return items(answer.groups)
    .flatMap(group => items(fields(group).items))
    .flatMap(found => {
      const item = fields(found)
      const id = text(item.id)
      const kind = kinds.get(text(item.type))
      // Drops hits of unlisted types and ids that aren't plain positive integers: "12" passes,
      // "0", "012" and "a1" don't.
      if (!kind || !/^[1-9]\d*$/.test(id)) return []
      const [domain, doctype] = kind
      const title = text(item.title) || `${doctype} ${id}`
      return { id, domain, doctype, title, subtitle: firstText(item.subtitle, item.reference) }
    })
}
