// What several areas ask for and answer alike.

import { contactKinds } from '../contact-access.ts'
import { datePresets } from '../date-presets.ts'
import { fields } from '../plain-checks.ts'
import { amount, block, granted, having, id, ifReadable, maybe, rowsOf, words, yes } from './answers.ts'
import { isWithinTwoYears } from './periods.ts'
import {
  absent,
  exactLine,
  isoDate,
  line,
  type Members,
  oneOf,
  optional,
  type RecordShape,
  record,
  type Shape,
  textOrEmpty,
  where,
  wholeNumber,
} from './shapes.ts'

/** What one endpoint asks for, as parameters or as a body, and what a workspace's site answers. */
export interface Endpoint<Asks = unknown, Gives = unknown> {
  asks: Shape<Asks>
  gives: Shape<Gives>
}

export const name = line(140)
export const kind = oneOf(...contactKinds)
/** The record's modification stamp as the screens last read it. */
export const modified = exactLine(140)
/** Expense claims and invoices are saved as drafts; nobody submits them from here. */
export const submit = oneOf(0)

// --- Lists ---

/** What narrows down a list. */
export const search = textOrEmpty(140)
/** What people search all records for. */
export const searched = where(line(140), 'at least 2 characters', query => query.trim().length >= 2)
export const pageSize = wholeNumber(100)
export const paging = { page: wholeNumber(100_000), page_size: pageSize }
export const reportPaging = { page: wholeNumber(10_000), page_size: pageSize }

/** One page of a list; a site may leave out which one it is, and how many rows there are. */
export const counted = {
  /** All that match, not only those of this page. */
  total: ifReadable(amount),
  page: ifReadable(amount),
  pageSize: ifReadable(amount),
  /** There are as many as were asked for, so more may follow. */
  full: maybe(granted),
}

/** Notes of a page whether the site gave as many `rows` as it was asked for, with those that can't be shown. */
export const paged = <M extends Members>(rows: keyof M & string, page: RecordShape<M>): RecordShape<M> => ({
  ...page,
  read(value, reading) {
    const given = fields(value)[rows]
    const isFull = Array.isArray(given) && given.length >= Number(reading?.asked.page_size)
    return page.read(isFull ? { ...fields(value), full: true } : value, reading)
  },
})

export const pageOf = <Row>(row: Shape<Row>) => paged('records', having({ records: rowsOf(row), ...counted }))

export const archiving = having({ canArchive: granted, canRestore: granted })

// --- Periods ---

const dates = { preset: oneOf(...datePresets), from: isoDate, to: isoDate }
export const noDates = { preset: absent, from: absent, to: absent }

/** A record with a period of at most two years. */
export const inPeriod = <M extends Members>(members: M): RecordShape<typeof dates & M> =>
  where(record({ ...dates, ...members }), 'at most two years from start to end', value => {
    const { from, to } = value as unknown as { from: string; to: string }
    return isWithinTwoYears(from, to)
  })

export const scope = { company: optional(name), warehouse: optional(name) }
export const shiftId = wholeNumber(4_294_967_295)
/** What the screens' filters select besides the period. */
export const filters = { ...scope, customer: optional(name), shift_id: optional(shiftId) }

// --- Answers of a change ---

export const saved = having({ id })
/** Whoever asked judges whether it confirms the change. */
export const archived = block({ id: words, archived: maybe(yes) })
