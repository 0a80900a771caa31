import { type ClipboardEvent, useState } from 'react'
import { beginning } from '../../shared/plain-checks.ts'
import type { TextLimits } from '../../shared/requests/shapes.ts'

/**
 * Keeps out of a text field what could not be sent, and says so. Control characters come with what is pasted: in one line
 * they become blanks. What doesn't fit is taken from the text that was put in, not from the end of what stood there. A
 * stored text that is longer may stay and become shorter.
 */
export const useFitting = (limits: TextLimits | undefined, held: unknown) => {
  const [said, setSaid] = useState({ note: '', text: '' })
  const room = Math.max(limits?.maximum ?? 0, typeof held === 'string' ? held.length : 0)
  const cleaned = (text: string): string =>
    limits?.severalLines
      ? text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, ' ')
      : text.replace(/[\u0000-\u001f\u007f]/g, ' ')
  const say = (text: string, isCut: boolean, isChanged: boolean) => {
    const full = `No more than ${limits?.maximum.toLocaleString('en')} characters fit here.`
    setSaid({ text, note: isCut ? full : isChanged ? 'Tabs and line breaks became blanks.' : '' })
  }
  /** Call it first when the text changes. */
  const keepFitting = (field: HTMLInputElement | HTMLTextAreaElement): void => {
    if (!limits) return
    const { value, selectionEnd } = field
    const clean = cleaned(value)
    const after = clean.slice(selectionEnd ?? clean.length)
    const before = clean.slice(0, clean.length - after.length)
    const kept = clean.length > room ? beginning(before, Math.max(0, room - after.length)) : before
    const text = kept + after
    if (text !== value) {
      field.value = text
      if (selectionEnd !== null) field.setSelectionRange(kept.length, kept.length)
    }
    say(text, kept !== before, clean !== value)
  }
  /** For `onPaste`: Undo brings back what was pasted over only when nothing has to be put right afterwards. */
  const pasteFitting = (event: ClipboardEvent<HTMLInputElement | HTMLTextAreaElement>): void => {
    const field = event.currentTarget
    const { value, selectionStart, selectionEnd } = field
    if (!limits || field.readOnly || selectionStart === null || selectionEnd === null) return
    const copied = event.clipboardData.getData('text')
    // The browser itself does this much.
    const pasted = limits.severalLines
      ? copied.replace(/\r\n?/g, '\n')
      : copied.replace(/[\r\n]+$/, '').replace(/\r\n?|\n/g, ' ')
    const clean = cleaned(pasted)
    const kept = beginning(clean, Math.max(0, room - value.length + selectionEnd - selectionStart))
    if (kept === pasted) return
    event.preventDefault()
    document.execCommand('insertText', false, kept)
    say(field.value, kept !== clean, true)
  }
  // Another text that wasn't typed, as after a choice from a search's list, has nothing to explain.
  const note = typeof held === 'string' && held !== said.text ? '' : said.note
  return { note, keepFitting, pasteFitting }
}
