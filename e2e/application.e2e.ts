/*
 * Starts the built application as a real process and checks how it lives with its browser:
 * opening, a second start, quitting, being killed, and failing to open a window. Most tests go
 * through the harness; those that kill the application or break its browser spawn
 * `dist/main/main.js` themselves, to hold the process and choose its environment. Fake `chromium`
 * and `zenity` scripts, placed in a folder at the front of PATH, play the slow or broken programs.
 * What happened is then read from files, exit codes and `/proc`, which ties these tests to Linux.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { findChromium } from '../platform/linux/browser/chromium.ts'
import { startProxy } from '../platform/proxy.fixture.ts'
import type { DesktopConfig } from '../shared/config.ts'
import { launch, launchSignedIn, serve, until } from './harness.ts'

/**
 * This function is sent to the page as source, so it may use nothing from this module.
 */
const readConfig = () => (globalThis as unknown as { orvanta: { config(): Promise<DesktopConfig> } }).orvanta.config()

it('opens on the sign-in page, which knows the configuration, also after a reload', async () => {
  const { page, log } = await launch({ environment: { ORVANTA_VYN_URL: 'https://till.acme.test' } })
  await page.locator('input[type=password]').wait()
  expect(await page.evaluate(readConfig)).toMatchObject({ vynUrl: 'https://till.acme.test', isMas: false })
  await page.reload()
  await page.locator('input[type=password]').wait()
  expect(await page.evaluate(readConfig)).toMatchObject({ vynUrl: 'https://till.acme.test' })
  expect(log.filter(record => record.level === 'error')).toEqual([])
})

it('signs in through a company’s proxy, by which the browser doesn’t call its maker', async () => {
  const services = await serve()
  const proxy = await startProxy(JSON.parse(services.environment.ORVANTA_LOCAL_SERVICES ?? '').port)
  onTestFinished(proxy.stop)
  await launchSignedIn(services, { environment: { HTTPS_PROXY: proxy.address } })
  // A set drops repeated calls to the same host, while a single call to any other host still fails
  // the test.
  expect(new Set(proxy.asked)).toEqual(new Set(['pos.vyn.test:443']))
})

it('leaves a second start to the first, and comes forward', async () => {
  const application = await launch({ arguments: ['--orvanta-background'] })
  expect(application.page).toBeUndefined()
  // The flag decides: a second start that carries it leaves the first without a window, and one
  // without it brings the window up.
  expect(await application.startAgain('--orvanta-background')).toBe(0)
  expect(application.page).toBeUndefined()
  expect(await application.startAgain()).toBe(0)
  // `findPage` rejects as long as there is no window; turned into null, that means keep waiting.
  const page = await until('the window', () => application.findPage().catch(() => null))
  await page.locator('input[type=password]').wait()
})

it('leaves no address of a record in the browser’s files, nor what an earlier version left there', async () => {
  const application = await launch()
  const browser = join(application.userData, 'browser')
  const naming = (id: string) =>
    readdirSync(browser, { recursive: true, withFileTypes: true })
      .filter(file => file.isFile() && readFileSync(join(file.parentPath, file.name)).includes(id))
      .map(({ name }) => name)
  await application.page.evaluate(`location.hash = '/sales/SINV-4711'`)
  // The address has to be found on disk first, or its absence after quitting would prove nothing.
  await until('the note of the page', () => naming('SINV-4711').length > 0)
  await application.quit()
  expect(naming('SINV-4711')).toEqual([])

  const left = join(browser, 'Default/Sessions')
  // Without `recursive` this throws if the folder exists, so it also demands that quitting has
  // removed it.
  mkdirSync(left)
  writeFileSync(join(left, 'Apps_1'), 'SINV-0815')
  await application.start()
  expect(naming('SINV-0815')).toEqual([])
})

it('takes its browser along when it is killed', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'orvanta-killed-'))
  const browsers = () =>
    readdirSync('/proc').filter(id => {
      // `/proc` also lists entries that aren't processes, and a process may end between listing
      // and reading. Both count as no browser.
      try {
        return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(`--user-data-dir=${userData}`)
      } catch {
        return false
      }
    })
  const main = spawn(process.execPath, ['dist/main/main.js'], {
    env: { ...process.env, ORVANTA_USER_DATA: userData, XDG_DATA_HOME: userData },
    stdio: 'ignore',
  })
  try {
    await until('the browser', () => browsers().length > 0)
  } finally {
    // SIGKILL can't be caught, so the application gets no chance to close its browser. It is sent
    // even if the browser never showed up, so that no process is left behind.
    main.kill('SIGKILL')
    await once(main, 'exit')
  }
  await until('the end of the browser', () => browsers().length === 0)
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 })
})

