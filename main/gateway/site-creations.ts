import { beginning, type Fields, fields, trimmed } from '../../shared/checks.ts'
import { desktopApiPath, type GetEndpoint, type PostEndpoint } from '../../shared/endpoint-policy.ts'
import { search } from '../../shared/requests/common.ts'
import { holds } from '../../shared/same-values.ts'
import type { ApiRequest } from './erpnext-site.ts'

/** So many records that could be it are looked at more closely, the newest first. */
const MOST_ALIKE = 5

/** A record that a workspace is asked to make. */
export interface Creation {
  wanted: Fields
  /** Lists what could be it. */
  list: [endpoint: GetEndpoint, params: Fields]
  isAlike(row: Fields): boolean
  /** Reads one of them as it was saved. */
  form: [endpoint: GetEndpoint, params: Fields]
}

const page = { page: 1, page_size: 100 }

const draftOf =
  (domain: string, form: GetEndpoint) =>
  (wanted: Fields): Creation => {
    const { company, postingDate: day } = wanted
    return {
      wanted,
      list: ['list_records', { domain, company, preset: 'custom', from: day, to: day, ...page }],
      isAlike: ({ status }) => trimmed(status).toLowerCase() === 'draft',
      form: [form, {}],
    }
  }

const contact = ({ kind, ...wanted }: Fields): Creation | null => {
  const name = trimmed(wanted.displayName)
  if (trimmed(wanted.name)) return null
  return {
    wanted,
    list: ['contact_list', { kind, search: beginning(name, search.maximum), ...page }],
    isAlike: row => trimmed(row.name) === name,
    form: ['business_contact_form', { kind }],
  }
}

const creations: Partial<Record<PostEndpoint, (payload: Fields) => Creation | null>> = {
  save_business_contact: contact,
  create_sales_invoice: draftOf('sales', 'sales_invoice_draft'),
  create_expense_claim: draftOf('expenses', 'expense_claim_form'),
}

/** What the request makes; null when it makes nothing, or nothing that could be made twice unseen. */
export const creationOf = ({ method, path, body }: ApiRequest): Creation | null => {
  const { name, payload } = fields(body)
  if (method !== 'POST' || trimmed(name)) return null
  const found = Object.entries(creations).find(([endpoint]) => path === desktopApiPath(endpoint))
  return found?.[1](fields(payload)) ?? null
}

/** A site gives what was left out a usual value. */
const isOpen = (wanted: unknown): boolean => wanted === undefined || wanted === null || wanted === ''

/** The record, if the workspace has made it. It is none of those that are `known` already. */
export const findCreated = async (
  ask: (request: ApiRequest) => Promise<unknown>,
  { wanted, list, isAlike, form }: Creation,
  known: ReadonlySet<unknown>,
): Promise<{ id: string } | null> => {
  const get = async (endpoint: GetEndpoint, params: Fields) =>
    fields(await ask({ method: 'GET', path: desktopApiPath(endpoint), params }))
  const { records } = await get(...list)
  const alike = (Array.isArray(records) ? records : []).map(fields).filter(row => isAlike(row) && !known.has(row.id))
  for (const { id } of alike.slice(0, MOST_ALIKE)) {
    if (typeof id !== 'string') continue
    const saved = await get(form[0], { ...form[1], name: id })
    // A country alone makes no address: the site may not have kept it.
    const country = trimmed(saved.country) || wanted.country
    if (holds({ ...saved, country }, wanted, isOpen)) return { id }
  }
  return null
}
