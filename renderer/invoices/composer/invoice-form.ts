// What the composer holds while an invoice is written, and how it changes. All of it is gone once the page is left.

import { compact } from '../../../shared/plain-checks.ts'
import {
  type ChangedInvoicePayload,
  type InvoiceCustomer,
  type InvoiceOptions,
  invoiceFields,
  type SalesInvoiceDraft,
} from '../../../shared/requests/invoices.ts'
import { twoCalendarYearsAfter } from '../../../shared/requests/periods.ts'
import { fits } from '../../../shared/requests/shapes.ts'
import type { Backend, RendererSession, SessionWarehouse } from '../../../shared/session.ts'
import {
  type EnteredAside,
  exchangeEntered,
  haveSameCurrency,
  isoDay,
  resolveWarehouseScope,
  type ScopeOption,
  type WorkspaceFilters,
  warehouseScopeOptions,
  warehouseScopeValue,
} from '../../shell/index.ts'
import { blockedLines, type InvoiceDraftLine, moveLines, sentLine } from './draft-lines.ts'

export type { InvoiceCustomer, SalesInvoiceDraft }
export type TaxTemplate = InvoiceOptions['taxTemplates'][number]

/** What one company offers at one location. */
export interface SalesInvoiceOptions extends InvoiceOptions {
  /** The location that was asked for; empty for none. */
  requestedWarehouse: string
  /** What customers were searched for; empty for all of them. */
  requestedCustomers: string
  /** What products were searched for; empty for all of them. */
  requestedItems: string
}

export interface InvoiceForm {
  /** Of a new invoice: the day that it was dated by itself. */
  today?: string
  /** Of a new invoice: its company and location are those in view. Nobody has chosen them for it. */
  inView?: boolean
  company: string
  /** A location's scope value; empty for none. */
  location: string
  customer: InvoiceCustomer | null
  postingDate: string
  dueDate: string
  /** The due date that was chosen, while a later invoice date stands in its place. */
  chosenDueDate?: string
  reference: string
  taxTemplate: string
  discountPercentage: number
  remarks: string
  lines: InvoiceDraftLine[]
  /** Those that were priced in other currencies. */
  linesAside?: EnteredAside<InvoiceDraftLine[]>
  /** Lines were put aside and none has come in their place, and nobody has taken note of it. */
  linesDropped?: boolean
  /** The id of the customer to choose, or to keep, as soon as the options have it; empty for none. */
  awaitedCustomer: string
  /** The awaited one, whom this company doesn't have: another company may. */
  missedCustomer?: string
  /** The company whose usual tax template was filled in. Null: none is to be. */
  taxDefaultOf: string | null
  /** What was set for the companies that were chosen before, by their names: it means nothing to another one. */
  settingsAside?: ReadonlyMap<string, Pick<InvoiceForm, 'location' | 'taxTemplate' | 'taxDefaultOf'>>
}

/** The session's locations of one company. */
const companyLocations = (session: RendererSession | null, company: string): SessionWarehouse[] =>
  session?.warehouses.filter(warehouse => warehouse.company === company) ?? []

export const newInvoice = (
  session: RendererSession | null,
  filters: WorkspaceFilters,
  awaitedCustomer = '',
): InvoiceForm => {
  const companies = session?.companies ?? []
  const company = (companies.find(({ name }) => name === filters.company) ?? companies[0])?.name ?? ''
  const backend = session?.backend
  const location = resolveWarehouseScope(filters.warehouse, companyLocations(session, company), backend)
  // The POS service never guesses another place: one that cannot be found is shown as unavailable.
  const unresolved = backend === 'vyn' ? (filters.warehouse ?? '') : ''
  const today = isoDay(new Date())
  return {
    today,
    inView: true,
    company,
    location: location ? warehouseScopeValue(location, backend) : unresolved,
    customer: null,
    postingDate: today,
    dueDate: today,
    reference: '',
    taxTemplate: '',
    discountPercentage: 0,
    remarks: '',
    lines: [],
    awaitedCustomer,
    taxDefaultOf: '',
  }
}

