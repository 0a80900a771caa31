// The functions that guard a page, as they were before its first script ran: whatever the page puts in their places,
// these stay. Objects that are handed to the browser have no prototype, since the page could give that one members.

const { apply } = Reflect
const { getOwnPropertyDescriptor } = Object
export const { defineProperty } = Object

type Kind<T> = { readonly prototype: T }
// biome-ignore lint/suspicious/noExplicitAny: any function will do
type Anything = any

/** `method(Event, 'preventDefault')(event)` is what `event.preventDefault()` would be. */
export const method = <T, K extends keyof T>(kind: Kind<T>, name: K) => {
  const taken = kind.prototype[name] as Anything
  type Method = T[K] extends (...given: infer Given) => infer Result ? (target: T, ...given: Given) => Result : never
  return ((target: T, ...given: unknown[]) => apply(taken, target, given)) as Method
}

/** Fails for objects of another kind. */
export const getter = <T, K extends keyof T>(kind: Kind<T>, name: K) => {
  const taken = getOwnPropertyDescriptor(kind.prototype, name)?.get as Anything
  return (target: T): T[K] => apply(taken, target, [])
}

const exec = method(RegExp, 'exec')
export const matches = (pattern: RegExp, text: string): boolean => exec(pattern, text) !== null
