import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { LifeCycle, ReleaseFeed, UpdateClient } from './index.ts'

/** A build of version 1.0.0 with the maker's release server. */
interface Installed {
  updates: UpdateClient
  life: Pick<LifeCycle, 'quit' | 'onQuitRequest'>
  publish(feed: ReleaseFeed, version: string): void
  ended(): Promise<void>
  /** What the next start runs. */
  version(): Promise<string>
  restarted(): Promise<boolean>
  close(): Promise<void>
}

/** What every platform owes the application when it replaces itself. */
export const describeUpdates = (name: string, create: () => Promise<Installed>): void => {
  describe(name, () => {
    let build: Installed
    beforeEach(async () => {
      build = await create()
    })
    afterEach(() => build.close())

    const download = async (version = '1.1.0') => {
      build.publish('latest', version)
      await build.updates.check('latest')
      return build.updates.download({ signal: new AbortController().signal, onProgress: () => undefined })
    }

    it('installs and starts anew, also when the first request to quit is held', async () => {
      expect(await download()).toEqual({ needsElevation: false })
      let held = false
      build.life.onQuitRequest(request => {
        if (held) return
        held = true
        request.hold()
        setImmediate(build.life.quit)
      })
      await build.updates.quitAndInstall({ silent: false })
      await build.ended()
      expect(held).toBe(true)
      expect(await build.version()).toBe('1.1.0')
      await vi.waitFor(async () => expect(await build.restarted()).toBe(true))
    })

    it('installs what waits when the application ends, and leaves it ended', async () => {
      await download()
      build.life.quit()
      await build.ended()
      expect(await build.version()).toBe('1.1.0')
      expect(await build.restarted()).toBe(false)
    })

    it('neither downloads nor installs what nobody offered', async () => {
      const options = { signal: new AbortController().signal, onProgress: () => undefined }
      await expect(build.updates.download(options)).rejects.toThrow('There is no newer release')
      await expect(build.updates.quitAndInstall({ silent: false })).rejects.toThrow('No update has been downloaded.')
      expect(await build.version()).toBe('1.0.0')
    })
  })
}
