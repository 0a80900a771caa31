/**
 * Reduces a typed shortcut to a single spelling, or to null when it can't serve. The text is split
 * at the plus signs: the last part must be a plain key, the ones before it must be known
 * modifiers. This list also sets the order in which modifiers are written, whatever order they
 * were typed in.
 */
const modifiers = ['CommandOrControl', 'Command', 'Control', 'Alt', 'Shift'] as const
type Modifier = (typeof modifiers)[number]

const names = new Map<string, Modifier>([
  ['commandorcontrol', 'CommandOrControl'],
  ['cmdorctrl', 'CommandOrControl'],
  ['control', 'Control'],
  ['ctrl', 'Control'],
  ['command', 'Command'],
  ['cmd', 'Command'],
  ['alt', 'Alt'],
  ['option', 'Alt'],
  ['shift', 'Shift'],
])

const MAXIMUM_LENGTH = 100

/** The one way to write these keys; null for keys that typing would set off, or that are none. */
export const normalizeVoiceAccelerator = (value: unknown): string | null => {
  if (typeof value !== 'string' || value.length > MAXIMUM_LENGTH) return null
  const parts = value.split('+').map(part => part.trim().toLowerCase())
  const key = parts.pop() ?? ''
  const held = parts.map(part => names.get(part))
  // An unknown modifier shows up as undefined. Two spellings of one modifier, as in
  // 'ctrl+control+a', make the set smaller than the list.
  if (held.includes(undefined) || new Set(held).size < held.length) return null
  if (!held.some(modifier => modifier !== 'Shift')) return null
  // CommandOrControl already stands for one of these two, so a second mention could name the same
  // key twice. Command and Control together remain allowed.
  if (held.includes('CommandOrControl') && (held.includes('Command') || held.includes('Control'))) return null
  if (!/^([a-z0-9]|space|f([1-9]|1\d|2[0-4]))$/.test(key)) return null
  const name = key === 'space' ? 'Space' : key.toUpperCase()
  return [...modifiers.filter(modifier => held.includes(modifier)), name].join('+')
}
