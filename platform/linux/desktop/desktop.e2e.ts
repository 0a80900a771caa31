import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import { describeDesktop, PAGE } from '../../desktop.suite.ts'
import { findChromium } from '../browser/chromium.ts'
import { UserAccessibility } from '../system/accessibility.ts'
import { createBuses } from '../system/bus.ts'
import { createLinuxDesktop } from './index.ts'

describeDesktop('other programs on a Linux desktop', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-programs-'))
  const page = join(folder, 'page.html')
  await writeFile(page, `<!doctype html><title>${PAGE.title}</title>${PAGE.body}`)
  const { session } = createBuses(process.env)
  const accessibility = new UserAccessibility(session, join(folder, 'was-off'))
  // This browser looks at the switch only when it starts.
  await accessibility.use(true)
  const flags = ['--no-first-run', '--ozone-platform=x11', '--test-type', `--user-data-dir=${join(folder, 'profile')}`]
  if (process.getuid?.() === 0) flags.push('--no-sandbox')
  const browser = spawn(await findChromium(process.env.PATH ?? ''), [...flags, page], { stdio: 'ignore' })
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
      const ended = once(browser, 'exit')
      browser.kill()
      await ended
      await accessibility.use(false)
      session.close()
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
})
