// The browser offers a page many ways out of its window: links opened elsewhere, dropped files, keys of its own.
// The application decides about each, or it leads nowhere. A page that means harm may have replaced whatever it can
// reach, so only functions from taken.ts are called once it runs.

import { combination } from '../../keys.ts'
import type { Tell } from '../page-protocol.ts'
import { defineProperty, getter, matches, method } from './taken.ts'

const listen = method(EventTarget, 'addEventListener')
const unlisten = method(EventTarget, 'removeEventListener')
const prevent = method(Event, 'preventDefault')
const isPrevented = getter(Event, 'defaultPrevented')
const targetOf = getter(Event, 'target')
const pathOf = method(Event, 'composedPath')
const stops = {
  stopPropagation: method(Event, 'stopPropagation'),
  stopImmediatePropagation: method(Event, 'stopImmediatePropagation'),
}
const page = window

/** Runs `act` after every listener of the page, and tells whether the page left the event alone. */
const afterPage = (type: string, event: Event, act: (leftAlone: boolean) => void): void => {
  const last = () => act(!isPrevented(event))
  listen(page, type, last, { __proto__: null, once: true } as AddEventListenerOptions)
  const hook = (name: keyof typeof stops) =>
    defineProperty(event, name, {
      __proto__: null,
      configurable: true,
      value() {
        unlisten(page, type, last)
        stops[name](event)
        act(false)
      },
    } as PropertyDescriptor)
  hook('stopPropagation')
  hook('stopImmediatePropagation')
}

const addressReaders = [getter(HTMLAnchorElement, 'href'), getter(HTMLAreaElement, 'href')] as const
const svgAddress = getter(SVGAElement, 'href')

/** An empty text for a link that leads nowhere, null where there is none. */
const linkOf = (event: Event): string | null => {
  const path = pathOf(event)
  for (let at = 0; at < path.length; at++) {
    for (let kind = 0; kind < 2; kind++) {
      try {
        return (addressReaders[kind] as (typeof addressReaders)[0])(path[at] as HTMLAnchorElement)
      } catch {
        // Not of this kind.
      }
    }
    try {
      svgAddress(path[at] as SVGAElement)
      return ''
    } catch {
      // No link.
    }
  }
  return null
}

const mouse = {
  button: getter(MouseEvent, 'button'),
  ctrl: getter(MouseEvent, 'ctrlKey'),
  shift: getter(MouseEvent, 'shiftKey'),
  meta: getter(MouseEvent, 'metaKey'),
  alt: getter(MouseEvent, 'altKey'),
}

const guardLinks = (tell: Tell): void => {
  const onClick = (event: MouseEvent) => {
    // What the page opens by itself is opened once for each click of the user.
    if (event.isTrusted) tell('clicked')
    const link = linkOf(event)
    if (link === null) return
    const open = () => {
      prevent(event)
      if (event.isTrusted) tell('open', link)
    }
    if (mouse.button(event) === 1 || mouse.ctrl(event) || mouse.shift(event) || mouse.meta(event)) open()
    else if (mouse.alt(event)) prevent(event)
    else if (matches(/^(?:mailto|tel):/, link)) afterPage('click', event, leftAlone => leftAlone && open())
  }
  listen(page, 'click', onClick as EventListener, true)
  listen(page, 'auxclick', onClick as EventListener, true)
  // The browser's own menu opens links, shows sources and prints.
  listen(page, 'contextmenu', event => afterPage('contextmenu', event, () => prevent(event)), true)
}

const dataOf = getter(DragEvent, 'dataTransfer')
const typesOf = getter(DataTransfer, 'types')
const { set: setEffect } = Object.getOwnPropertyDescriptor(DataTransfer.prototype, 'dropEffect') ?? {}
const { apply } = Reflect

const tagOf = getter(Element, 'localName')
const isEditableElement = getter(HTMLElement, 'isContentEditable')
const isEditable = (target: EventTarget | null): boolean => {
  try {
    const tag = tagOf(target as Element)
    return tag === 'textarea' || tag === 'input' || isEditableElement(target as HTMLElement)
  } catch {
    return false // No element of a page.
  }
}

