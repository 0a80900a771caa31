import type { Context } from 'hono'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import type { Book } from '../../business/book.ts'
import { isDay } from '../../business/days.ts'
import type { CompanyBook } from '../../business/records.ts'
import { Refusal } from '../../business/writes/index.ts'
import { type PosEnv, PosError, posConflict, posData, posInvalid, posNotFound } from '../../contract.ts'
import { isRecord } from '../../secrets.ts'

export type PosContext = Context<PosEnv>

/** The POS service's names of what a change can be refused for. */
const FIELDS: Record<string, string> = {
  customer: 'contact_id',
  location: 'location_id',
  date: 'transaction_date',
  displayName: 'name',
  category: 'category_id',
  unit: 'unit_id',
}

const refused = (refusal: Refusal): PosError => {
  if (refusal.reason === 'stale') return posConflict()
  if (refusal.reason === 'linked') return new PosError(409, 'RECORD_LINKED', refusal.message)
  return posInvalid({ [FIELDS[refusal.field] ?? refusal.field]: [refusal.message] })
}

/** A route whose work gives the answer's data. */
export const answer =
  (work: (context: PosContext) => unknown, status: ContentfulStatusCode = 200) =>
  async (context: PosContext): Promise<Response> => {
    try {
      return context.json(posData((await work(context)) ?? null), status)
    } catch (failure) {
      throw failure instanceof Refusal ? refused(failure) : failure
    }
  }

/** The id in the address. */
export const idOf = (context: PosContext): number => Number(context.req.param('id'))

export const have = <T>(record: T | undefined, what: string): T => {
  if (record === undefined) throw posNotFound(what)
  return record
}

export const companyOf = (book: Book, context: PosContext): CompanyBook => book.company(context.get('business').id)

/** The location asked for in the query, or all that are permitted. */
export const placesOf = (context: PosContext): number[] => {
  const { locations } = context.get('business')
  const permitted = locations.map(one => one.id).filter(id => context.get('account').locationIds.includes(id))
  const asked = context.req.query('location_id')
  if (asked === undefined) return permitted
  if (!permitted.includes(Number(asked))) throw posInvalid({ location_id: ['This location is not available.'] })
  return [Number(asked)]
}

/** Both days of the query, which must be real and in order; null when none is given. */
export const windowOf = (context: PosContext): { from: string; to: string } | null => {
  const { from, to } = context.req.query()
  if (from === undefined && to === undefined) return null
  if (!isDay(from)) throw posInvalid({ from: ['The from date is not valid.'] })
  if (!isDay(to) || to < from) throw posInvalid({ to: ['The to date is not valid.'] })
  return { from, to }
}

/** A date and time in the business's own time. Both companies live four hours ahead of UTC. */
export const moment = (date: string, time: string): string => `${date}T${time}+04:00`

/**
 * Reads the members of a body and gathers what is wrong with them, so that one answer names all of it. A member that
 * nobody has read is wrong too.
 */
export class Body {
  private readonly unread: Set<string>

  private constructor(
    private readonly values: Record<string, unknown>,
    private readonly prefix = '',
    private readonly faults: Record<string, string[]> = {},
    /** This body and all inside it. */
    private readonly parts: Body[] = [],
  ) {
    this.unread = new Set(Object.keys(values))
    parts.push(this)
  }

  static async read(context: PosContext): Promise<Body> {
    const values: unknown = await context.req.json()
    if (!isRecord(values)) throw new PosError(400, 'BAD_REQUEST', 'The request must be a JSON object.')
    return new Body(values)
  }

  private fault(name: string, what: string): void {
    this.faults[this.prefix + name] = [`The ${name.replaceAll('_', ' ')} ${what}.`]
  }

  private take(name: string): unknown {
    this.unread.delete(name)
    return this.values[name]
  }

  private part(value: unknown, prefix: string): Body {
    return new Body(isRecord(value) ? value : {}, `${this.prefix}${prefix}.`, this.faults, this.parts)
  }

  has(name: string): boolean {
    return this.values[name] !== undefined
  }

  /** null and an absent member read as the empty text. */
  text(name: string, maximum: number, required = false): string {
    const value = this.take(name) ?? ''
    if (typeof value !== 'string' || value.length > maximum) this.fault(name, 'is not a valid text')
    else if (required && value.trim() === '') this.fault(name, 'field is required')
    return typeof value === 'string' ? value.trim() : ''
  }

  id(name: string): number {
    const value = this.take(name)
    if (typeof value === 'number' && Number.isSafeInteger(value) && value > 0) return value
    this.fault(name, 'must be the number of a record')
    return 0
  }

  ids(name: string): number[] {
    const value = this.take(name)
    if (Array.isArray(value) && value.length > 0 && value.every(one => Number.isSafeInteger(one))) return value
    this.fault(name, 'must be a list of records')
    return []
  }

  flag(name: string): boolean {
    const value = this.take(name)
    if (typeof value !== 'boolean') this.fault(name, 'must be true or false')
    return value === true
  }

  /** A decimal text of at most four places, not negative. */
  decimal(name: string, above = -1): number {
    const value = this.take(name)
    if (typeof value === 'string' && /^\d{1,15}(\.\d{1,4})?$/.test(value) && Number(value) > above) return Number(value)
    this.fault(name, above < 0 ? 'must be a decimal that is not negative' : `must be a decimal above ${above}`)
    return 0
  }

  day(name: string): string {
    const value = this.take(name)
    if (isDay(value)) return value
    this.fault(name, 'must be a date')
    return ''
  }

  clientId(): string {
    const value = this.take('client_id')
    if (typeof value === 'string' && /^[0-9a-f-]{36}$/i.test(value)) return value
    this.fault('client_id', 'must be a UUID')
    return ''
  }

  /** Refuses a change of something that is no longer as the caller read it. */
  fence(name: string, current: string | number): void {
    if (!this.has(name)) this.fault(name, 'field is required')
    else if (this.take(name) !== current) throw posConflict()
  }

  member(name: string): Body {
    const value = this.take(name)
    if (value !== undefined && !isRecord(value)) this.fault(name, 'must be an object')
    return this.part(value, name)
  }

  list<T>(name: string, read: (one: Body) => T): T[] {
    const value = this.take(name)
    if (!Array.isArray(value) || value.length === 0 || value.length > 100) {
      this.fault(name, 'must be a list of 1 to 100 entries')
      return []
    }
    return value.map((one, index) => read(this.part(one, `${name}.${index}`)))
  }

  /** Call it when everything is read. */
  check(): void {
    for (const part of this.parts) for (const name of part.unread) part.fault(name, 'is not known')
    if (Object.keys(this.faults).length > 0) throw posInvalid(this.faults)
  }
}