export const invoiceOfDraft = (draft: SalesInvoiceDraft): InvoiceForm => ({
  company: draft.company,
  location: draft.warehouse ?? '',
  customer: draft.customer,
  postingDate: draft.postingDate,
  dueDate: draft.dueDate,
  reference: draft.reference ?? '',
  taxTemplate: draft.taxesAndCharges ?? '',
  discountPercentage: draft.discountPercentage ?? 0,
  remarks: draft.remarks ?? '',
  lines: draft.items.map(line => ({ ...line, sourceKey: line.key })),
  awaitedCustomer: '',
  taxDefaultOf: null,
})

/** Whether the options are those of the form's company and location; an earlier one's may arrive late. */
export const isAnswerTo = (
  options: SalesInvoiceOptions | null | undefined,
  { company, location }: InvoiceForm,
): options is SalesInvoiceOptions => options?.company === company && options.requestedWarehouse === location

const usualTaxTemplate = (options: SalesInvoiceOptions | undefined): string =>
  options?.taxTemplates.find(({ isDefault }) => isDefault)?.name ?? ''

export const withLocation = (form: InvoiceForm, location: string): InvoiceForm => ({
  ...form,
  inView: false,
  location,
  lines: moveLines(form.lines, location),
})

/** Prices are no good in another currency: their lines go, and those that were priced in this one before come back. */
const exchangeLines = (form: InvoiceForm, company: string, companies: RendererSession['companies']): InvoiceForm => {
  if (haveSameCurrency(companies, form.company, company)) return form
  const before = { company: form.company, entered: form.lines }
  const { back: lines = [], aside } = exchangeEntered(companies, form.linesAside ?? [], before, company)
  const linesDropped = lines.length === 0 && aside.some(({ entered }) => entered.length > 0)
  return { ...form, lines, linesAside: aside, linesDropped }
}

/**
 * The next options fill in the other company's usual tax template, and tell whether it has the customer. One that was
 * chosen before has its own settings back.
 */
export const withCompany = (
  form: InvoiceForm,
  company: string,
  companies: RendererSession['companies'],
): InvoiceForm => {
  const { location, taxTemplate, taxDefaultOf, settingsAside } = form
  const settings = settingsAside?.get(company) ?? { location: '', taxTemplate: '', taxDefaultOf: '' }
  return {
    ...withLocation(exchangeLines(form, company, companies), settings.location),
    ...settings,
    company,
    settingsAside: new Map(settingsAside).set(form.company, { location, taxTemplate, taxDefaultOf }),
    awaitedCustomer: form.customer?.name || form.missedCustomer || form.awaitedCustomer,
    missedCustomer: undefined,
  }
}

/** For the company and location that are in view now, as if it had been begun there. */
export const withScopeInView = (
  form: InvoiceForm,
  session: RendererSession | null,
  filters: WorkspaceFilters,
): InvoiceForm => {
  const { company, location } = newInvoice(session, filters)
  const next = withLocation(withCompany(form, company, session?.companies ?? []), location)
  return { ...next, settingsAside: undefined, inView: true }
}

/**
 * The due date is never the earlier one. What was chosen comes back as soon as it may: on the way from January to last
 * December, a typed date lies in the December to come.
 */
export const withPostingDate = (form: InvoiceForm, postingDate: string): InvoiceForm => {
  const { chosenDueDate = form.dueDate } = form
  return chosenDueDate < postingDate
    ? { ...form, postingDate, dueDate: postingDate, chosenDueDate }
    : { ...form, postingDate, dueDate: chosenDueDate, chosenDueDate: undefined }
}

/** An invoice that nobody has begun to write is for the day on which somebody does. */
export const withToday = (form: InvoiceForm): InvoiceForm => {
  const today = isoDay(new Date())
  const { customer, lines, postingDate, reference, remarks } = form
  const isBegun = customer !== null || lines.length > 0 || postingDate !== form.today || reference + remarks !== ''
  if (isBegun || form.today === today) return form
  const dueDate = form.dueDate === form.today ? today : form.dueDate
  return withPostingDate({ ...form, today, dueDate }, today)
}

export const latestDueDate = ({ postingDate }: InvoiceForm): string | undefined =>
  postingDate === '' ? undefined : twoCalendarYearsAfter(postingDate)

export const isDueTooLate = (form: InvoiceForm): boolean => form.dueDate > (latestDueDate(form) ?? form.dueDate)

