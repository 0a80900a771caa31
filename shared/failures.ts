export const errorText = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure))

/** The sentence that a failure brings along, or the given one when it has none. */
export const messageOf = (failure: unknown, fallback: string): string =>
  (failure instanceof Error && failure.message) || fallback

/** What the screens decide by. The sentence of a failure is for people alone, and may come from a server. */
const failureKinds = [
  /** The account may not do or see this, or no longer. */
  'refused',
  /** What was asked for isn't there, or no longer. */
  'gone',
  /** The business can't be reached, or nothing usable came back. */
  'unavailable',
  /** The business has answered, but not with what it was asked for: the sentence tells why. */
  'declined',
  /** This back end can't do it at all, however often it is asked. */
  'unsupported',
  /** What was to be made is there already. */
  'exists',
  /** The person has to confirm who they are once more. */
  'identity',
] as const
export type FailureKind = (typeof failureKinds)[number]

/** A failure that the screens can tell from others. Kinds cross the bridge, classes don't. */
export class KnownFailure extends Error {
  constructor(
    readonly kind: FailureKind,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export const failureKind = (failure: unknown): FailureKind | undefined => {
  if (!(failure instanceof Error && 'kind' in failure)) return undefined
  return failureKinds.find(kind => kind === failure.kind)
}

export const failureOf = (message: string, kind: FailureKind | undefined): Error =>
  kind ? new KnownFailure(kind, message) : new Error(message)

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
