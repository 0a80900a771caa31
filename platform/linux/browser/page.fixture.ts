import { readdirSync, readFileSync } from 'node:fs'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'puppeteer-core'
import { build } from 'vite'

const root = fileURLToPath(new URL('../../..', import.meta.url))

/** A folder that stands for the application's own: with the page's script as the build makes it, and these files. */
export const createApplication = async (files: Record<string, string>) => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-window-'))
  await build({
    root,
    configFile: false,
    logLevel: 'error',
    build: {
      outDir: join(folder, 'dist/bridge'),
      target: 'chrome130',
      lib: {
        entry: join(root, 'platform/linux/page/index.ts'),
        formats: ['iife'],
        name: 'orvantaShell',
        fileName: () => 'shell.js',
      },
    },
  })
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true })
    await writeFile(join(folder, name), text)
  }
  return { folder, remove: () => rm(folder, { recursive: true, force: true }) }
}

/**
 * Resolves once the page's first picture is there. Keys and clicks that come before are lost, and a window is "ready" while
 * the picture is still on its way.
 */
export const drawn = (page: Page) =>
  page.waitForFunction(() => performance.getEntriesByName('first-contentful-paint').length > 0)

/** Kills the browser that uses this folder, not the processes of its pages. */
export const killBrowser = (userData: string): void => {
  for (const id of readdirSync('/proc').filter(name => /^\d+$/.test(name))) {
    try {
      const command = readFileSync(`/proc/${id}/cmdline`, 'utf8').replaceAll('\0', ' ')
      const isBrowser =
        command.includes(`--user-data-dir=${join(userData, 'browser')} `) && !command.includes('--type=')
      if (isBrowser) process.kill(Number(id), 'SIGKILL')
    } catch {
      // It has ended meanwhile.
    }
  }
}
