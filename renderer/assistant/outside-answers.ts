import type { HeldDraft } from './engine/drafts.ts'
import { unsavedTexts } from './unsaved-texts.ts'

/** What was typed outside the window waits in the message field of its chat, after what waits there already. */
export const holdAnswer = (chatId: number, text: string): void => {
  const messages = unsavedTexts<HeldDraft>('message')
  const { draft = '', pendingAttachments = [], references = [] } = messages.of(chatId) ?? {}
  const both = draft === '' ? text : `${draft}\n\n${text}`
  messages.keep(chatId, { draft: both, pendingAttachments, references, attempt: undefined })
}

/** The answer has arrived after all, or its question is settled. False when it waits no more. */
export const dropAnswer = (chatId: number, text: string): boolean => {
  const messages = unsavedTexts<HeldDraft>('message')
  return messages.of(chatId)?.draft === text && messages.take(chatId) !== undefined
}
