import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import { describeDesktop, PAGE } from '../../desktop.suite.ts'
import { UserAccessibility } from '../system/accessibility.ts'
import { createBuses } from '../system/bus.ts'
import { createLinuxDesktop } from './index.ts'
import { startOtherBrowser } from './other-browser.fixture.ts'

describeDesktop('other programs on a Linux desktop', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-programs-'))
  const { session } = createBuses(process.env)
  const accessibility = new UserAccessibility(session, join(folder, 'was-off'))
  // This browser looks at the switch only when it starts.
  await accessibility.use(true)
  const browser = await startOtherBrowser(PAGE)
  const desktop = createLinuxDesktop(process.env)
  const { signal } = new AbortController()
  const name = await vi.waitUntil(
    async () => {
      const [app] = await desktop.apps(signal)
      const [window] = app?.frontmost ? await desktop.windows(app, signal) : []
      return window?.title.includes(PAGE.title) && app?.name
    },
    { timeout: 30_000 },
  )
  return {
    desktop,
    browser: { name },
    async close() {
      desktop.close()
      await browser.close()
      await accessibility.use(false)
      session.close()
      await rm(folder, { recursive: true })
    },
  }
})
