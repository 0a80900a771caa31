// How Windows shows finished document work, and how it says what was done with the notification.

import type { VynAiDocumentWork } from '../../../shared/assistant/index.ts'
import { fields } from '../../../shared/plain-checks.ts'
import { escapeXml } from '../../core/index.ts'
import { isDocumentNoticeTag } from './notification-data.ts'

export type DocumentNoticeAction = 'review' | 'feedback'

export const DOCUMENT_NOTICE_TITLE = 'Vyn AI · please review'

/**
 * The text that documentActivation expects at the start; its pattern spells it out again, so both
 * must change together.
 */
const PREFIX = 'orvanta-document-work='

/**
 * Takes details of unknown shape and gives null unless the arguments match from start to end, so
 * other notifications and longer strings aren't taken for this kind.
 */
export const documentActivation = (details: unknown): { tag: string; action: DocumentNoticeAction } | null => {
  const { arguments: given } = fields(details)
  const [, tag = '', action] =
    (typeof given === 'string' && /^orvanta-document-work=([0-9a-f]{32})&action=(review|feedback)$/.exec(given)) || []
  return action === 'review' || action === 'feedback' ? { tag, action } : null
}

export const documentCompletionToast = (
  tag: string,
  { documents, summary }: Pick<VynAiDocumentWork, 'documents' | 'summary'>,
): string => {
  // Checked before any XML is built: a tag of another form would give a launch string that
  // documentActivation can't read back.
  if (!isDocumentNoticeTag(tag)) throw new Error('Invalid document notification identity.')
  // The ampersand before "action" must be escaped inside an XML attribute; Windows hands it back
  // as a plain one.
  const launch = (action: DocumentNoticeAction) => escapeXml(`${PREFIX}${tag}&action=${action}`)
  const button = (label: string, action: DocumentNoticeAction) =>
    `<action content="${label}" arguments="${launch(action)}" activationType="foreground"/>`
  // A click on the body and the first button carry the same review action; only the label depends
  // on the number of documents.
  return (
    `<toast launch="${launch('review')}"><visual><binding template="ToastGeneric">` +
    `<text>${DOCUMENT_NOTICE_TITLE}</text><text>${escapeXml(summary)}</text></binding></visual><actions>` +
    button(documents.length === 1 ? 'Open document' : 'Review documents', 'review') +
    `${button('Give feedback', 'feedback')}</actions></toast>`
  )
}
