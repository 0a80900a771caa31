export const errorText = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure))

/** The sentence that a failure brings along, or the given one when it has none. */
export const messageOf = (failure: unknown, fallback: string): string =>
  (failure instanceof Error && failure.message) || fallback

const systemSentences: Record<string, string> = {
  ENOSPC: 'There is not enough space left on the disk.',
  EDQUOT: 'There is not enough space left on the disk.',
  EROFS: 'That disk can only be read.',
  EACCES: 'Orvanta may not use that file or folder.',
  EPERM: 'Orvanta may not use that file or folder.',
  ENOENT: 'That file or folder is no longer there.',
}

/** The failure as the user may read it: the system's own words name its calls, and paths that nobody chose. */
export const withoutSystemWords = (failure: unknown): unknown => {
  if (!(failure instanceof Error && 'syscall' in failure && 'code' in failure)) return failure
  const sentence = systemSentences[String(failure.code)] ?? 'A file of this computer could not be used.'
  return new Error(sentence, { cause: failure })
}
