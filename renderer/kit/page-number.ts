import { useState } from 'react'

/** A list in numbered pages. */
export interface NumberedPages {
  current: number
  count: number
  turnTo: (page: number) => void
}

/**
 * Which page of a selection is shown, and how to turn to another. Every other selection begins at its first page, one
 * that was left and comes back too.
 */
export const usePageNumber = (selection: string): [current: number, turnTo: NumberedPages['turnTo']] => {
  const [chosen, setChosen] = useState({ selection, page: 1 })
  if (chosen.selection !== selection) setChosen({ selection, page: 1 })
  return [chosen.selection === selection ? chosen.page : 1, page => setChosen({ selection, page })]
}
