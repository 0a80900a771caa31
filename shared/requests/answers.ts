// The words in which the answers of a workspace's site are described. Sites differ: a number may come as text, yes as 1,
// a member without a value as null or not at all. What means the same is made the same. What is only shown has a default,
// and a row that can't be read costs itself only; what is sent back some day is there as it should be, or the answer is
// refused. Members that a description doesn't name stay as they came.

import { isRecord } from '../plain-checks.ts'
import { fits, type Members, Misfit, type Read, type Reading, type RecordShape, type Shape } from './shapes.ts'

// --- Values ---

/** A name or id: without it the record is of no use. */
export const id: Shape<string> = {
  read(value) {
    const text = typeof value === 'number' ? String(value) : value
    if (typeof text !== 'string' || text === '') throw new Misfit('a name')
    return text
  },
}

/** A text to be shown; empty when there is none. */
export const words: Shape<string> = {
  read(value) {
    if (typeof value === 'string') return value
    if (value === undefined || value === null) return ''
    if (typeof value === 'number') return String(value)
    throw new Misfit('a text')
  },
}

const NUMBER_TEXT = /^-?\d+(\.\d+)?(e[+-]?\d+)?$/i

export const amount: Shape<number> = {
  read(value) {
    const number = typeof value === 'string' && NUMBER_TEXT.test(value.trim()) ? Number(value) : value
    if (typeof number !== 'number' || !Number.isFinite(number)) throw new Misfit('a number')
    return number
  },
}

export const yes: Shape<boolean> = {
  read(value) {
    if (value === true || value === 1 || value === '1') return true
    if (value === false || value === 0 || value === '0') return false
    throw new Misfit('yes or no')
  },
}

/** A right. Nothing but a plain yes grants one. */
export const granted: Shape<boolean> = { read: value => value === true }

/** Whatever it is: nobody looks at it, or whoever does reads it with rules of its own. */
export const anything: Shape<unknown> = { read: value => value }

/** What is shown as it is. */
export const cell: Shape<string | number | boolean> = {
  read: value => (typeof value === 'number' || typeof value === 'boolean' ? value : words.read(value)),
}

// --- Absence ---

/** The member may be missing or empty. To whatever takes no texts, an empty one is no value either. */
export const maybe = <T>(shape: Shape<T>): Shape<T | undefined> => ({
  read: (value, reading) =>
    value === undefined || value === null || (value === '' && !fits(shape, ''))
      ? undefined
      : shape.read(value, reading),
})

/** A member that has a value of its own when the site gives none. */
export const usually = <T>(shape: Shape<T>, usual: () => T): Shape<T> => {
  const given = maybe(shape)
  return { read: (value, reading) => given.read(value, reading) ?? usual() }
}

/** A number to be shown; 0 when there is none. */
export const figure = usually(amount, () => 0)

/** A mark; no where the site leaves it out. */
export const marked = usually(yes, () => false)

/** One of several values; nothing for one that the screens don't know. */
export const known = <const T extends string | number>(...values: readonly T[]): Shape<T | undefined> => ({
  read: value => values.find(one => one === value),
})

/** What the page can do without: nothing where it can't be read. */
export const ifReadable = <T>(shape: Shape<T>): Shape<T | undefined> => ({
  read(value, reading) {
    try {
      return maybe(shape).read(value, reading)
    } catch (failure) {
      if (!(failure instanceof Misfit)) throw failure
      reading?.leftOut.push(failure.message)
      return undefined
    }
  },
})

/** A site needn't repeat what the request named, and may have a word of its own for it. */
export const asAsked = <T>(key: string, shape: Shape<T>): Shape<T> => ({
  read: (value, reading) => shape.read(value && fits(shape, value) ? value : reading?.asked[key], reading),
})

// --- Several values ---

/** What tells the rows of a list apart. Those of a kind that the screens don't know are left out of it. */
export const kindOfRow = <const T extends string>(...kinds: readonly T[]): Shape<T> => ({
  read(value) {
    const kind = kinds.find(one => one === value)
    if (kind === undefined) throw new Misfit('of a known kind', true)
    return kind
  },
})

/** A record with at least these members. */
export const having = <M extends Members>(members: M): RecordShape<M> => {
  const keys = Object.keys(members)
  return {
    members,
    read(value, reading) {
      if (!isRecord(value)) throw new Misfit('a record')
      let found = value
      for (const key of keys) {
        const came = value[key]
        try {
          const read = members[key]?.read(came, reading)
          if (read === came) continue
          // Rows come by the hundred: only one that says something in other words is copied.
          if (found === value) found = { ...value }
          if (read === undefined) delete found[key]
          else found[key] = read
        } catch (failure) {
          throw Misfit.in(key, failure)
        }
      }
      return found as Read<M>
    },
  }
}

/** The same for members that all have a default: the record itself may be missing. */
export const block = <M extends Members>(members: M): Shape<Read<M>> => {
  const shape = having(members)
  return usually(shape, () => shape.read({}))
}

/** A list that is sent back some day: a row that was left out would be deleted by it. */
export const listOf = <T>(one: Shape<T>): Shape<T[]> => ({
  read(value, reading) {
    if (!Array.isArray(value)) throw new Misfit('a list')
    return value.map((item, place) => {
      try {
        return one.read(item, reading)
      } catch (failure) {
        throw Misfit.in(String(place), failure)
      }
    })
  },
})

/** The rows of a list that is only shown, without those that can't be read. */
const readRows = <T>(one: Shape<T>, value: unknown, reading?: Reading) => {
  if (!Array.isArray(value)) throw new Misfit('a list')
  const faults: unknown[] = []
  const rows = value.flatMap((item, place) => {
    try {
      return [one.read(item, reading)]
    } catch (failure) {
      const fault = Misfit.in(String(place), failure)
      if (!(fault instanceof Misfit)) throw fault
      if (!fault.isOfNewKind) {
        faults.push(fault)
        reading?.leftOut.push(fault.message)
      }
      return []
    }
  })
  return { rows, faults }
}

/** Several of them to be shown; none when the member is missing. */
export const each = <T>(one: Shape<T>): Shape<T[]> =>
  usually({ read: (value, reading) => readRows(one, value, reading).rows }, () => [])

/** The rows that an answer is about: they can't be missing. */
export const rowsOf = <T>(one: Shape<T>): Shape<T[]> => ({
  read(value, reading) {
    const { rows, faults } = readRows(one, value, reading)
    // None that could be read: to show an empty list would be a lie. Only a last page may well have a single row.
    const mayBeLast = Number(reading?.asked.page) > 1
    if (rows.length === 0 && faults.length > (mayBeLast ? 1 : 0)) throw faults[0]
    return rows
  },
})

/** Values under names that the site chooses, without those that can't be shown. */
export const named = <T>(one: Shape<T>): Shape<Record<string, T>> => ({
  read(value, reading) {
    if (!isRecord(value)) throw new Misfit('a record')
    const entry: Shape<[string, T]> = { read: ([name, cell]: [string, unknown]) => [name, one.read(cell)] }
    return Object.fromEntries(readRows(entry, Object.entries(value), reading).rows)
  },
})