const hasFiles = (data: DataTransfer | null): boolean => {
  const types = data ? typesOf(data) : []
  for (let at = 0; at < types.length; at++) if (types[at] === 'Files') return true
  return false
}

const guardDrops = (): void => {
  const guardDrop = (type: 'dragover' | 'drop') =>
    listen(
      page,
      type,
      event =>
        afterPage(type, event, leftAlone => {
          const data = dataOf(event as DragEvent)
          if (isEditable(targetOf(event)) && !hasFiles(data)) return
          prevent(event)
          if (leftAlone && data && setEffect) apply(setEffect, data, ['none'])
        }),
      true,
    )
  guardDrop('dragover')
  guardDrop('drop')
}

interface Destination {
  url: string
}
interface NavigateEvent extends Event {
  destination: Destination
}

/** Web addresses are decided by the application when they are asked for; no others are reachable. */
const guardNavigation = (): void => {
  const { navigation, NavigateEvent, NavigationDestination } = globalThis as unknown as {
    navigation: EventTarget
    NavigateEvent: { prototype: NavigateEvent }
    NavigationDestination: { prototype: Destination }
  }
  const destinationOf = getter(NavigateEvent, 'destination')
  const urlOf = getter(NavigationDestination, 'url')
  listen(navigation, 'navigate', event => {
    if (!matches(/^https?:/, urlOf(destinationOf(event as NavigateEvent)))) prevent(event)
  })
}

/** What text fields and lists do with keys by themselves. */
const editing =
  /^(Control\+([ACVXZY]|Shift\+[ZV]|(Shift\+)?(Arrow\w+|Home|End|Enter|Space|Backspace)|Delete|Insert)|Alt\+Arrow(Up|Down))$/

const keyboard = {
  key: getter(KeyboardEvent, 'key'),
  code: getter(KeyboardEvent, 'code'),
  ctrlKey: getter(KeyboardEvent, 'ctrlKey'),
  altKey: getter(KeyboardEvent, 'altKey'),
  shiftKey: getter(KeyboardEvent, 'shiftKey'),
  metaKey: getter(KeyboardEvent, 'metaKey'),
  isComposing: getter(KeyboardEvent, 'isComposing'),
  modifier: method(KeyboardEvent, 'getModifierState'),
}

const guardKeys = (tell: Tell, browserKeys: string[]): void => {
  const leftToBrowser: Record<string, true> = Object.create(null)
  for (const keys of browserKeys) leftToBrowser[keys] = true
  const onKey = (event: KeyboardEvent) => {
    const stroke = {
      key: keyboard.key(event),
      code: keyboard.code(event),
      ctrlKey: keyboard.ctrlKey(event),
      altKey: keyboard.altKey(event),
      shiftKey: keyboard.shiftKey(event),
      metaKey: keyboard.metaKey(event),
    }
    const { key, ctrlKey, altKey, shiftKey, metaKey } = stroke
    const isCommand = ctrlKey || altKey || metaKey || matches(/^(F\d+|Browser\w+|Launch\w+)$/, key)
    const opensTasks = shiftKey && key === 'Escape'
    const isModifier = matches(/^(Control|Alt|AltGraph|Shift|Meta)$/, key)
    // A letter chooses in a list. Whoever writes a text sets nothing off by its signs.
    const isSign = key === ' ' || (!isCommand && matches(/^.$/u, key))
    if (event.isTrusted && (key === 'Enter' || (isSign && !isEditable(pathOf(event)[0] ?? null)))) tell('pressed')
    if ((!isCommand && !opensTasks) || isModifier) return
    if (keyboard.isComposing(event) || keyboard.modifier(event, 'AltGraph')) return
    const pressed = combination(stroke)
    if (matches(editing, pressed)) return
    afterPage('keydown', event, leftAlone => {
      if (leftAlone && leftToBrowser[pressed]) return
      prevent(event)
      if (leftAlone && event.isTrusted) tell('key', pressed)
    })
  }
  listen(page, 'keydown', onKey as EventListener, true)
}

export const guard = (tell: Tell, browserKeys: string[]): void => {
  guardLinks(tell)
  guardDrops()
  guardNavigation()
  guardKeys(tell, browserKeys)
}