/** What has to be done before it can be saved; empty when nothing is missing. */
export const blockedReason = (form: InvoiceForm, isSearching: boolean): string => {
  if (form.company === '') return 'Choose a company to continue.'
  if (form.customer === null) return 'Choose a customer to continue.'
  if (form.postingDate === '') return 'Enter the invoice date to continue.'
  if (form.dueDate < form.postingDate) return 'Enter a due date that isn’t before the invoice date.'
  if (isDueTooLate(form)) return 'Choose an earlier due date to continue.'
  if (!fits(invoiceFields.discountPercentage, form.discountPercentage)) return 'Correct the marked number to continue.'
  if (!fits(invoiceFields.reference, form.reference)) return 'Shorten the reference to continue.'
  if (!fits(invoiceFields.remarks, form.remarks)) return 'Shorten the invoice notes to continue.'
  const blocked = blockedLines(form.lines)
  // The product that is missing may be among them.
  return isSearching && (blocked === '' || form.lines.length === 0) ? 'Searching for a product…' : blocked
}

/** The company, the location and the dates stay. */
export const cleared = (form: InvoiceForm, options: SalesInvoiceOptions | undefined): InvoiceForm => ({
  ...form,
  customer: null,
  awaitedCustomer: '',
  missedCustomer: undefined,
  lines: [],
  linesAside: [],
  linesDropped: false,
  settingsAside: undefined,
  reference: '',
  remarks: '',
  discountPercentage: 0,
  taxTemplate: usualTaxTemplate(options),
})

/**
 * The form after options for it have arrived; the same one when they change nothing. Only those of a search for the
 * awaited customer, `isSought`, can tell that the company has none such.
 */
export const withOptions = (
  form: InvoiceForm,
  options: SalesInvoiceOptions,
  backend: Backend | undefined,
  isSought: boolean,
): InvoiceForm => {
  let next = form
  if (form.location !== '') {
    const found = resolveWarehouseScope(form.location, options.warehouses, backend)
    const location = found ? warehouseScopeValue(found, backend) : ''
    if (location !== form.location && (found || backend !== 'vyn')) {
      next = { ...withLocation(next, location), inView: form.inView }
    }
  }
  if (next.taxDefaultOf !== null && next.taxDefaultOf !== options.company) {
    next = { ...next, taxDefaultOf: options.company, taxTemplate: usualTaxTemplate(options) }
  }
  if (next.awaitedCustomer !== '') {
    const found = options.customers.find(({ name }) => name === form.awaitedCustomer)
    const customer = found ?? (next.customer?.name === form.awaitedCustomer ? null : next.customer)
    const missedCustomer = customer ? undefined : form.awaitedCustomer
    if (found || isSought) next = { ...next, awaitedCustomer: '', customer, missedCustomer }
  }
  return next
}

/** A POS location that the account or the service no longer has. The invoice waits until another one is chosen. */
export const isLocationLost = (
  { company, location }: InvoiceForm,
  session: RendererSession | null,
  options: SalesInvoiceOptions | undefined,
): boolean =>
  session?.backend === 'vyn' &&
  location !== '' &&
  [companyLocations(session, company), ...(options ? [options.warehouses] : [])].some(
    places => !resolveWarehouseScope(location, places, 'vyn'),
  )

export const locationChoices = (
  { company, location }: InvoiceForm,
  session: RendererSession | null,
  options: SalesInvoiceOptions | undefined,
): ScopeOption[] => {
  const backend = session?.backend
  const offered = options?.warehouses ?? companyLocations(session, company)
  const permitted =
    backend === 'vyn'
      ? offered.filter(one =>
          resolveWarehouseScope(warehouseScopeValue(one, backend), session?.warehouses ?? [], backend),
        )
      : offered
  const choices = warehouseScopeOptions(permitted, backend)
  const isKnown = location === '' || choices.some(({ value }) => value === location)
  return [
    { value: '', label: 'No location selected' },
    ...(isKnown ? [] : [{ value: location, label: 'Unavailable location' }]),
    ...choices,
  ]
}

export const sentInvoice = (form: InvoiceForm, isUpdate: boolean): ChangedInvoicePayload =>
  compact({
    company: form.company,
    warehouse: form.location || undefined,
    customer: form.customer?.name ?? '',
    postingDate: form.postingDate,
    dueDate: form.dueDate,
    reference: form.reference,
    taxesAndCharges: form.taxTemplate || undefined,
    discountPercentage: form.discountPercentage,
    remarks: form.remarks,
    updateStock: false,
    items: form.lines.map(line => sentLine(line, form.location, isUpdate)),
  })
