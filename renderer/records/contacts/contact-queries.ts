// What the screens of contacts read and write. A change of customers or contacts makes all of it stale.

import { queryOptions } from '@tanstack/react-query'
import type { ContactKind } from '../../../shared/contact-access.ts'
import type { ContactSummary } from '../../../shared/records.ts'
import { useEndlessRecords } from '../../record-frame/index.ts'
import { readBusiness, useAppStore, writeBusiness } from '../../shell/index.ts'
import type { BusinessContactPayload } from './contact-form.ts'

/** An older server tells only whether a supplier is disabled. */
export const isArchived = ({ archived, disabled }: ContactSummary): boolean | undefined => archived ?? disabled

/** One answer for both kinds, which the list and the composer share. */
export const contactOptionsQuery = queryOptions({
  queryKey: ['business-contact-options'],
  queryFn: () => readBusiness('business_contact_options', {}),
  staleTime: 5 * 60_000,
})

export const contactFormQuery = (kind: ContactKind, id: string) =>
  queryOptions({
    queryKey: ['business-contact-form', kind, id],
    queryFn: () => readBusiness('business_contact_form', { kind, name: id }),
  })

/** Of the global filters only the company narrows contacts down. */
export const useContacts = (kind: ContactKind, search: string, archived: boolean) => {
  const company = useAppStore(state => state.filters.company)
  return useEndlessRecords({
    endpoint: 'contact_list',
    params: { kind, search, ...(company && { company }), ...(archived && { archived }) },
    pageSize: 12,
  })
}

/** `name` is the id of a stored contact. */
export const saveContact = (payload: BusinessContactPayload, name: string | undefined) =>
  writeBusiness('save_business_contact', { ...(name !== undefined && { name }), payload })
