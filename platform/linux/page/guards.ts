// The browser offers a page many ways out of its window: links opened elsewhere, dropped files, keys of its own.
// The application decides about each, or it leads nowhere.

import { combination } from '../../keys.ts'
import type { Send } from './port.ts'

/** Runs `act` after every listener of the page, and tells whether the page left the event alone. */
const afterPage = (event: Event, act: (leftAlone: boolean) => void): void => {
  const last = () => act(!event.defaultPrevented)
  window.addEventListener(event.type, last, { once: true })
  for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
    const stop = event[name]
    Object.defineProperty(event, name, {
      configurable: true,
      value() {
        window.removeEventListener(event.type, last)
        stop.call(event)
        act(false)
      },
    })
  }
}

const isEditable = (target: EventTarget | null): boolean =>
  target instanceof HTMLTextAreaElement ||
  target instanceof HTMLInputElement ||
  (target instanceof HTMLElement && target.isContentEditable)

const linkOf = (event: Event): string | null => {
  for (const element of event.composedPath()) {
    if (element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement) return element.href || null
    if (element instanceof SVGAElement) return new URL(element.href.baseVal, document.baseURI).href
  }
  return null
}

const guardLinks = (send: Send): void => {
  const onClick = (event: MouseEvent) => {
    const elsewhere = event.button === 1 || event.ctrlKey || event.shiftKey || event.metaKey
    if (!elsewhere && !event.altKey) return
    const link = linkOf(event)
    if (link === null) return
    event.preventDefault()
    if (elsewhere) send(['open', link])
  }
  window.addEventListener('click', onClick, true)
  window.addEventListener('auxclick', onClick, true)
  // The browser's own menu opens links, shows sources and prints.
  window.addEventListener('contextmenu', event => afterPage(event, () => event.preventDefault()), true)
}

const guardDrops = (): void => {
  for (const type of ['dragover', 'drop'] as const) {
    window.addEventListener(
      type,
      event =>
        afterPage(event, leftAlone => {
          if (isEditable(event.target) && !event.dataTransfer?.types.includes('Files')) return
          event.preventDefault()
          if (leftAlone && event.dataTransfer) event.dataTransfer.dropEffect = 'none'
        }),
      true,
    )
  }
}

interface NavigateEvent extends Event {
  destination: { url: string }
}

/** Web addresses are decided by the application when they are asked for; no others are reachable. */
const guardNavigation = (): void => {
  const navigation = (globalThis as unknown as { navigation: EventTarget }).navigation
  navigation.addEventListener('navigate', event => {
    if (!/^https?:/.test((event as NavigateEvent).destination.url)) event.preventDefault()
  })
}

/** What text fields and lists do with keys by themselves. */
const editing =
  /^(Control\+([ACVXZY]|Shift\+[ZV]|(Shift\+)?(Arrow\w+|Home|End|Enter|Space|Backspace)|Delete|Insert)|Alt\+Arrow(Up|Down))$/

const guardKeys = (send: Send, browserKeys: string[]): void => {
  window.addEventListener(
    'keydown',
    event => {
      const { key, ctrlKey, altKey, metaKey, shiftKey } = event
      const isCommand = ctrlKey || altKey || metaKey || /^(F\d+|Browser\w+|Launch\w+)$/.test(key)
      const opensTasks = shiftKey && key === 'Escape'
      const isModifier = /^(Control|Alt|AltGraph|Shift|Meta)$/.test(key)
      if ((!isCommand && !opensTasks) || isModifier || event.isComposing || event.getModifierState('AltGraph')) return
      const pressed = combination(event)
      if (editing.test(pressed)) return
      afterPage(event, leftAlone => {
        if (leftAlone && browserKeys.includes(pressed)) return
        event.preventDefault()
        if (leftAlone) send(['key', pressed])
      })
    },
    true,
  )
}

export const guard = (send: Send, browserKeys: string[]): void => {
  guardLinks(send)
  guardDrops()
  guardNavigation()
  guardKeys(send, browserKeys)
}
