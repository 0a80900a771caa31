// What the user has written and the service has refused or never got. It outlives the page on which it was written, but
// reaches nobody else.

import { currentVynAiAccount, useAppStore } from '../shell/index.ts'

interface UnsavedTexts<T> {
  keep: (id: number | null, text: T) => void
  of: (id: number | null) => T | undefined
  /** The newest, or the newest that is wanted. Whoever takes it answers for it from then on. */
  take: (id: number | null, isWanted?: (text: T) => boolean) => T | undefined
  /** Hears of every text that is kept from now on. Returns its stop. */
  onKept: (listener: (id: number | null) => void) => () => void
}

/** The texts of the account that is signed in now, also when its session ends before a text comes back. */
export const unsavedTexts = <T>(kind: string): UnsavedTexts<T> => {
  const owner = `${currentVynAiAccount()} ${kind}`
  const find = (id: number | null, isWanted: (text: T) => boolean = () => true) =>
    useAppStore.getState().unsavedTexts.findLast(one => one.owner === owner && one.id === id && isWanted(one.text as T))
  return {
    of: id => find(id)?.text as T | undefined,
    keep: (id, text) =>
      useAppStore.setState(({ unsavedTexts }) => ({ unsavedTexts: [...unsavedTexts, { owner, id, text }] })),
    take: (id, isWanted) => {
      const found = find(id, isWanted)
      useAppStore.setState(({ unsavedTexts }) => ({ unsavedTexts: unsavedTexts.filter(one => one !== found) }))
      return found?.text as T | undefined
    },
    onKept: listener =>
      useAppStore.subscribe(({ unsavedTexts }, { unsavedTexts: before }) => {
        for (const one of unsavedTexts) if (one.owner === owner && !before.includes(one)) listener(one.id)
      }),
  }
}
