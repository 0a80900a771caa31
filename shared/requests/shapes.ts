// The words in which requests and answers are described. One description serves the types, the fields of the forms and
// the checks in the main process. It needs no library: the screens load it too.

import {
  boundedPositiveInteger,
  exactText,
  hasControlCharacters,
  hasControlCharactersInLines,
  isIsoDate,
  isNonBlankText,
  isRecord,
} from '../plain-checks.ts'

/** What a whole answer is read with. */
export interface Reading {
  /** What the request named. */
  readonly asked: Readonly<Record<string, unknown>>
  /** The rules that kept rows out. A row of a kind that has no page here breaks none. */
  readonly leftOut: string[]
}

export interface Shape<T = unknown> {
  /** The value as T. Fails with a `Misfit`. */
  read(value: unknown, reading?: Reading): T
}

export type Of<S> = S extends Shape<infer T> ? T : never

/** Says where a value breaks which rule, never the value. */
export class Misfit extends Error {
  override readonly name = 'Misfit'
  /** It is as it should be, only of a kind that nobody here knows. */
  readonly isOfNewKind: boolean

  constructor(rule: string, isOfNewKind = false) {
    super(rule)
    this.isOfNewKind = isOfNewKind
  }

  static in(place: string, failure: unknown): unknown {
    return failure instanceof Misfit ? new Misfit(`${place}: ${failure.message}`, failure.isOfNewKind) : failure
  }
}

/** Whether the shape takes the value, for forms that say what is wrong in words of their own. */
export const fits = (shape: Shape, value: unknown): boolean => {
  try {
    shape.read(value)
    return true
  } catch {
    return false
  }
}

/** One plain rule for a value that passes as it is. */
export const rule = <T>(name: string, accepts: (value: unknown) => boolean): Shape<T> => ({
  read(value) {
    if (!accepts(value)) throw new Misfit(name)
    return value as T
  },
})

/** A shape with one more rule, over all of its members. */
export const where = <S extends Shape>(shape: S, name: string, accepts: (value: Of<S>) => boolean): S => ({
  ...shape,
  read(value: unknown) {
    const read = shape.read(value) as Of<S>
    if (!accepts(read)) throw new Misfit(name)
    return read
  },
})

// --- Texts ---

/** What a form must know of a text to let nobody type what would be refused. */
export interface TextLimits {
  readonly maximum: number
  /** It may hold tabs and line breaks. */
  readonly severalLines?: boolean
}

export interface TextShape extends Shape<string>, TextLimits {}

const text = (limits: TextLimits, name: string, accepts: (value: string) => boolean): TextShape => ({
  ...limits,
  ...rule<string>(name, value => typeof value === 'string' && accepts(value)),
})

/** One line of text: not blank, no control characters. */
export const line = (maximum: number): TextShape =>
  text(
    { maximum },
    `one line of 1 to ${maximum}`,
    value => isNonBlankText(value, maximum) && !hasControlCharacters(value),
  )

/** One line of text that has no white space at either end. */
export const exactLine = (maximum: number): TextShape =>
  text({ maximum }, `one trimmed line of 1 to ${maximum}`, value => exactText(value, maximum) !== '')

/** One line of text that may be empty. `typed` is the most that a form lets people type, when stored texts may be longer. */
export const textOrEmpty = (maximum: number, typed = maximum): TextShape =>
  text(
    { maximum: typed },
    `one line of at most ${maximum}`,
    value => value.length <= maximum && !hasControlCharacters(value),
  )

/** Text of several lines that may be empty. */
export const linesOrEmpty = (maximum: number): TextShape =>
  text(
    { maximum, severalLines: true },
    `text of at most ${maximum}`,
    value => value.length <= maximum && !hasControlCharactersInLines(value),
  )

export const isoDate = rule<string>('a day', isIsoDate)

// --- Numbers and choices ---

