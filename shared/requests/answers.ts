// The words in which the answers of a workspace's site are described. Sites differ: a number may come as text, yes as 1,
// a member without a value as null or not at all. What means the same is made the same; any other type is a fault.
// Members that a description doesn't name stay as they came.

import { isRecord } from '../plain-checks.ts'
import { type Members, Misfit, type Read, type RecordShape, type Shape } from './shapes.ts'

/** The member may be missing or empty. */
export const maybe = <T>(shape: Shape<T>): Shape<T | undefined> => ({
  read: value => (value === undefined || value === null ? undefined : shape.read(value)),
})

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
    if (value === 1 || value === 0) return value === 1
    if (typeof value !== 'boolean') throw new Misfit('yes or no')
    return value
  },
}

/** A mark; no where the site leaves it out. */
export const marked: Shape<boolean> = { read: value => maybe(yes).read(value) ?? false }

/** A right. Nothing but a plain yes grants one. */
export const granted: Shape<boolean> = { read: value => value === true }

/** Whatever it is: nobody looks at it, or whoever does reads it with rules of its own. */
export const anything: Shape<unknown> = { read: value => value }

/** A record with at least these members. */
export const having = <M extends Members>(members: M): RecordShape<M> => {
  const keys = Object.keys(members)
  return {
    members,
    read(value) {
      if (!isRecord(value)) throw new Misfit('a record')
      let found = value
      for (const key of keys) {
        const came = value[key]
        try {
          const read = members[key]?.read(came)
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

/** Several of them; none when the member is missing. */
export const each = <T>(one: Shape<T>): Shape<T[]> => ({
  read(value) {
    if (value === undefined || value === null) return []
    return listOf(one).read(value)
  },
})

/** The list that the answer is about: it can't be missing. */
export const listOf = <T>(one: Shape<T>): Shape<T[]> => ({
  read(value) {
    if (!Array.isArray(value)) throw new Misfit('a list')
    return value.map((item, place) => {
      try {
        return one.read(item)
      } catch (failure) {
        throw Misfit.in(String(place), failure)
      }
    })
  },
})

/** Values under names that the site chooses. */
export const named = <T>(one: Shape<T>): Shape<Record<string, T>> => ({
  read(value) {
    if (!isRecord(value)) throw new Misfit('a record')
    return Object.fromEntries(
      Object.entries(value).map(([key, item]) => {
        try {
          return [key, one.read(item)]
        } catch (failure) {
          throw Misfit.in('a member', failure)
        }
      }),
    )
  },
})

/** A cell: what is shown as it is. */
export const cell: Shape<string | number> = {
  read(value) {
    if (typeof value === 'number') return value
    if (typeof value === 'boolean') return value ? 1 : 0
    return words.read(value)
  },
}
