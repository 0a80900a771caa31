// How Windows shows a question, and how it says what was done with it.

import {
  type BackgroundClarification,
  CLARIFICATION_MAX_LENGTH,
  withoutHiddenCharacters,
} from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/plain-checks.ts'
import { escapeXml } from '../../core/index.ts'
import { isNoticeTag } from './background-ai-data.ts'

interface ClarificationActivation {
  tag: string
  /** What was typed into the notification, as it came. */
  answer?: string
}

export const CLARIFICATION_TITLE = 'Vyn AI needs your answer'
export const UNSENT_TITLE = 'Your answer may not have arrived'

/** As much of the question as a notification holds. */
export const clarificationBody = ({ prompt }: Pick<BackgroundClarification, 'prompt'>): string =>
  withoutHiddenCharacters(prompt.slice(0, 1_000))

/**
 * Both prefixes are written into the toast by `clarificationToastXml` and matched literally by
 * `notificationActivation`, so a change here also makes toasts already on the screen unreadable.
 */
const OPEN = 'type=action&action=0&tag='
const REPLY = 'type=reply&tag='

/**
 * Null for whatever doesn't have the exact shape of a toast made here, so that a caller acts on a
 * well-formed tag alone. Whether the tag is still known is left to `Clarifications.activate`.
 */
export const notificationActivation = (details: unknown): ClarificationActivation | null => {
  const { arguments: given, type, reply } = fields(details)
  if (typeof given !== 'string') return null
  const start = type === 'reply' ? REPLY : OPEN
  // Cut before the prefix is checked, which the next line does: `type=reply&tag=0123456789abcdef`
  // leaves `0123456789abcdef`, and anything after the 16 digits fails the tag check.
  const tag = given.slice(start.length)
  if (!given.startsWith(start) || !isNoticeTag(tag)) return null
  if (type === 'action') return { tag }
  // The length is measured before trimming, so surrounding blanks count towards the limit.
  return type === 'reply' && typeof reply === 'string' && reply.length <= CLARIFICATION_MAX_LENGTH
    ? { tag, answer: reply }
    : null
}

export const clarificationToastXml = (
  tag: string,
  question: Pick<BackgroundClarification, 'allow_custom' | 'prompt'>,
  title = CLARIFICATION_TITLE,
): string => {
  if (!isNoticeTag(tag)) throw new Error('Invalid notification identity.')
  // A bare `&` from the prefix would make the XML malformed.
  const open = escapeXml(OPEN + tag)
  // `hint-inputId` has to equal the input's `id` for the button to stand beside the field.
  const actions = question.allow_custom
    ? '<input id="reply" type="text" placeHolderContent="Your answer"/>' +
      `<action content="Reply" activationType="foreground" arguments="${escapeXml(REPLY + tag)}" hint-inputId="reply"/>`
    : `<action content="Open question" activationType="foreground" arguments="${open}"/>`
  return (
    `<toast launch="${open}"><visual><binding template="ToastGeneric">` +
    `<text>${escapeXml(title)}</text><text>${escapeXml(clarificationBody(question))}</text>` +
    `</binding></visual><actions>${actions}</actions></toast>`
  )
}
