import { type Fields, fields, trimmed } from '../../shared/checks.ts'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import type { ApiRequest } from './erpnext-site.ts'

/** So many of one name are looked at more closely. */
const MOST_NAMESAKES = 5

/** What a new customer or supplier is to hold; null for any other request. */
export const newContact = ({ method, path, body }: ApiRequest): Fields | null => {
  if (method !== 'POST' || path !== desktopApiPath('save_business_contact')) return null
  const { name, payload } = fields(body)
  const contact = fields(payload)
  return trimmed(name) || trimmed(contact.name) ? null : contact
}

/** A contact that holds all of it, in the form in which a saved one is answered. */
export const findContact = async (
  ask: (request: ApiRequest) => Promise<unknown>,
  { kind, ...wanted }: Fields,
): Promise<{ id: string } | null> => {
  const get = async (endpoint: 'contact_list' | 'business_contact_form', params: Fields) =>
    fields(await ask({ method: 'GET', path: desktopApiPath(endpoint), params }))
  const name = trimmed(wanted.displayName)
  const { records } = await get('contact_list', { kind, search: name.slice(0, 140), page: 1, page_size: 100 })
  const namesakes = (Array.isArray(records) ? records : []).map(fields).filter(row => trimmed(row.name) === name)
  for (const { id } of namesakes.slice(0, MOST_NAMESAKES)) {
    if (typeof id !== 'string') continue
    const form = await get('business_contact_form', { kind, name: id })
    if (Object.entries(wanted).every(([field, value]) => !trimmed(value) || trimmed(form[field]) === trimmed(value)))
      return { id }
  }
  return null
}
