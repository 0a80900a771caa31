import type { PointerEvent } from 'react'

/** For a list's `onPointerOver`: gives a text that its place cuts off a tooltip with the whole of it. */
export const tellCutText = ({ target }: PointerEvent): void => {
  if (
    !(target instanceof HTMLElement) ||
    !target.matches('strong, small, [role=cell], [role=columnheader], [role=combobox] > span')
  )
    return
  target.title = target.scrollWidth > target.clientWidth ? (target.textContent ?? '') : ''
}
