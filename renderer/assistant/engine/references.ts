// Files and folders that a message refers to, and how they stand in its text: "@name" for a file, "@@name" for a folder.

import { VYN_AI_MAX_REFERENCES, type VynAiReference } from '../../../shared/assistant/index.ts'

export const referenceKey = ({ kind, id }: Pick<VynAiReference, 'kind' | 'id'>): string => `${kind}:${id}`

export const mentionText = (kind: VynAiReference['kind'], name: string): string =>
  `${kind === 'folder' ? '@@' : '@'}${name}`

/** Each item once, and no more than a message may carry. */
export const withReference = (
  current: readonly VynAiReference[],
  reference: VynAiReference,
): readonly VynAiReference[] =>
  current.length >= VYN_AI_MAX_REFERENCES || current.some(held => referenceKey(held) === referenceKey(reference))
    ? current
    : [...current, reference]

export const appendMentionText = (draft: string, { kind, name }: VynAiReference): string => {
  const mention = mentionText(kind, name)
  if (draft.includes(mention)) return draft
  const before = draft.trimEnd()
  return `${before}${before && ' '}${mention} `
}

/** Takes the reference's first mention out of the draft, with one space after it. */
export const removeMentionText = (draft: string, { kind, name }: VynAiReference): string => {
  const mention = mentionText(kind, name)
  const start = draft.indexOf(mention)
  if (start === -1) return draft
  const rest = draft.slice(start + mention.length)
  return draft.slice(0, start) + (rest.startsWith(' ') ? rest.slice(1) : rest)
}
