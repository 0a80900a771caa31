import type { DragEvent } from 'react'

/** Whether a drag leaves the element that hears of it, and not only something inside it. */
export const dragLeaves = ({ currentTarget, relatedTarget }: DragEvent): boolean =>
  !(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))
