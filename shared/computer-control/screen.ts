// What can be seen of other programs.

export interface DesktopWindow {
  id: string
  title: string
  /** In pixels of the screen. */
  bounds: { x: number; y: number; width: number; height: number } | null
  focused: boolean
  minimized: boolean
}

/** One element of a window, as whoever read it found it. */
export interface FoundElement {
  /** The system's own name: "AXButton" on macOS, "ControlType.Button" on Windows. */
  role: string
  name: string | null
  value: string | null
  /** A password or the like. Its value is never read. */
  secure: boolean
  /** How deep it lies in the window. */
  depth: number
  enabled: boolean
  focused: boolean
  /** The way back to it, for whoever read it and nobody else. */
  locator: unknown
}

export interface ScreenElement extends FoundElement {
  /** "e1", "e2" … in the order of the read. */
  ref: string
}

export interface ReadLimits {
  maxElements: number
  maxDepth: number
}

export interface ReadWindow<Element> {
  window: DesktopWindow | null
  elements: Element[]
  /** The reading stopped at a limit. */
  truncated: boolean
}

export interface Picture {
  png: Uint8Array
  width: number
  height: number
}
