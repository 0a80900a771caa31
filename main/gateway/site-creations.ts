import { beginning, type Fields, fields, trimmed } from '../../shared/checks.ts'
import { desktopApiPath, type GetEndpoint, type PostEndpoint } from '../../shared/endpoint-policy.ts'
import { search } from '../../shared/requests/common.ts'
import { holds } from '../../shared/same-values.ts'
import type { ApiRequest } from './api-request.ts'

const LOOK_TIMEOUT = 5_000

/** A record that a workspace is asked to make. */
export interface WantedRecord {
  kind: string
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
  (wanted: Fields): WantedRecord => {
    const { company, postingDate: day } = wanted
    return {
      kind: domain,
      wanted,
      list: ['list_records', { domain, company, preset: 'custom', from: day, to: day, ...page }],
      isAlike: ({ status }) => trimmed(status).toLowerCase() === 'draft',
      form: [form, {}],
    }
  }

const contact = ({ kind, ...wanted }: Fields): WantedRecord | null => {
  const name = trimmed(wanted.displayName)
  if (trimmed(wanted.name)) return null
  return {
    kind: trimmed(kind),
    wanted,
    list: ['contact_list', { kind, search: beginning(name, search.maximum), ...page }],
    isAlike: row => trimmed(row.name) === name,
    form: ['business_contact_form', { kind }],
  }
}

const creations: Partial<Record<PostEndpoint, (payload: Fields) => WantedRecord | null>> = {
  save_business_contact: contact,
  create_sales_invoice: draftOf('sales', 'sales_invoice_draft'),
  create_expense_claim: draftOf('expenses', 'expense_claim_form'),
  // No two products have one code.
  save_product: () => null,
}

const creatorOf = ({ method, path, body }: ApiRequest) => {
  // What changes a record names it.
  if (method !== 'POST' || trimmed(fields(body).name)) return undefined
  return Object.entries(creations).find(([endpoint]) => path === desktopApiPath(endpoint))?.[1]
}

export const isCreation = (request: ApiRequest): boolean => creatorOf(request) !== undefined

/** What the request makes; null when it makes nothing, or nothing that could be made twice unseen. */
export const creationOf = (request: ApiRequest): WantedRecord | null =>
  creatorOf(request)?.(fields(fields(request.body).payload)) ?? null

const deletions: Partial<Record<PostEndpoint, (body: Fields) => unknown>> = {
  delete_business_contact: ({ kind }) => kind,
  delete_sales_invoice: () => 'sales',
  delete_expense_claim: () => 'expenses',
}

/** Of a record of that kind. */
export const addressOf = (kind: unknown, id: unknown): string => `${kind}/${id}`

/** The address of the record that the request deletes; null when it deletes none that could be made twice unseen. */
export const deletedBy = ({ path, body }: ApiRequest): string | null => {
  const kindOf = Object.entries(deletions).find(([endpoint]) => path === desktopApiPath(endpoint))?.[1]
  return kindOf ? addressOf(kindOf(fields(body)), fields(body).name) : null
}

/** A site gives what was left out a usual value. */
const isOpen = (wanted: unknown): boolean => wanted === undefined || wanted === null || wanted === ''

type Ask = (request: ApiRequest) => Promise<unknown>

const read = async (ask: Ask, [endpoint, params]: [GetEndpoint, Fields], timeout?: number) =>
  fields(await ask({ method: 'GET', path: desktopApiPath(endpoint), params, timeout }))

const listed = async (ask: Ask, { list }: WantedRecord, timeout?: number): Promise<Fields[]> => {
  const { records } = await read(ask, list, timeout)
  return (Array.isArray(records) ? records : []).map(fields)
}

/** The ids of what is there before the record is made, however alike it is. */
export const listedBefore = async (ask: Ask, creation: WantedRecord): Promise<ReadonlySet<unknown>> => {
  try {
    return new Set((await listed(ask, creation, LOOK_TIMEOUT)).map(({ id }) => id))
  } catch {
    // The save doesn't wait for it. Should its answer get lost too, an equal record is most likely the one it made.
    return new Set()
  }
}

/** The record, if the workspace has made it. It is none that `isKnown` already. */
export const findCreated = async (
  ask: Ask,
  creation: WantedRecord,
  isKnown: (id: unknown) => boolean,
): Promise<{ id: string } | null> => {
  const { wanted, isAlike, form } = creation
  const alike = (await listed(ask, creation)).filter(row => isAlike(row) && !isKnown(row.id))
  for (const { id } of alike) {
    if (typeof id !== 'string') continue
    const saved = await read(ask, [form[0], { ...form[1], name: id }])
    // A country alone makes no address: the site may not have kept it.
    const country = trimmed(saved.country) || wanted.country
    if (holds({ ...saved, country }, wanted, isOpen)) return { id }
  }
  return null
}
