// One dispatcher for the keyboard commands, whether a key or the application menu gave them.

import { useEffect, useEffectEvent } from 'react'
import {
  alternateShortcutKeys,
  type ShortcutCommand,
  shortcutCommands,
  shortcutKeys,
} from '../../../shared/shortcuts.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { isAnythingUnsaved } from '../../kit/index.ts'
import { isDarwin } from './shortcut-hints.ts'

/** A key press and the menu can deliver the same command twice. */
export const DUPLICATE_WINDOW_MS = 250

const editableArea = ['""', '"true" i', '"plaintext-only" i'].map(value => `[contenteditable=${value}]`).join()

/** Whether text is typed there. */
export const isEditableTarget = (target: EventTarget | null): boolean => {
  if (!(target instanceof Element)) return false
  return target.matches('input, textarea, select') || target.closest(editableArea) !== null
}

type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'target'>

export const shortcutFromKey = (event: KeyPress, darwin: boolean): ShortcutCommand | null => {
  const [primary, other] = darwin ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey]
  if (!primary || other || event.altKey || event.shiftKey) return null
  const key = event.key.length === 1 ? event.key.toUpperCase() : event.key
  const command = shortcutCommands.find(name => alternateShortcutKeys[name] === key || shortcutKeys[name] === key)
  // In a text this key selects everything.
  return !command || (command === 'vyn-ai' && isEditableTarget(event.target)) ? null : command
}

/** The others open something above the page, or act on it. A key is pressed by mistake more easily than a button. */
const leavesPage = (command: ShortcutCommand): boolean => command === 'vyn-ai'

type Listener = (command: ShortcutCommand) => void
interface SaveRef {
  current: () => void
}

const listeners = new Set<Listener>()
const saveRefs: SaveRef[] = []
let last: { command: ShortcutCommand; at: number } | null = null

/** Hears every command but "save", which belongs to the form on screen. */
export const onShortcut = (listener: Listener): (() => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export const registerSaveRef = (ref: SaveRef): (() => void) => {
  saveRefs.push(ref)
  return () => {
    const place = saveRefs.lastIndexOf(ref)
    if (place >= 0) saveRefs.splice(place, 1)
  }
}

export const activeSaveHandler = (): (() => void) | null => saveRefs.at(-1)?.current ?? null

/** Whether anybody received the command. */
export const dispatchShortcut = (command: ShortcutCommand, now = Date.now()): boolean => {
  // The computer's clock may have been set back since.
  if (last?.command === command && Math.abs(now - last.at) < DUPLICATE_WINDOW_MS) return false
  last = { command, at: now }
  if (command === 'save') {
    const save = activeSaveHandler()
    save?.()
    return save !== null
  }
  const present = [...listeners]
  for (const listener of present) listener(command)
  return present.length > 0
}

export const useShortcut = (command: ShortcutCommand, handler: () => void): void => {
  const answer = useEffectEvent(handler)
  useEffect(() => onShortcut(given => given === command && answer()), [command])
}

/** Makes a form answer "save" while it is the newest on screen. */
export const useSaveShortcut = (handler: () => void): void => {
  const answer = useEffectEvent(handler)
  useEffect(() => registerSaveRef({ current: () => answer() }), [])
}

/** Listens to the keys and to the application menu. Called once, at the root. */
export const useShortcutSources = (): void => {
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.repeat) return
      const command = shortcutFromKey(event, isDarwin())
      if (!command) return
      event.preventDefault()
      if (!leavesPage(command) || !isAnythingUnsaved()) dispatchShortcut(command)
    }
    window.addEventListener('keydown', press)
    const stop = desktopBridge().app.onShortcut(command => void dispatchShortcut(command))
    return () => {
      window.removeEventListener('keydown', press)
      stop()
    }
  }, [])
}
