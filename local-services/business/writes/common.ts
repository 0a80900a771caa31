// What every change of the records needs.

import type { Book } from '../book.ts'
import type { Stamped } from '../records.ts'

/** Each service says this in its own words; `field` is the record's own name of what is wrong. */
export class Refusal extends Error {
  constructor(
    readonly reason: 'invalid' | 'stale' | 'linked',
    message: string,
    readonly field = 'record',
  ) {
    super(message)
  }
}

export const invalid = (field: string, message: string): Refusal => new Refusal('invalid', message, field)

export const newRecord = (book: Book, series: string, key: string): Stamped => ({
  id: book.next(series),
  key,
  revision: 1,
  modified: book.stamp(),
})

export const timeOfDay = (book: Book): string => book.clock().toTimeString().slice(0, 8)

/** A creation that comes twice with one client id makes one record. */
export const byClientId = <T extends { clientId?: string }>(list: readonly T[], clientId?: string): T | undefined =>
  clientId === undefined ? undefined : list.find(one => one.clientId === clientId)
