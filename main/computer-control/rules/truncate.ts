/** At most so much of a text, never through the middle of a character: half of one is no text. */
export const beginning = (text: string, length: number): string => text.slice(0, length).replace(/[\ud800-\udbff]$/, '')

export const truncate = (text: string, maximum: number): string =>
  text.length <= maximum ? text : `${beginning(text, maximum - 1).trimEnd()}…`
