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

/**
 * Where the reference's first mention begins, or -1. What follows another "@" mentions a folder of that name, and the
 * message may refer to something whose name only begins with this one.
 */
const placeOfMention = (draft: string, mention: string, references: readonly VynAiReference[]): number => {
  const longer = references
    .map(({ kind, name }) => mentionText(kind, name))
    .filter(other => other !== mention && other.startsWith(mention))
  const isOther = (place: number) => draft[place - 1] === '@' || longer.some(other => draft.startsWith(other, place))
  let place = draft.indexOf(mention)
  while (place >= 0 && isOther(place)) place = draft.indexOf(mention, place + 1)
  return place
}

/** `references` are those of the whole message. */
export const appendMentionText = (
  draft: string,
  { kind, name }: VynAiReference,
  references: readonly VynAiReference[],
): string => {
  const mention = mentionText(kind, name)
  if (placeOfMention(draft, mention, references) >= 0) return draft
  const before = draft.trimEnd()
  return `${before}${before && ' '}${mention} `
}

/** Takes the reference's first mention out of the draft, with one space after it. */
export const removeMentionText = (
  draft: string,
  { kind, name }: VynAiReference,
  references: readonly VynAiReference[],
): string => {
  const mention = mentionText(kind, name)
  const start = placeOfMention(draft, mention, references)
  if (start === -1) return draft
  const rest = draft.slice(start + mention.length)
  return draft.slice(0, start) + (rest.startsWith(' ') ? rest.slice(1) : rest)
}
