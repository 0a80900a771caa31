import { type ComputerControlPlatform, DriverError } from '../../../shared/computer-control/index.ts'

/** Keys that edit and move within a program. Escape isn't among them: it belongs to the person. */
const KEYS =
  /^([A-Z0-9]|F([1-9]|1[0-2])|Enter|Tab|Space|Backspace|Delete|Home|End|PageUp|PageDown|(Arrow)?(Up|Down|Left|Right))$/
/** With the system's own modifier these lead out of the program, end it, or take pictures. */
const LEADING_OUT = /^(F\d+|Tab|Space)$/
const LEADING_OUT_OF_MAC = /^(Q|H|M|[0-9])$/

interface KeyPress {
  key: string
  /** Control, and Command on macOS. */
  primary: boolean
  shift: boolean
}

/** Reads "Control+Shift+S" or "Command+S"; refuses every key that could take the assistant out of the program. */
export const readKey = (text: string, platform: ComputerControlPlatform): KeyPress => {
  const parts = text.split('+').map(part => part.trim())
  const last = parts.pop() ?? ''
  const key = last.length === 1 ? last.toUpperCase() : last.replace(/^Arrow/, '')
  const modifiers = parts.map(part => part.toLowerCase())
  const names = platform === 'darwin' ? ['command', 'cmd'] : ['control', 'ctrl']
  const primary = modifiers.some(name => names.includes(name))
  const shift = modifiers.includes('shift')
  const isKnown = KEYS.test(key) && modifiers.length === Number(primary) + Number(shift)
  const leadsOut = primary && (LEADING_OUT.test(key) || (platform === 'darwin' && LEADING_OUT_OF_MAC.test(key)))
  if (!isKnown || leadsOut) throw new DriverError('blocked_key', 'Vyn does not press that key.')
  return { key, primary, shift }
}
