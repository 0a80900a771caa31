import type { PointerEvent } from 'react'

/** For a list's `onPointerOver`: gives a text that its place cuts off a tooltip with the whole of it. */
export const tellCutText = ({ target }: PointerEvent): void => {
  if (
    !(target instanceof HTMLElement) ||
    !target.matches('strong, small, [role=cell], [role=columnheader], [role=combobox] > span, [data-cut-id]')
  )
    return
  // Of an id only the beginning is cut.
  const whole = target.matches('[data-cut-id]') ? target.parentElement : target
  target.title = target.scrollWidth > target.clientWidth ? (whole?.textContent ?? '') : ''
}
