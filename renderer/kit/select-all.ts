import type { KeyboardEvent } from 'react'

/** For fields in which nothing can be selected: the browser would select the whole page instead. */
export const keepSelectAll = (event: KeyboardEvent): void => {
  if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'a') event.preventDefault()
}
