import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import type { AllowedApp } from '../shared/computer-control/index.ts'
import type { Desktop } from './index.ts'

interface DesktopStage {
  desktop: Desktop
  /** A browser that shows the page below in its only window. */
  browser: AllowedApp
  close(): Promise<void>
}

/** The page that is read: with a field for a name, one for a password and a button. */
export const PAGE = {
  title: 'Mileage form',
  body: `<h1>Trips</h1><label>Name <input value="Ann"></label><input type="password" value="secret">
    <button>Send</button><button style="display: none">Hidden</button>`,
}

export const describeDesktop = (name: string, create: () => Promise<DesktopStage>): void => {
  describe(name, () => {
    let stage: DesktopStage
    const { signal } = new AbortController()
    const limits = { maxElements: 500, maxDepth: 40 }
    beforeAll(async () => {
      stage = await create()
    })
    afterAll(() => stage.close())

    it('lists programs and their windows, by the name that the person knows', async () => {
      const { desktop, browser } = stage
      expect(await desktop.probe(signal)).toBeNull()
      expect(await desktop.apps(signal)).toEqual([{ name: browser.name, id: expect.any(String), frontmost: true }])
      const [window, ...others] = await desktop.windows(browser, signal)
      expect(others).toEqual([])
      expect(window).toMatchObject({ focused: true, minimized: false, title: expect.stringContaining(PAGE.title) })
      expect(window?.bounds?.width).toBeGreaterThan(300)
      expect(await desktop.windows({ name: 'Another program' }, signal)).toEqual([])
    })

    it('reads what a window shows, but no password', async () => {
      const { desktop, browser } = stage
      // The program has just started: on a busy computer it begins late to describe its page.
      const { elements, window } = await vi.waitFor(async () => {
        const read = await desktop.read(browser, null, limits, signal)
        expect(read.truncated).toBe(false)
        expect(read.elements.map(({ name }) => name)).toContain('Trips')
        return read
      })
      expect(window?.title).toContain(PAGE.title)
      const found = (name: string) => elements.find(element => element.name === name)
      expect(found('Trips')).toMatchObject({ secure: false, enabled: true })
      expect(found('Name')).toMatchObject({ value: 'Ann' })
      expect(found('Send')?.role).toMatch(/button/)
      expect(found('Hidden')).toBeUndefined()
      expect(elements.filter(({ secure }) => secure)).toHaveLength(1)
      expect(JSON.stringify(elements)).not.toContain('secret')
      const few = await desktop.read(browser, null, { ...limits, maxElements: 3 }, signal)
      expect([few.elements.length, few.truncated]).toEqual([3, true])
      expect(await desktop.read(browser, null, { ...limits, maxDepth: 0 }, signal)).toMatchObject({ truncated: true })
    })

    it('takes pictures of a window and of the screen, none larger than asked for', async () => {
      const { desktop, browser } = stage
      const [window] = await desktop.windows(browser, signal)
      for (const id of [window?.id ?? '', null]) {
        const { png, width, height } = await desktop.capture(id, 400, signal)
        expect([...png.subarray(0, 4)]).toEqual([0x89, 0x50, 0x4e, 0x47])
        expect(Math.max(width, height)).toBe(400)
      }
    })

    it('does nothing more once it was stopped, and fails for what is not there', async () => {
      const { desktop, browser } = stage
      const stopped = AbortSignal.abort()
      await expect(desktop.read(browser, null, limits, stopped)).rejects.toThrow()
      await expect(desktop.capture(null, 400, stopped)).rejects.toThrow()
      await expect(desktop.read({ name: 'Another program' }, null, limits, signal)).rejects.toMatchObject({
        code: 'unreachable',
      })
      await expect(desktop.capture('0x1', 400, signal)).rejects.toThrow()
      await vi.waitFor(() => desktop.read(browser, null, limits, signal))
    })
  })
}
