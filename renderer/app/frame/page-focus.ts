import { type RefObject, useEffect } from 'react'
import { isFocusLost } from '../../kit/index.ts'

const ENTRIES = '[role=row], li'
const CONTROLS = 'button:enabled, a[href], input:enabled'
const LAYERS = ':is([role=dialog], [role=alertdialog], [role=menu], [role=listbox])'
const OPEN_LAYERS = `${LAYERS}[data-open]`
/** Whoever closes, deletes or opens something often gives the focus a place of its own, a moment later. */
const MOMENT_MS = 50

/** Gives the focus to the entry's first control; answers whether it has it. */
const enter = (entry: Element | null): boolean => {
  const control = entry?.matches(CONTROLS) ? entry : entry?.querySelector(CONTROLS)
  if (!(control instanceof HTMLElement)) return false
  control.focus()
  return document.activeElement === control
}

/** The page, or the record that stands over its list and keeps the keys to itself. */
const placeIn = (page: HTMLElement | null) => page?.querySelector<HTMLElement>('[role=dialog]') ?? page

/**
 * The page takes the focus when another one has come, and when what had it is gone: otherwise the keys would scroll
 * nothing, and Tab would begin at the window's first button. In a list the entry that takes the place of a deleted one
 * has it.
 */
export const usePageFocus = (page: RefObject<HTMLElement | null>, path: string): void => {
  useEffect(() => {
    let timer: number | undefined
    /** The entry of a list that had the focus last, and those after and before it. */
    let last: { entry: Element; beside: (Element | null)[] } | null = null

    const find = () => {
      timer = undefined
      if (!isFocusLost() || document.activeElement === page.current || document.querySelector(OPEN_LAYERS)) return
      const place = placeIn(page.current)
      const isDeleted = last?.entry.isConnected === false
      if (place === page.current && isDeleted && last?.beside.some(enter)) return
      place?.focus({ preventScroll: true })
    }
    const look = () => {
      timer ??= window.setTimeout(find, MOMENT_MS)
    }
    const remember = ({ target }: FocusEvent) => {
      if (!(target instanceof Element) || target === page.current || !page.current?.contains(target)) return
      const entry = target.closest(ENTRIES)
      if (entry) last = { entry, beside: [entry.nextElementSibling, entry.previousElementSibling] }
      // A record that was deleted in its drawer stood in the list.
      else if (!target.closest('[role=dialog]')) last = null
    }
    const leave = (event: FocusEvent) => {
      // What stands beside it may have changed since it came.
      remember(event)
      if (!event.relatedTarget) look()
    }
    // A layer that closes may have had no focus to lose.
    const layers = new MutationObserver(look)
    layers.observe(document.body, { childList: true })
    document.addEventListener('focusin', remember)
    document.addEventListener('focusout', leave)
    return () => {
      window.clearTimeout(timer)
      layers.disconnect()
      document.removeEventListener('focusin', remember)
      document.removeEventListener('focusout', leave)
    }
  }, [page])

  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever another page has come
  useEffect(() => {
    const origin = document.activeElement
    // Once what led here, such as a search, has closed.
    const timer = window.setTimeout(() => {
      const focused = document.activeElement
      if (page.current?.contains(focused) || focused?.closest(`${OPEN_LAYERS}, [aria-expanded=true]`)) return
      // The user has moved the focus meanwhile. From a layer that closes it moves by itself, which doesn't count.
      if (!isFocusLost() && focused !== origin && !origin?.closest(LAYERS)) return
      placeIn(page.current)?.focus({ preventScroll: true })
    }, MOMENT_MS)
    return () => window.clearTimeout(timer)
  }, [page, path])
}
