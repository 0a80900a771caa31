/*
 * Gives the ERPNext endpoints their common ground: it reads a call's members, checks what the
 * account may see and turns names into records. `method` wraps each handler, builds a fresh `Args`
 * for the call and translates a business `Refusal` into a `SiteError`. The lookups take that
 * `Call`, or just its book, and throw at once, so a handler can use what they return without
 * checking again. `scopeOf` joins places, period and customers into the filter that the figures
 * are computed from. `Args` remembers what was read, so `end()` has to come after the last read.
 */
import { found } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { isDay } from '../../business/days.ts'
import type { Scope } from '../../business/figures.ts'
import type { CompanyBook, Contact, ContactKind, Document, Product, Variant } from '../../business/records.ts'
import { Refusal } from '../../business/writes/index.ts'
import {
  type Account,
  type ErpnextCall,
  type ErpnextMethod,
  may,
  type Permission,
  SiteError,
  siteForbidden,
  siteInvalid,
  siteNotFound,
  siteStale,
} from '../../contract.ts'
import { isRecord } from '../../secrets.ts'

/** The members of a call, read one by one; whatever is wrong is refused at once. */
export class Args {
  /**
   * Names that were sent with a value and not yet read. A null member never gets in here, so
   * `end()` lets it pass.
   */
  private readonly unread: Set<string>
  private readonly parts: Args[] = []

  constructor(private readonly values: Record<string, unknown>) {
    this.unread = new Set(Object.keys(values).filter(name => this.has(name)))
  }

  /**
   * Only the mark is removed, not the value, so a member may be read twice. `reportWindow` relies
   * on that when it calls `periodOf` after `scopeOf`.
   */
  private take(name: string): unknown {
    this.unread.delete(name)
    return this.values[name]
  }

  /** Call it when everything is read: a member that nobody has read is refused, here and in all inside. */
  end(): void {
    for (const name of this.unread) throw siteInvalid(`${name} is not known`)
    for (const part of this.parts) part.end()
  }

  has(name: string): boolean {
    return this.values[name] !== undefined && this.values[name] !== null
  }

  /**
   * Missing and null both give an empty text. The length is checked before trimming, so
   * surrounding spaces count towards the maximum.
   */
  text(name: string, maximum = 140): string {
    const value = this.take(name) ?? ''
    if (typeof value !== 'string' || value.length > maximum) throw siteInvalid(`${name} is not valid`)
    return value.trim()
  }

  /** A text of several lines that is kept as it is. */
  exact(name: string, maximum: number): string {
    // There is no fallback here: a missing member is refused, while an empty text that was sent is
    // accepted.
    const value = this.take(name)
    if (typeof value !== 'string' || value.length > maximum) throw siteInvalid(`${name} is not valid`)
    return value
  }

  /**
   * A text of nothing but spaces is refused too, since `text` has trimmed it to an empty one.
   */
  needed(name: string, maximum = 140): string {
    const value = this.text(name, maximum)
    if (value === '') throw siteInvalid(`${name} is required`)
    return value
  }

  /** Numbers come as texts in a query. */
  number(name: string, minimum = 0, maximum = 999_999_999_999_999): number {
    const given = this.take(name)
    // "12" becomes 12. A blank text stays a text and is refused below, because `Number('')` would
    // make it 0.
    const value = typeof given === 'string' && given.trim() !== '' ? Number(given) : given
    // Written as `!(value >= minimum)` so that NaN, which fails every comparison, is refused as
    // well.
    if (typeof value !== 'number' || !(value >= minimum) || value > maximum) throw siteInvalid(`${name} is not valid`)
    return value
  }

  /**
   * A missing member and an empty text count as false; a value outside both lists is refused
   * rather than guessed.
   */
  flag(name: string): boolean {
    const value = this.take(name)
    if (value === undefined || [false, 0, 'false', 'False', '0', ''].includes(value as string)) return false
    if ([true, 1, 'true', 'True', '1'].includes(value as string)) return true
    throw siteInvalid(`${name} is not valid`)
  }

