import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findChromium } from '../browser/chromium.ts'

/** A program that is always there: a browser of its own, which shows one page. */
export const startOtherBrowser = async ({ title, body }: { title: string; body: string }) => {
  const folder = await mkdtemp(join(tmpdir(), 'other-browser-'))
  const page = join(folder, 'page.html')
  await writeFile(page, `<!doctype html><meta charset="utf-8"><title>${title}</title>${body}`)
  const flags = ['--no-first-run', '--ozone-platform=x11', '--test-type', `--user-data-dir=${join(folder, 'profile')}`]
  if (process.getuid?.() === 0) flags.push('--no-sandbox')
  const browser = spawn(await findChromium(process.env.PATH ?? ''), [...flags, page], { stdio: 'ignore' })
  return {
    async close() {
      const ended = once(browser, 'exit')
      browser.kill()
      await ended
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
