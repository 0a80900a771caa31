import { useAppStore } from '../shell/index.ts'
import type { HeldDraft } from './engine/drafts.ts'
import { unsavedTexts } from './unsaved-texts.ts'

/** What was typed outside the window waits in the message field of its chat, after what waits there already. */
export const holdAnswer = (chatId: number, text: string): void => {
  const messages = unsavedTexts<HeldDraft>('message')
  const { draft = '', pendingAttachments = [], references = [] } = messages.of(chatId) ?? {}
  const both = draft === '' ? text : `${draft}\n\n${text}`
  messages.keep(chatId, { draft: both, pendingAttachments, references, attempt: undefined })
}

/** An open chat has such answers in its composer. `takeBack` says whether it did. */
export const onAnswerDropped = (takeBack: (chatId: number, text: string) => boolean): (() => void) => {
  useAppStore.setState(({ composers }) => ({ composers: [...composers, takeBack] }))
  return () =>
    useAppStore.setState(({ composers }) => ({ composers: composers.filter(composer => composer !== takeBack) }))
}

/** The answer has arrived after all, or its question is settled. False when the user has made it their own. */
export const dropAnswer = (chatId: number, text: string): boolean => {
  const messages = unsavedTexts<HeldDraft>('message')
  if (messages.of(chatId)?.draft === text) return messages.take(chatId) !== undefined
  return useAppStore.getState().composers.some(takeBack => takeBack(chatId, text))
}
