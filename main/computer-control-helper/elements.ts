/*
 * Searches the elements of a reading and gives them short refs by which a later action can name
 * them. A new reading of an app replaces its whole table, so a ref has to be looked up before the
 * next one.
 */
import {
  type AllowedApp,
  appKey,
  ComputerControlFailure,
  type FoundElement,
  type ScreenElement,
} from '../../shared/computer-control/index.ts'

/**
 * "AXButton" and "button" both become "button", so a role can be asked for without the macOS
 * prefix.
 */
const roleKey = (role: string): string => role.toLowerCase().replace(/^ax/, '')

export const matchesFind = (
  { role, name, value }: FoundElement,
  wantedText: string | null,
  wantedRole: string | null,
): boolean => {
  if (wantedRole && !roleKey(role).includes(roleKey(wantedRole))) return false
  const text = wantedText?.toLowerCase() ?? ''
  // An empty search matches everything; otherwise name or value must contain the text in any case,
  // and null holds nothing.
  return text === '' || [name, value].some(held => held?.toLowerCase().includes(text))
}

/** The elements of each program's latest reading. Those of earlier ones can't be named any more. */
export class ElementTable {
  private readonly byApp = new Map<string, Map<string, ScreenElement>>()

  assignRefs({ name }: AllowedApp, found: readonly FoundElement[]): ScreenElement[] {
    // Counting starts at e1 in each reading, so the same ref may mean another element afterwards.
    const elements = found.map((element, at) => ({ ...element, ref: `e${at + 1}` }))
    this.byApp.set(appKey(name), new Map(elements.map(element => [element.ref, element])))
    return elements
  }

  lookupRef({ name }: AllowedApp, ref: string): ScreenElement {
    const element = this.byApp.get(appKey(name))?.get(ref)
    if (element) return element
    const message = `Element ${ref} is not from the latest read of ${name}. Read the screen again first.`
    throw new ComputerControlFailure('stale_ref', message)
  }
}
