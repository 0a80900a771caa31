// Keyboard shortcuts as one text for each combination ("Control+Shift+S"), so that the menu and the page agree on them.

import type { AppWindow, MenuItem, MenuRole } from './index.ts'

export interface Keystroke {
  key: string
  /** The key's place on the keyboard, for alphabets that have no such letter. */
  code: string
  ctrlKey: boolean
  altKey: boolean
  shiftKey: boolean
  metaKey: boolean
}

const signs: Record<string, string> = { '+': 'Plus', '=': 'Plus', '-': 'Minus', _: 'Minus', ' ': 'Space' }

const letters: Record<string, string> = Object.create(null)
for (const letter of 'ABCDEFGHIJKLMNOPQRSTUVWXYZ') {
  letters[letter] = letter
  letters[letter.toLowerCase()] = letter
}

/** It also runs in pages that may have replaced every function of the language, so it calls none. */
export const combination = ({ key, code, ctrlKey, altKey, shiftKey, metaKey }: Keystroke): string => {
  const place = letters[code[3] ?? '']
  const letter = letters[key] ?? (code === `Key${place}` ? place : undefined)
  const name = letter ?? signs[key] ?? key
  // What Shift adds to a sign is already in the sign.
  const shift = shiftKey && (letter !== undefined || name.length > 1) && !(key in signs && key !== ' ')
  const held = `${ctrlKey ? 'Control+' : ''}${altKey ? 'Alt+' : ''}${shift ? 'Shift+' : ''}${metaKey ? 'Command+' : ''}`
  return held + name
}

/** An accelerator's parts in the order that `combination` writes. */
const normalized = (accelerator: string): string => {
  const parts = accelerator.split('+')
  const name = parts.pop() ?? ''
  return [...['Control', 'Alt', 'Shift', 'Command'].filter(part => parts.includes(part)), name].join('+')
}

const roleKeys: Partial<Record<MenuRole, string[]>> = {
  quit: ['Control+Q'],
  close: ['Control+W'],
  minimize: ['Control+M'],
  reload: ['Control+R', 'F5'],
  toggleDevTools: ['Control+Shift+I'],
  resetZoom: ['Control+0'],
  zoomIn: ['Control+Plus'],
  zoomOut: ['Control+Minus'],
  togglefullscreen: ['F11'],
}

export type MenuAction = (() => void) | MenuRole

/** What each combination does, by the menu. The first item that claims a combination keeps it. */
export const menuKeys = (menu: MenuItem[]): Map<string, MenuAction> => {
  const actions = new Map<string, MenuAction>()
  const claim = (keys: string, action: MenuAction) => {
    if (!actions.has(keys)) actions.set(keys, action)
  }
  const visit = (items: MenuItem[]) => {
    for (const item of items) {
      if ('submenu' in item) visit(item.submenu)
      else if ('role' in item) for (const keys of roleKeys[item.role] ?? []) claim(keys, item.role)
      else if ('click' in item && item.accelerator) claim(normalized(item.accelerator), item.click)
    }
  }
  visit(menu)
  return actions
}

/** Does what a combination stands for, if anything. Other standard items have no meaning for a window. */
export const perform = (
  action: MenuAction | undefined,
  window: Pick<AppWindow, 'close' | 'minimize'>,
  application: { quit(): void },
): void => {
  if (typeof action === 'function') action()
  else if (action === 'quit') application.quit()
  else if (action === 'close') window.close()
  else if (action === 'minimize') window.minimize()
}
