/*
 * Turns customers and suppliers of the service into the rows and details that screens show.
 * contactList fetches a page through the shared lists and maps it with contactSummary;
 * contactDetail maps one record that its caller has read. Both work for either kind, but only
 * suppliers get an archived state and archive actions. The name is the first text found among
 * business name, name and reference, and failing these the kind with the id, such as supplier 12.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import type { ContactKind } from '../../../../shared/contact-access.ts'
import type { ContactSummary, RecordDetail } from '../../../../shared/records.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { archiveActions, firstText, numeric, text } from '../readers.ts'
import { companyName } from '../scope.ts'
import { compactFields, field, NO_ACTIONS } from './fields.ts'
import { pageOf, pageParams } from './paging.ts'
import type { Source } from './source.ts'

const isActive = (record: Fields): boolean => text(record.status).toLowerCase() === 'active'

const contactSummary = (record: Fields, kind: ContactKind, currency: string): ContactSummary => {
  const id = text(record.id)
  const email = text(record.email)
  const phone = text(record.mobile)
  const taxId = text(record.tax_number)
  const { line_1, line_2, city, state, country } = fields(record.address)
  // Missing parts leave no stray commas: with only a city Hull and a country UK it reads Hull, UK.
  const address = [line_1, line_2, city, state, country].map(text).filter(Boolean).join(', ')
  const disabled = !isActive(record)
  return {
    id,
    kind,
    name: firstText(record.business_name, record.name, record.reference) || `${kind} ${id}`,
    ...(email ? { email } : {}),
    ...(phone ? { phone } : {}),
    ...(address ? { address } : {}),
    ...(taxId ? { taxId } : {}),
    balance: numeric(record.opening_balance),
    currency,
    disabled,
    ...(kind === 'supplier' ? { archived: disabled, actions: archiveActions(record) } : {}),
  }
}

export const contactList: EndpointHandler<'contact_list'> = async (vyn, values) => {
  const { kind } = values
  // Called for its refusal alone: a company outside the session throws before anything is fetched.
  // The result isn't needed.
  companyName(vyn.session, values.company)
  const paging = pageParams(values)
  const list = await vyn.lists.forPage(`/${kind}s`, values, {
    q: paging.search,
    archived: values.archived ? 1 : undefined,
  })
  // An empty list currency gives way to the session's, for the rows and the page alike.
  const currency = list.currency || vyn.session.currency
  return { ...pageOf(list.items, paging, record => contactSummary(record, kind, currency)), currency, kind }
}

export const contactDetail = ({ id, record, currency }: Source, kind: ContactKind): RecordDetail => {
  const address = fields(record.address)
  const supplier = kind === 'supplier'
  return {
    id,
    domain: 'contacts',
    doctype: supplier ? 'Supplier' : 'Customer',
    title: firstText(record.business_name, record.name, record.reference) || `${kind} ${id}`,
    status: text(record.status) || 'Active',
    currency,
    fields: compactFields([
      field('email_id', 'Email', record.email),
      field('mobile_no', 'Mobile', record.mobile),
      field('tax_id', 'Tax number', record.tax_number),
      field('address_line1', 'Address', address.line_1),
      field('city', 'City', address.city),
      field('country', 'Country', address.country),
      field('opening_balance', 'Opening balance', record.opening_balance, 'Currency', currency),
    ]),
    lineItems: [],
    metadata: { contactKind: kind, ...(supplier ? { archived: !isActive(record) } : {}) },
    actions: { ...NO_ACTIONS, ...(supplier ? archiveActions(record) : {}) },
  }
}