it('opens its window though it was killed a moment ago, when its browser had hardly begun', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-slow-browser-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const environment = { PATH: `${folder}:${process.env.PATH}` }
  // The folder is still empty, so this start finds the real browser and leaves a used profile
  // behind.
  const application = await launch({ environment })
  const { userData } = application
  await application.quit()
  // The first browser takes its folder just before the second one, which then leaves its window to it.
  const script = `#!/bin/sh
if mkdir "${folder}/first"; then
  until [ -e "${folder}/second" ]; do sleep 0.02; done
  # It takes a while to notice that the application has gone.
  mkfifo "${folder}/pipe"
  sleep 5 > "${folder}/pipe" &
  exec 3< "${folder}/pipe"
else
  touch "${folder}/second"
  for each in $(seq 50); do [ -L "${userData}/browser/SingletonLock" ] || sleep 0.02; done
fi
exec ${await findChromium(process.env.PATH ?? '')} "$@" 2> /dev/null
`
  // From here on a start finds this script first. `mkdir` succeeds for one caller alone, which
  // tells the first browser from the second. The second waits for the first one's lock for at most
  // 50 times 0.02 seconds, about one second. The real browser was looked up in the PATH without
  // this folder, so the script doesn't call itself.
  writeFileSync(join(folder, 'chromium'), script, { mode: 0o755 })

  const env = { ...process.env, ...environment, ORVANTA_USER_DATA: userData, XDG_DATA_HOME: userData }
  const killed = spawn(process.execPath, ['dist/main/main.js'], { env, stdio: 'ignore' })
  // The folder `first` appears as soon as the script begins, before the real browser runs, so the
  // kill falls into that gap.
  await until('the browser', () => existsSync(join(folder, 'first')))
  killed.kill('SIGKILL')
  await once(killed, 'exit')
  const { page, kill } = await application.becomeProcess()
  await page.locator('input[type=password]').wait()
  await kill()
})

describe('without a browser that works', () => {
  let folder: string
  const install = (name: string, script: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  // One folder serves as the front of PATH, as user data and as the place where the scripts leave
  // their notes.
  const start = () => {
    const PATH = `${folder}:${process.env.PATH}`
    const env = { ...process.env, PATH, ORVANTA_USER_DATA: folder, XDG_DATA_HOME: folder }
    return spawn(process.execPath, ['dist/main/main.js'], { env, stdio: 'ignore' })
  }
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'orvanta-no-window-'))
    install('chromium', 'exit 3')
  })
  afterEach(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

  it.each([
    ['one that ends at once', () => undefined, 'The browser has ended.'],
    ['one without a profile', () => writeFileSync(join(folder, 'browser'), ''), 'The browser can’t use its folder'],
  ])('tells the user of %s in words, and fails', async (_, spoil, words) => {
    // The second case puts a file where the browser's folder belongs, so the folder can't be made.
    spoil()
    install('zenity', `printf '%s\\n' "$@" > "${folder}/told"`)
    // An exit gives code and signal: `[1, null]` means the application ended by itself with a
    // failure.
    expect(await once(start(), 'exit')).toEqual([1, null])
    const told = readFileSync(join(folder, 'told'), 'utf8')
    expect(told).toContain(`--text=Orvanta could not open its window. ${words}`)
    // System error names such as `EEXIST` must not reach the user.
    expect(told).not.toMatch(/\bE[A-Z]{4,}|exit code/)
  })

  it('takes its open dialog along when it is killed', async () => {
    // The number is written under another name and then moved, so `dialog` is complete once it
    // exists. `exec` keeps the process number, so the noted one belongs to the sleeping dialog.
    install('zenity', `echo $$ > "${folder}/dialog.new"; mv "${folder}/dialog.new" "${folder}/dialog"; exec sleep 60`)
    const main = start()
    const dialog = join(folder, 'dialog')
    await until('the dialog', () => existsSync(dialog))
    // This name hides Node's `process` throughout this test, also above this line; `start` still
    // sees the global one.
    const process = `/proc/${readFileSync(dialog, 'utf8').trim()}`
    expect(existsSync(process)).toBe(true)
    main.kill('SIGKILL')
    await until('its end', () => !existsSync(process))
  })
})
