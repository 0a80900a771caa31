import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'

/** In a window of at most this width the chats lie over the conversation. */
const RAIL_BREAKPOINT = 1000

export const isNarrow = () => window.innerWidth <= RAIL_BREAKPOINT

const onResize = (listener: () => void) => {
  window.addEventListener('resize', listener)
  return () => window.removeEventListener('resize', listener)
}

/**
 * Whether something beside the conversation is open. It never comes to lie over the conversation by itself: in a window
 * that has become narrow it waits until it is opened there, or until it has its room again.
 */
export const usePlaceBeside = (isOpenAtFirst: () => boolean) => {
  const place = useSyncExternalStore(onResize, () => (isNarrow() ? 'over' : 'beside'))
  const [open, setOpen] = useState(() => ({ over: false, beside: isOpenAtFirst() }))
  return [open[place], (next: boolean) => setOpen(last => ({ ...last, [place]: next }))] as const
}

/** What floats above the page has its own use for the key. */
const floating = '[role=dialog], [role=alertdialog], [role=menu], [role=listbox]'
/** A choice that was used once keeps its closed list in the page. */
const isFloating = (layer: Element) => layer.closest('[hidden]') === null

/** Hears an Escape that is meant for the page itself. */
export const useEscape = (active: boolean, onEscape: () => void): void => {
  const answer = useEffectEvent(onEscape)
  useEffect(() => {
    if (!active) return
    let isForLayer = false
    // By the time the key reaches the page, the layer that it closes has gone.
    const look = ({ key }: KeyboardEvent) => {
      // Only this key asks: to look through a long conversation takes its time.
      isForLayer = key === 'Escape' && [...document.querySelectorAll(floating)].some(isFloating)
    }
    const press = (event: KeyboardEvent) => {
      if (event.key === 'Escape' && !event.defaultPrevented && !event.isComposing && !isForLayer) answer()
    }
    window.addEventListener('keydown', look, true)
    window.addEventListener('keydown', press)
    return () => {
      window.removeEventListener('keydown', look, true)
      window.removeEventListener('keydown', press)
    }
  }, [active])
}

/**
 * The list of chats beside the conversation, and the button that shows and hides it. While it keeps open, Escape is for
 * something else.
 */
export const useRail = ({ keepsOpen = false } = {}) => {
  const [open, setOpen] = usePlaceBeside(() => !isNarrow())
  const toggle = useRef<HTMLButtonElement>(null)
  const close = () => {
    setOpen(false)
    toggle.current?.focus()
  }
  useEscape(open && !keepsOpen, close)
  return {
    open,
    toggle,
    close,
    flip: () => setOpen(!open),
    /** Whether the conversation was covered. */
    uncover: (): boolean => {
      const isOver = open && isNarrow()
      if (isOver) setOpen(false)
      return isOver
    },
  }
}

export type Rail = ReturnType<typeof useRail>
