/*
 * Finds the part of one display that panels leave free, in the coordinates of the whole screen.
 * Displays, pointer and client list are asked for together, then the display nearest to the
 * pointer is cut back by what each listed window reserves. If asking for the displays fails or
 * none has a width, one area of the screen's size stands in, so there is one to choose from.
 */
import type { Size } from '../../index.ts'
import { answered, type X11 } from '../x11.ts'

export interface Area {
  x: number
  y: number
  width: number
  height: number
}

interface Screens {
  GetScreenResourcesCurrent(
    window: number,
    answer: (failure: unknown, found: { crtcs: number[]; config_timestamp: number }) => void,
  ): void
  GetCrtcInfo(crtc: number, since: number, answer: (failure: unknown, found: Area) => void): void
}

const MOST_WINDOWS = 1_000

const displays = async (x: X11, { width, height }: Size): Promise<Area[]> => {
  try {
    const screens = await x.extension<Screens>('randr')
    const { crtcs, config_timestamp: since } = await answered<{ crtcs: number[]; config_timestamp: number }>(answer =>
      screens.GetScreenResourcesCurrent(x.root, answer),
    )
    const all = await Promise.all(crtcs.map(crtc => answered<Area>(answer => screens.GetCrtcInfo(crtc, since, answer))))
    const lit = all.filter(area => area.width > 0)
    if (lit.length > 0) return lit
  } catch {
    // Without the extension there is one display.
  }
  return [{ x: 0, y: 0, width, height }]
}

/** How far a point lies outside. */
const distance = ({ x, y, width, height }: Area, left: number, top: number): number =>
  Math.max(x - left, left - (x + width - 1), 0) + Math.max(y - top, top - (y + height - 1), 0)

/** The display that is nearest to the pointer, less what panels keep of its left, right and upper edge. */
export const workArea = async (x: X11): Promise<Area> => {
  // Connecting or taking away a display changes it.
  const screen = await x.size(x.root)
  const [areas, pointer, windows] = await Promise.all([
    displays(x, screen),
    x.pointer(),
    x.property(x.root, '_NET_CLIENT_LIST', MOST_WINDOWS),
  ])
  // A pointer inside a display has distance 0. With two displays 1920 wide side by side, x = 1920
  // is 1 away from the first and 0 from the second.
  const [nearest] = areas.sort(
    (one, other) => distance(one, pointer.rootX, pointer.rootY) - distance(other, pointer.rootX, pointer.rootY),
  ) as [Area]
  // The copy shrinks while the tests below still need the full display.
  const area = { ...nearest }
  // A window that has gone counts as reserving nothing.
  const kept = await Promise.all(windows.map(window => x.property(window, '_NET_WM_STRUT_PARTIAL').catch(() => [])))
  for (const [
    left = 0,
    right = 0,
    top = 0,
    ,
    leftFrom = 0,
    leftTo = 0,
    rightFrom = 0,
    rightTo = 0,
    topFrom = 0,
    topTo = 0,
  ] of kept) {
    const besides = (from: number, to: number) => to >= nearest.y && from < nearest.y + nearest.height
    const above = topTo >= nearest.x && topFrom < nearest.x + nearest.width
    // Reserved depths count from the screen's edge and overlap rather than add up: after a panel
    // of 32, one of 24 changes nothing.
    if (top > area.y && top < nearest.y + nearest.height && above) {
      area.height -= top - area.y
      area.y = top
    }
    if (left > area.x && left < nearest.x + nearest.width && besides(leftFrom, leftTo)) {
      area.width -= left - area.x
      area.x = left
    }
    // On a screen 3840 wide, 60 kept at the right end at 3780, which leaves a display starting at
    // 1920 a width of 1860.
    const end = screen.width - right
    if (right > 0 && end < area.x + area.width && end > nearest.x && besides(rightFrom, rightTo))
      area.width = end - area.x
  }
  return area
}