export interface NumberLimits {
  readonly minimum: number
  readonly maximum: number
}

/** Both limits are included. */
export const number = (minimum: number, maximum: number): Shape<number> & NumberLimits => ({
  minimum,
  maximum,
  ...rule<number>(
    `a number from ${minimum} to ${maximum}`,
    value => typeof value === 'number' && value >= minimum && value <= maximum,
  ),
})

export const positive = (maximum: number): Shape<number> & Pick<NumberLimits, 'maximum'> => ({
  maximum,
  ...rule<number>(
    `a number above 0 and up to ${maximum}`,
    value => typeof value === 'number' && value > 0 && value <= maximum,
  ),
})

/** A whole number from 1 to `maximum`. */
export const wholeNumber = (maximum: number) =>
  rule<number>(`a whole number from 1 to ${maximum}`, value => boundedPositiveInteger(value, maximum) !== 0)

export const flag = rule<boolean>('true or false', value => typeof value === 'boolean')

export const oneOf = <const T extends readonly (string | number | boolean)[]>(...values: T) =>
  rule<T[number]>(`one of ${values.join(', ')}`, value => values.includes(value as T[number]))

// --- Absence ---

/** The key may be there without a value, and may not be there at all. */
export const optional = <S extends Shape>(shape: S): Omit<S, 'read'> & Shape<Of<S> | undefined> => ({
  ...shape,
  read: value => (value === undefined ? undefined : (shape.read(value) as Of<S>)),
})

/** Stands for a key that may be there but must not carry a value. */
export const absent = rule<undefined>('nothing', value => value === undefined)

// --- Several values ---

export type Members = Readonly<Record<string, Shape>>
type Optional<M> = { [K in keyof M]: undefined extends Of<M[K]> ? K : never }[keyof M]
type Flat<T> = { [K in keyof T]: T[K] }
export type Read<M> = Flat<{ [K in Exclude<keyof M, Optional<M>>]: Of<M[K]> } & { [K in Optional<M>]?: Of<M[K]> }>

export interface RecordShape<M extends Members> extends Shape<Read<M>> {
  readonly members: M
}

/** A record with these members and no others. */
export const record = <M extends Members>(members: M): RecordShape<M> => ({
  members,
  read(value) {
    if (!isRecord(value)) throw new Misfit('a record')
    // A name that nobody gave is text from outside: it stays out of the failure.
    if (!Object.keys(value).every(key => Object.hasOwn(members, key))) throw new Misfit('no other members')
    for (const key in members) {
      try {
        members[key]?.read(value[key])
      } catch (failure) {
        throw Misfit.in(key, failure)
      }
    }
    return value as Read<M>
  },
})

export const list = <S extends Shape>(each: S, minimum: number, maximum: number): Shape<Of<S>[]> & NumberLimits => ({
  minimum,
  maximum,
  read(value) {
    if (!Array.isArray(value) || value.length < minimum || value.length > maximum)
      throw new Misfit(`a list of ${minimum} to ${maximum}`)
    value.forEach((one, place) => {
      try {
        each.read(one)
      } catch (failure) {
        throw Misfit.in(String(place), failure)
      }
    })
    return value
  },
})

/** One of several records, told apart by one member: the first whose rule for it holds. */
export const either = <S extends readonly RecordShape<Members>[]>(key: string, ...shapes: S): Shape<Of<S[number]>> => ({
  read(value) {
    if (!isRecord(value)) throw new Misfit('a record')
    const found = shapes.find(({ members }) => fits(members[key] ?? absent, value[key]))
    if (!found) throw new Misfit(`${key}: one that is known`)
    return found.read(value) as Of<S[number]>
  },
})

/** In UTF-16 units. */
export const jsonLength = (value: unknown): number => JSON.stringify(value).length

/** In bytes of UTF-8, as a body travels. */
export const jsonBytes = (value: unknown): number => new TextEncoder().encode(JSON.stringify(value)).length
