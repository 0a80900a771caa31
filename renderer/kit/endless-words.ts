const LONGEST_WORD = 1_000

/**
 * The look of a text that may hold a word without end. To break it into lines, the browser measures all that is left of
 * it for each line wherever letters are kerned: 100,000 capitals took it 20 seconds.
 */
export const endlessWordLook = (text: string): { fontKerning: 'none' } | undefined =>
  text.split(/\s+/).some(({ length }) => length > LONGEST_WORD) ? { fontKerning: 'none' } : undefined
