export const errorText = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure))

/** The sentence that a failure brings along, or the given one when it has none. */
export const messageOf = (failure: unknown, fallback: string): string =>
  (failure instanceof Error && failure.message) || fallback
