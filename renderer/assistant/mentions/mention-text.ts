// Mentions in the text of a message: "@" opens a search for a file, "@@" for a folder.

import type { VynAiReference } from '../../../shared/assistant/index.ts'
import { mentionText } from '../engine/index.ts'

const MENTION_QUERY_MAX = 60

/** The mention that is being written. */
export interface MentionQuery {
  kind: VynAiReference['kind']
  text: string
  /** The first "@". */
  start: number
  /** The caret. */
  end: number
}

/** Null when the caret stands in none. An address in the text is no mention, and a finished word ends one. */
export const detectMention = (draft: string, caret: number): MentionQuery | null => {
  const before = draft.slice(0, Math.max(0, caret))
  const last = before.lastIndexOf('@')
  const text = before.slice(last + 1)
  if (last === -1 || text.length > MENTION_QUERY_MAX || /[\r\n]| {2}| $/.test(text)) return null
  const start = before[last - 1] === '@' ? last - 1 : last
  if (start > 0 && !/\s/.test(before.charAt(start - 1))) return null
  return { kind: start < last ? 'folder' : 'file', text, start, end: before.length }
}

/** What follows the caret stays. */
export const applyMention = (
  draft: string,
  { kind, start, end }: MentionQuery,
  { fileName }: { fileName: string },
): { draft: string; caret: number } => {
  const written = `${draft.slice(0, start)}${mentionText(kind, fileName)} `
  return { draft: written + draft.slice(end), caret: written.length }
}
