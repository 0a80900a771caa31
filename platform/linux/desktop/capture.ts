import { setTimeout as pause } from 'node:timers/promises'
import { answered, X11 } from '../x11.ts'
import type { RawPicture } from './picture.ts'

interface Composite {
  RedirectWindow(window: number, automatic: 0): void
  NameWindowPixmap(window: number, picture: number): void
}

const ALL_PLANES = 0xffffffff
const AS_PIXELS = 2
/** As long as a program may take to draw its window anew. */
const DRAWING = 100

const pixels = async (x: X11, from: number, place: { x: number; y: number; width: number; height: number }) => {
  const { data } = await answered<{ data: Uint8Array }>(answer =>
    x.client.GetImage(AS_PIXELS, from, place.x, place.y, place.width, place.height, ALL_PLANES, answer),
  )
  return { width: place.width, height: place.height, data }
}

export const captureScreen = async (x: X11): Promise<RawPicture> => {
  // Connecting or taking away a display changes it.
  const { width, height } = await x.size(x.root)
  return pixels(x, x.root, { x: 0, y: 0, width, height })
}

/** The frame that the window manager has put around a window. */
const frameOf = async (x: X11, window: number): Promise<number> => {
  for (let at = window; ; ) {
    const { parent } = await answered<{ parent: number }>(answer => x.client.QueryTree(at, answer))
    if (parent === x.root || parent === 0) return at
    at = parent
  }
}

/**
 * What one window shows, also where others cover it. It is never cut out of the screen: what covers it is nobody's
 * business. Rejects for a window that is minimised or gone.
 */
export const captureWindow = async (display: string, window: number, signal: AbortSignal): Promise<RawPicture> => {
  // A connection of its own: closing it undoes all that was changed for the picture.
  const x = await X11.connect(display, ['_NET_WM_CM_S0'])
  try {
    const composite = await x.extension<Composite>('composite')
    const isComposited =
      (await answered<number>(answer => x.client.GetSelectionOwner(x.atom('_NET_WM_CM_S0'), answer))) !== 0
    const picture = x.client.AllocID()
    const { width, height } = await x.size(window)
    if (isComposited) {
      const frame = await frameOf(x, window)
      const [inner, outer] = await Promise.all([x.position(window), x.position(frame)])
      composite.NameWindowPixmap(frame, picture)
      return await pixels(x, picture, { x: inner.destX - outer.destX, y: inner.destY - outer.destY, width, height })
    }
    composite.RedirectWindow(window, 0)
    // A program too busy to draw would leave parts of what covers its window there.
    const cover = x.client.AllocID()
    x.client.CreateWindow(cover, window, 0, 0, width, height, 0, 0, 0, 0, { backgroundPixel: 0xffffff })
    x.client.MapWindow(cover)
    await x.client.sync()
    x.client.DestroyWindow(cover)
    x.client.ClearArea(window, 0, 0, 0, 0, 1)
    await pause(DRAWING, undefined, { signal })
    composite.NameWindowPixmap(window, picture)
    return await pixels(x, picture, { x: 0, y: 0, width, height })
  } finally {
    x.client.terminate()
  }
}
