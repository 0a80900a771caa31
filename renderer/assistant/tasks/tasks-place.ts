import { useEffect, useRef } from 'react'
import { useAppStore } from '../../shell/index.ts'
import { useEscape, usePlaceBeside } from '../page/rail-place.ts'

/** In a narrower window the tasks never open by themselves, and Escape closes them. */
const TASKS_BREAKPOINT = 1100

/** Set once the user has closed the tasks; it lasts for the run of the application. */
const COLLAPSED_KEY = 'orvanta:vyn-ai:tasks-collapsed'

const isWide = () => window.innerWidth >= TASKS_BREAKPOINT

const readDismissed = (): boolean => {
  try {
    return sessionStorage.getItem(COLLAPSED_KEY) === '1'
  } catch {
    return false // Without a storage nothing is remembered.
  }
}

const keepDismissed = (dismissed: boolean): void => {
  try {
    if (dismissed) sessionStorage.setItem(COLLAPSED_KEY, '1')
    else sessionStorage.removeItem(COLLAPSED_KEY)
  } catch {
    // It is still known for as long as the page is there.
  }
}

/**
 * The panel of background tasks beside the conversation, and the button that shows and hides it. While it keeps open,
 * Escape is for something else.
 */
export const useTasks = ({ keepsOpen = false } = {}) => {
  // Known before the page is drawn: nothing in it moves aside later.
  const [open, setOpen] = usePlaceBeside(() => isWide() && useAppStore.getState().tasksBeside)
  useEffect(() => {
    if (isWide()) useAppStore.setState({ tasksBeside: open })
  }, [open])
  const dismissed = useRef<boolean | null>(null)
  const toggle = useRef<HTMLButtonElement>(null)
  dismissed.current ??= readDismissed()

  const show = (next: boolean) => {
    dismissed.current = !next
    keepDismissed(!next)
    setOpen(next)
  }
  const close = () => {
    show(false)
    toggle.current?.focus()
  }
  useEscape(open && !keepsOpen, () => {
    if (!isWide()) close()
  })
  return {
    open,
    toggle,
    close,
    show: () => show(true),
    flip: () => show(!open),
    /** A task has begun that wasn't there before. */
    tellStarted: (): void => {
      if (!dismissed.current && isWide()) setOpen(true)
    },
  }
}

export type Tasks = ReturnType<typeof useTasks>