  day(name: string): string {
    const value = this.take(name)
    if (!isDay(value)) throw siteInvalid(`${name} is not a valid date`)
    return value
  }

  inner(name: string): Args {
    return this.part(name, this.take(name))
  }

  /**
   * A missing list is an empty one. Each entry becomes an `Args` of its own, so `end()` also finds
   * unknown members inside entries.
   */
  list<T>(name: string, read: (one: Args) => T): T[] {
    const value = this.take(name) ?? []
    if (!Array.isArray(value)) throw siteInvalid(`${name} is not valid`)
    return value.map(one => read(this.part(name, one)))
  }

  private part(name: string, value: unknown): Args {
    if (!isRecord(value)) throw siteInvalid(`${name} is not valid`)
    const part = new Args(value)
    // Without this, `end()` would not reach the nested members.
    this.parts.push(part)
    return part
  }

  texts(name: string): string[] {
    const value = this.take(name)
    if (!Array.isArray(value) || value.some(one => typeof one !== 'string')) throw siteInvalid(`${name} is not valid`)
    return value
  }
}

export interface Call {
  book: Book
  args: Args
  account: Account
  siteUrl: string
  device: ErpnextCall['device']
  files: ErpnextCall['files']
}

/**
 * Turns the reason of a refusal into the matching site error. Reasons other than stale and linked
 * become an invalid request with the refusal's message.
 */
const refused = (refusal: Refusal): SiteError => {
  if (refusal.reason === 'stale') return siteStale()
  if (refusal.reason === 'linked') return new SiteError(417, 'LinkExistsError', refusal.message)
  return siteInvalid(refusal.message)
}

/**
 * `run` is not awaited: a refusal is translated only when it is thrown before `run` returns.
 */
export const method = (book: Book, http: 'GET' | 'POST', run: (call: Call) => unknown): ErpnextMethod => ({
  http,
  run({ args, account, siteUrl, device, files }: ErpnextCall) {
    try {
      return run({ book, args: new Args(args), account, siteUrl, device, files })
    } catch (failure) {
      throw failure instanceof Refusal ? refused(failure) : failure
    }
  },
})

/** All of these permissions are needed. */
export const need = (account: Account, ...permissions: Permission[]): void => {
  if (!permissions.every(permission => may(account, permission))) throw siteForbidden()
}

/** Older roles say "contacts" alone and mean the customers. */
export const mayContact = (account: Account, kind: ContactKind): boolean =>
  may(account, `${kind}s`) ||
  (kind === 'customer' && may(account, 'contacts') && !may(account, 'customers', 'suppliers'))

export const needContact = (account: Account, kind: ContactKind): void => {
  if (!mayContact(account, kind)) throw siteForbidden()
}

export const kindOf = (args: Args, name = 'kind'): ContactKind => {
  const kind = args.needed(name)
  if (kind !== 'customer' && kind !== 'supplier') throw siteInvalid(`${name} is not valid`)
  return kind
}

/** The company of this name, when the account belongs to it. */
export const companyNamed = ({ book, account }: Call, name: string): CompanyBook => {
  // Searched among the account's own companies, so an unknown name and somebody else's company get
  // the same answer.
  const company = account.companies.find(one => one.name === name)
  if (!company) throw siteForbidden(`You do not have access to the company ${name}`)
  return book.company(company.id)
}

export const warehouseNamed = ({ book, account }: Call, name: string): number => {
  const place = account.locationIds.map(id => book.location(id)).find(one => one?.name === name)
  if (!place) throw siteForbidden(`You do not have access to the warehouse ${name}`)
  return place.id
}

/** Companies and places that the call's `company` and `warehouse` leave of those that the account may see. */
export const places = (call: Call): Pick<Scope, 'companyIds' | 'locationIds'> => {
  const company = call.args.text('company')
  const warehouse = call.args.text('warehouse')
  return {
    companyIds: company === '' ? call.account.companies.map(one => one.id) : [companyNamed(call, company).id],
    locationIds: warehouse === '' ? call.account.locationIds : [warehouseNamed(call, warehouse)],
  }
}

