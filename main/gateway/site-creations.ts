import { type Fields, fields, trimmed } from '../../shared/checks.ts'
import { desktopApiPath, type GetEndpoint, type PostEndpoint } from '../../shared/endpoint-policy.ts'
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
    list: ['contact_list', { kind, search: name.slice(0, 140), ...page }],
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

/** Whether what was saved holds all that was wanted. The site rounds amounts, and tells more of whom it knows by name. */
const holds = (saved: unknown, wanted: unknown): boolean => {
  if (wanted === undefined || wanted === null || wanted === '') return true
  if (typeof wanted === 'number') return Math.abs(Number(saved ?? 0) - wanted) < 0.01
  if (typeof wanted === 'string')
    return trimmed(typeof saved === 'object' ? fields(saved).name : saved) === wanted.trim()
  if (Array.isArray(wanted))
    return Array.isArray(saved) && saved.length === wanted.length && wanted.every((each, at) => holds(saved[at], each))
  if (typeof wanted === 'object')
    return Object.entries(wanted).every(([key, value]) => holds(fields(saved)[key], value))
  return Boolean(saved) === wanted
}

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
    if (holds({ ...saved, country }, wanted)) return { id }
  }
  return null
}
