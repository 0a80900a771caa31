import { useAppStore } from '../shell/index.ts'
import type { HeldDraft } from './engine/drafts.ts'
import { unsavedTexts } from './unsaved-texts.ts'

/** What was typed outside the window waits for the message field of its chat. */
export const holdAnswer = (chatId: number, text: string): void =>
  unsavedTexts<HeldDraft>('message').keep(chatId, {
    draft: text,
    pendingAttachments: [],
    references: [],
    attempt: undefined,
  })

/** An open chat has such answers in its composer. `takeBack` says whether it did. */
export const onAnswerDropped = (takeBack: (chatId: number, text: string) => boolean): (() => void) => {
  useAppStore.setState(({ composers }) => ({ composers: [...composers, takeBack] }))
  return () =>
    useAppStore.setState(({ composers }) => ({ composers: composers.filter(composer => composer !== takeBack) }))
}

/** The answer has arrived after all, or its question is settled. False when the user has made it their own. */
export const dropAnswer = (chatId: number, text: string): boolean =>
  unsavedTexts<HeldDraft>('message').take(chatId, ({ draft }) => draft === text) !== undefined ||
  useAppStore.getState().composers.some(takeBack => takeBack(chatId, text))
