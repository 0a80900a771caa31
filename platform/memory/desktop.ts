/*
 * Imitates the programs on a user's screen from a plain array, so windows can be listed, read and
 * captured without a real desktop. Each such call walks the array afresh, so a change to it shows
 * in the next answer. Listing and reading share one filter by app, while a capture finds its
 * window by id among all programs.
 */
import {
  allowsApp,
  type DesktopWindow,
  DriverError,
  type FoundElement,
  type RunningApp,
} from '../../shared/computer-control/index.ts'
import type { Desktop } from '../index.ts'

/** A window that stands on the screen, with all that it shows. */
export interface MemoryProgramWindow extends DesktopWindow {
  elements: FoundElement[]
}

export interface MemoryProgram {
  name: string
  id: string
  windows: MemoryProgramWindow[]
}

const PICTURE = Uint8Array.of(0x89, 0x50, 0x4e, 0x47)

/** The programs can be changed at any time, as their users do. */
export const createMemoryDesktop = (programs: readonly MemoryProgram[]): Desktop => {
  // Programs that `allowsApp` turns down add nothing, so an app without a match yields an empty
  // list, not an error.
  const windowsOf = (app: Parameters<Desktop['windows']>[0], signal: AbortSignal): MemoryProgramWindow[] => {
    signal.throwIfAborted()
    return programs.filter(program => allowsApp(app, program)).flatMap(({ windows }) => windows)
  }
  return {
    probe: async () => null,
    async apps(signal) {
      signal.throwIfAborted()
      return programs.map(
        ({ name, id, windows }): RunningApp => ({ name, id, frontmost: windows.some(({ focused }) => focused) }),
      )
    },
    windows: async (app, signal) => windowsOf(app, signal).map(({ elements: _, ...window }) => window),
    async read(app, windowId, { maxElements, maxDepth }, signal) {
      const windows = windowsOf(app, signal)
      // Without an id the focused window wins, then the first one; with no windows at all this
      // stays undefined and the read fails.
      const found =
        windowId === null
          ? (windows.find(({ focused }) => focused) ?? windows[0])
          : windows.find(({ id }) => id === windowId)
      if (!found) throw new DriverError('unreachable', `${app.name} has no such window open.`)
      const { elements, ...window } = found
      const read = elements.filter(({ depth }) => depth <= maxDepth).slice(0, maxElements)
      // Compared with the unfiltered count, so either limit sets the flag: four elements at depth
      // 1 with `maxElements` 3 give 3 < 4, hence true.
      return { window, elements: read, truncated: read.length < elements.length }
    },
    async capture(windowId, longestSide, signal) {
      signal.throwIfAborted()
      const window = programs.flatMap(({ windows }) => windows).find(({ id }) => id === windowId)
      // A null id passes this check and gets the 1600 by 1000 fallback size below.
      if (windowId !== null && (!window || window.minimized))
        throw new DriverError('unreachable', 'That window cannot be seen.')
      const { width, height } = window?.bounds ?? { width: 1600, height: 1000 }
      // Capped at 1 so that a picture is never enlarged: 1600 by 1000 with a longest side of 800
      // gives 0.5, hence 800 by 500.
      const scale = Math.min(1, longestSide / Math.max(width, height))
      return { png: PICTURE, width: Math.round(width * scale), height: Math.round(height * scale) }
    },
    close: () => undefined,
  }
}
