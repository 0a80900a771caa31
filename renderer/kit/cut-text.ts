import type { PointerEvent } from 'react'
import money from './money.module.css'

const TEXTS = `strong, small, [role=cell], [role=columnheader], [role=combobox] > span, [data-cut-id], .${money.money}`

const isCut = ({ scrollWidth, clientWidth }: HTMLElement) => scrollWidth > clientWidth

/** For a list's `onPointerOver`: gives a text that its place cuts off a tooltip with the whole of it. */
export const tellCutText = ({ target }: PointerEvent): void => {
  if (!(target instanceof HTMLElement)) return
  // An amount is cut off by its own place or by the cell around it.
  const amount = target.closest<HTMLElement>(`.${money.money}`)
  const text = amount && !isCut(amount) ? amount.closest<HTMLElement>('[role=cell]') : (amount ?? target)
  if (!text?.matches(TEXTS)) return
  // Of an id only the beginning is cut.
  const whole = text.matches('[data-cut-id]') ? text.parentElement : text
  text.title = isCut(text) ? (whole?.textContent ?? '') : ''
}
