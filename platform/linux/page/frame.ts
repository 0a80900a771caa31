// A window without a title bar is moved by the areas that the page marks with `data-window-drag`, and sized by its
// edges. The application moves it; the page only says where the pointer went down.

import type { Edge, Tell } from '../page-protocol.ts'

const EDGE = 5
const CORNER = 14
const interactive = 'a,button,input,select,textarea,label,summary,[role=button],[role=menuitem],[role=tab],[tabindex]'

const isHandle = (target: EventTarget | null): boolean => {
  if (!(target instanceof Element)) return false
  const area = target.closest('[data-window-drag]')
  const control = target.closest(interactive)
  return area !== null && (control === null || control.contains(area))
}

/** A window that fills the screen has no edges to pull. */
const fillsScreen = (): boolean => outerWidth >= screen.availWidth && outerHeight >= screen.availHeight

const edgeAt = ({ clientX: x, clientY: y }: MouseEvent): Edge | null => {
  const right = innerWidth - x
  const bottom = innerHeight - y
  if (Math.min(x, y, right, bottom) >= EDGE || fillsScreen()) return null
  const vertical = y < CORNER ? 'n' : bottom <= CORNER ? 's' : ''
  const horizontal = x < CORNER ? 'w' : right <= CORNER ? 'e' : ''
  return `${vertical}${horizontal}` as Edge
}

export const drawFrame = (tell: Tell): void => {
  let edge: Edge | null = null
  window.addEventListener(
    'pointermove',
    event => {
      const next = event.buttons === 0 ? edgeAt(event) : edge
      if (next === edge) return
      edge = next
      const style = document.documentElement?.style
      if (edge) style?.setProperty('cursor', `${edge}-resize`, 'important')
      else style?.removeProperty('cursor')
    },
    true,
  )
  window.addEventListener(
    'pointerdown',
    event => {
      if (event.button !== 0 || !event.isTrusted) return
      const pulled = edgeAt(event)
      if (pulled) {
        event.preventDefault()
        event.stopPropagation()
        tell('resize', pulled)
      } else if (isHandle(event.target)) tell('drag')
    },
    true,
  )
  window.addEventListener('dblclick', event => {
    if (event.button === 0 && event.isTrusted && isHandle(event.target)) tell('toggleMaximized')
  })
}
