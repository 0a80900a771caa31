const FALLBACK = 'Orvanta could not complete that action.'
const CLASS_NAME = /^(?:[A-Z][A-Za-z0-9_]*)?Error:\s+/

/** The sentence for the user in a failure's text, without the names of up to two error classes before it. */
const unwrapIpcMessage = (text: string): string =>
  text.replace(CLASS_NAME, '').replace(CLASS_NAME, '').trim() || FALLBACK

export const businessMessage = (failure: unknown): string => {
  if (failure instanceof Error) return unwrapIpcMessage(failure.message)
  return typeof failure === 'string' ? unwrapIpcMessage(failure) : FALLBACK
}
