/*
 * Shortens text to a maximum length that includes the ellipsis.
 */
import { beginning } from '../../../shared/plain-checks.ts'

export const truncate = (text: string, maximum: number): string =>
  text.length <= maximum ? text : `${beginning(text, maximum - 1).trimEnd()}…`