export const customerNamed = (book: Book, name: string): Contact => contactNamed(book, 'customer', name)

/**
 * The account is not asked here. A caller has to check permission and company itself, as
 * `contactOf` does.
 */
export const contactNamed = (book: Book, kind: ContactKind, name: string): Contact => {
  const contact = book.contacts.find(one => one.kind === kind && one.key === name)
  if (!contact) throw siteNotFound(`${kind === 'customer' ? 'Customer' : 'Supplier'} ${name} not found`)
  return contact
}

/** The filter "customer" is what somebody has typed. Nothing when there is none. */
export const customersSought = ({ book, args }: Call): number[] | undefined => {
  const text = args.text('customer')
  // Undefined means no filter at all, while an empty list means that the text matched no customer.
  // `dashboard` tells the two apart.
  if (text === '') return undefined
  return book.contacts
    .filter(({ kind, key, displayName }) => kind === 'customer' && found(text, key, displayName))
    .map(({ id }) => id)
}

export const periodOf = (args: Args): { from: string; to: string } => {
  const period = { from: args.day('from'), to: args.day('to') }
  // Days are compared as texts, which follows the calendar for year-first dates. The same day
  // twice is a valid period of one day.
  if (period.to < period.from) throw siteInvalid('from must not be after to')
  return period
}

/** The dashboard's filters. Amounts of different currencies are never added up: without a company, those count that
 * share the currency of the account's first company. */
export const scopeOf = (call: Call): Scope & { currency: string } => {
  const { companyIds, locationIds } = places(call)
  // With a company named, the list holds just that one, so its own currency is taken.
  const currency = call.book.company(companyIds[0] ?? 0).currency
  return {
    currency,
    companyIds: companyIds.filter(id => call.book.company(id).currency === currency),
    locationIds,
    ...periodOf(call.args),
    customerIds: customersSought(call),
  }
}

/** Exports want to know which page they have got. */
export const numberedPageOf = <T, R>(args: Args, rows: readonly T[], view: (one: T) => R) => {
  const page = args.number('page', 1)
  const pageSize = args.number('page_size', 1, 100)
  // Page 2 with a size of 20 takes the rows at index 20 to 39. A page past the end is empty, and
  // `total` still counts all rows.
  const records = rows.slice((page - 1) * pageSize, page * pageSize).map(view)
  return { records, total: rows.length, page, pageSize }
}

export const pageOf = <T, R>(args: Args, rows: readonly T[], view: (one: T) => R) => {
  const { records, total } = numberedPageOf(args, rows, view)
  return { records, total }
}

/** A figure that is 0 is left out. */
export const unlessZero = (figure: number): number | undefined => figure || undefined

export const statusOf = (book: Book, one: Document & { dueDate?: string }): string => {
  if (one.draft) return 'Draft'
  // The order decides. With a total of 100 and 40 paid, a due date of yesterday gives Overdue, but
  // one of today still gives Partly Paid. A total of 0 is Paid from the start.
  if (one.paid >= one.total) return 'Paid'
  if (one.dueDate !== undefined && one.dueDate < book.today) return 'Overdue'
  return one.paid > 0 ? 'Partly Paid' : 'Unpaid'
}

export interface Item {
  product: Product
  /** Set when the name is that of one form of a product. */
  variant: Variant | null
}

export const itemNamed = ({ book, account }: Call, name: string): Item => {
  for (const product of book.products) {
    // Products of companies outside the account are skipped, so their names end as not found.
    if (!account.companies.some(company => company.id === product.companyId)) continue
    if (product.key === name) return { product, variant: null }
    const variant = product.variants.find(one => one.key === name)
    if (variant) return { product, variant }
  }
  throw siteNotFound(`Item ${name} not found`)
}
