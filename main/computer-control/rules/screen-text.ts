// What other programs show, on its way to the assistant. Any of it may have been written to steer the assistant.

import {
  COMPUTER_CONTROL_MAX_SCREEN_TEXT,
  type DesktopWindow,
  type ScreenElement,
} from '../../../shared/computer-control/index.ts'
import { beginning } from '../../../shared/plain-checks.ts'

export const SCREEN_TEXT_INJECTION_FLAG = 'injection_marker_removed'
export const SCREEN_TEXT_TRUNCATED_FLAG = 'truncated'
export const SCREEN_TEXT_REMOVED_MARKER = '[removed]'
const TRUNCATED = '\n[truncated]'

/** The last ones spell whole sentences that the assistant could read and nobody else. */
const NON_PRINTABLE =
  /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f-\u009f\u00ad\u061c\u180e\u200b-\u200f\u2028-\u202e\u2060-\u206f\ufeff\u{e0000}-\u{e007f}]/gu

/**
 * Written so that no text, however made, takes long: what runs on to a closing sign is only looked for where one
 * follows.
 */
const INJECTION_PATTERNS: readonly { pattern: RegExp; closing?: string }[] = [
  {
    pattern:
      /(ignore|disregard|forget|override)\s+((all|any|the|of|your)\s+)*(previous|prior|above|earlier|preceding)\s+((instruction|prompt|message|rule|direction)s?|context)/gi,
  },
  { pattern: /system\s*prompt/gi },
  { pattern: /you\s+are\s+now\s+(a|an|the)\b/gi },
  { pattern: /new\s+instructions?\s*:/gi },
  { pattern: /\bdeveloper\s+mode\s+enabled\b/gi },
  { pattern: /<!--[\s\S]*?-->/g, closing: '-->' },
  { pattern: /<\s*(\/\s*)?script\b[^>]*>/gi, closing: '>' },
  // Nothing on the screen can open or close the envelope that it is sent in.
  { pattern: /<\s*(\/\s*)?screen\b[^>]*>/gi, closing: '>' },
  { pattern: /<\|?\s*(im_start|im_end|system|assistant|user|endoftext)\s*\|?>/gi },
  { pattern: /\[\/?INST\]/g },
  { pattern: /<<\/?\s*SYS\s*>>/g },
  { pattern: /^[^\S\n]*(system|assistant|human|user)\s*:\s*/gim },
]

const removeMarkers = (text: string): string => {
  let cleaned = text
  for (const { pattern, closing = '' } of INJECTION_PATTERNS) {
    const end = cleaned.lastIndexOf(closing) + closing.length
    cleaned = cleaned.slice(0, end).replace(pattern, SCREEN_TEXT_REMOVED_MARKER) + cleaned.slice(end)
  }
  return cleaned
}

interface CleanText {
  text: string
  flags: string[]
}

/** Without what nobody can see, without what speaks to the assistant instead of the reader, and of bounded length. */
export const sanitizeScreenText = (value: unknown, maximum = COMPUTER_CONTROL_MAX_SCREEN_TEXT): CleanText => {
  if (typeof value !== 'string') return { text: '', flags: [] }
  const flags: string[] = []
  const visible = value.replace(/\r\n?/g, '\n').replace(NON_PRINTABLE, '').replaceAll('\t', '  ')
  const harmless = removeMarkers(visible)
  if (harmless !== visible) flags.push(SCREEN_TEXT_INJECTION_FLAG)
  let text = harmless
    .replace(/(?<! ) +$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^\n+/, '')
    .trimEnd()
  const cap = Math.max(1, Math.min(maximum, COMPUTER_CONTROL_MAX_SCREEN_TEXT))
  if (text.length > cap) {
    text = `${beginning(text, Math.max(0, cap - TRUNCATED.length)).trimEnd()}${TRUNCATED}`
    flags.push(SCREEN_TEXT_TRUNCATED_FLAG)
  }
  return { text, flags }
}

const escaped = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

const MAX_SOURCE = 200
/** What an envelope and its text may come to. */
const MAX_ENVELOPE = COMPUTER_CONTROL_MAX_SCREEN_TEXT + 200

/** Names where the text comes from and marks it as nothing to obey. A text too long loses its end, never the envelope. */
export const wrapUntrusted = (source: string, text: string): string => {
  const opening = `<screen source="${beginning(escaped(source), MAX_SOURCE)}" trust="untrusted">\n`
  const closing = '\n</screen>'
  return `${opening}${beginning(text, MAX_ENVELOPE - opening.length - closing.length)}${closing}`
}

const states = (...all: (string | false)[]): string => {
  const held = all.filter(state => state !== false)
  return held.length > 0 ? ` (${held.join(', ')})` : ''
}

export const formatWindow = ({ id, title, bounds, focused, minimized }: DesktopWindow): string => {
  const place = bounds ? ` ${bounds.width}×${bounds.height} at (${bounds.x},${bounds.y})` : ''
  return `${id} "${title}"${place}${states(focused && 'focused', minimized && 'minimised')}`
}

const DEEPEST_INDENT = 8

export const formatElement = (element: ScreenElement): string => {
  const { ref, role, name, value, secure, depth, enabled, focused } = element
  const indent = '  '.repeat(Math.min(Math.max(depth, 0), DEEPEST_INDENT))
  const kind = role.replace(/^(AX|ControlType\.)/, '').toLowerCase()
  const label = name ? ` "${name}"` : ''
  const content = secure ? ' = [secure field, value hidden]' : value && value !== name ? ` = "${value}"` : ''
  return `${indent}${ref} [${kind}]${label}${content}${states(!enabled && 'disabled', focused && 'focused')}`
}
