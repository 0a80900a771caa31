// What the user has written and the service has refused or never got. It outlives the page on which it was written, but
// reaches nobody else.

import { currentVynAiAccount } from '../shell/index.ts'

let owner: string | null = null
const texts = new Map<string, unknown>()
const listeners = new Set<(kind: string, id: number | null) => void>()

interface UnsavedTexts<T> {
  keep: (id: number | null, text: T) => void
  of: (id: number | null) => T | undefined
  /** Whoever takes it answers for it from then on. */
  take: (id: number | null) => T | undefined
  /** Hears of every text that is kept from now on. Returns its stop. */
  onKept: (listener: (id: number | null) => void) => () => void
}

/** The texts of the account that is signed in now, also when its session ends before a text comes back. */
export const unsavedTexts = <T>(kind: string): UnsavedTexts<T> => {
  const account = currentVynAiAccount()
  const key = (id: number | null) => `${kind} ${id}`
  const begin = () => {
    if (owner !== account) texts.clear()
    owner = account
  }
  const of = (id: number | null) => {
    begin()
    return texts.get(key(id)) as T | undefined
  }
  return {
    of,
    keep: (id, text) => {
      if (![null, account].includes(currentVynAiAccount())) return
      begin()
      texts.set(key(id), text)
      for (const listener of [...listeners]) listener(kind, id)
    },
    take: id => {
      const text = of(id)
      texts.delete(key(id))
      return text
    },
    onKept: listener => {
      const hear = (kept: string, id: number | null) => {
        if (kept === kind) listener(id)
      }
      listeners.add(hear)
      return () => void listeners.delete(hear)
    },
  }
}
