// An installed build and the maker's release server. The newer releases are scripts that write down how they were
// started.

import { generateKeyPairSync } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { type Application, launch, serve, until } from './harness.ts'
import { button, field, go, press, shows } from './page-steps.ts'
import { signedInAs, signIn } from './sign-in-page.ts'

const services = await serve()
beforeEach(() => services.switches.reset())

/**
 * The script writes its arguments beside itself and exits before the shell can reach the padding.
 * The spaces only bring the file to the size asked for: 60 * 1,048,576 characters appear as 60.0
 * MB in the progress.
 */
const release = (version: string, size = 0) =>
  `#!/bin/sh
# version ${version}
echo "started $@" > "$0.started"
exit
`.padEnd(size)

/**
 * Each installation lies in a temporary folder that is removed when its test ends. The program has
 * a folder of its own inside it, so that takeAway can rename that one. Another key makes a build
 * that does not accept the releases of these services.
 */
const install = async ({ key = services.releases.key } = {}) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-installed-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const programs = join(folder, 'programs')
  const packageFile = join(programs, 'Orvanta')
  mkdirSync(programs)
  writeFileSync(packageFile, release('1.0.0'), { mode: 0o755 })
  const application = await launch({ services, installation: { packageFile, feed: services.releases.address, key } })
  return {
    application,
    // Read from the program file itself, so it tells which release is in place, whether or not it
    // has run.
    version: () => /version (.*)/.exec(readFileSync(packageFile, 'utf8'))?.[1],
    // False until the script has run, which lets until() wait for it. Without arguments the script
    // writes "started " and trim leaves "started".
    started: () => existsSync(`${packageFile}.started`) && readFileSync(`${packageFile}.started`, 'utf8').trim(),
    /** As on a disk that was taken out: nothing can be installed until the answer is called. */
    takeAway() {
      renameSync(programs, `${programs}-away`)
      return () => renameSync(`${programs}-away`, programs)
    },
  }
}

const askForUpdates = async (application: Application) => {
  const { page } = application
  // The page has to be there before it can hear the shortcut.
  await field(page, 'Email or username').wait()
  await press(page, 'Control+U')
}

it('downloads an update before the user’s eyes, and starts it on request', async () => {
  const { application, version, started, takeAway } = await install()
  const { page } = application
  await askForUpdates(application)
  // Nothing has been published yet, so the first check finds no list and fails.
  await shows(application.page, 'could not check for updates')
  services.releases.publish('latest', {
    version: '1.1.0',
    releaseNotes: 'Lists open faster.',
    content: release('1.1.0', 60 * 1_048_576),
  })
  // The wait begins before the click, since the progress may be gone by the time a later wait
  // would look for it.
  const progress = page
    .locator('::-p-xpath(//strong[contains(., "Downloading") and contains(., " of 60.0 MB")])')
    .wait()
  await button(page, 'Try again').click()
  await progress
  await shows(application.page, 'Update ready — restart Orvanta to apply.')
  await button(page, "What's new").click()
  await shows(application.page, 'Lists open faster.')

  // The program's folder is away while the update is to be installed, so the restart must fail
  // with a reason and leave the update ready for another try.
  const bringBack = takeAway()
  await button(page, 'Restart now').click()
  await shows(application.page, 'Orvanta v1.1.0 could not be installed.')
  await shows(application.page, 'Orvanta may not replace its own program file.')
  bringBack()
  await button(page, 'Try again').click()
  expect(await until('the start of the new version', started)).toBe('started')
  expect(version()).toBe('1.1.0')
})

describe('an update that waits', () => {
  const waiting = async () => {
    const build = await install()
    // Published before the check, so that the first one already finds it.
    services.releases.publish('latest', { version: '1.1.0', content: release('1.1.0') })
    await askForUpdates(build.application)
    await shows(build.application.page, 'Update ready')
    return build
  }

  it('covers nothing of a chat or of a record', async () => {
    const { application } = await waiting()
    const { page } = application
    await signIn(application, { username: 'mara', password: services.password })
    await signedInAs(application, 'Mara Lindqvist')
    await go(page, '/vyn-ai')
    const send = await button(page, 'Send').waitHandle()
    await shows(page, 'Update ready')
    // Asks which element a click on the middle of the button would meet. It must be the button or
    // something inside it; a notice lying over it would be found instead.
    const isFree = send.evaluate(found => {
      const { x, y, width, height } = found.getBoundingClientRect()
      return found.contains(document.elementFromPoint(x + width / 2, y + height / 2))
    })
    expect(await isFree).toBe(true)

    await go(page, `/sales/${services.book.sales.find(one => one.companyId === 1)?.id}`)
    await shows(page, 'Line items')
    // Looks 60 pixels in from the lower right corner for the nearest dialog or status around that
    // point. If the notice lay over the record, the answer would be 'status'.
    const corner = await page.evaluate(
      () => document.elementFromPoint(innerWidth - 60, innerHeight - 60)?.closest('[role=dialog], [role=status]')?.role,
    )
    expect(corner).toBe('dialog')
  })

  it('is installed when the application quits', async () => {
    const { application, version, started } = await waiting()
    await application.quit()
    // The new file is in place, but quitting has not started it.
    expect([version(), started()]).toEqual(['1.1.0', false])
  })

  it('is installed by the next start when that failed', async () => {
    const { application, version, started, takeAway } = await waiting()
    const bringBack = takeAway()
    await application.quit()
    // The folder returns only after the quit, so the installation on quitting has failed and the
    // old version is still there.
    bringBack()
    expect([version(), started()]).toEqual(['1.0.0', false])
    // The start is handed on to the new version together with its argument, which the script
    // writes down.
    await application.start(['--orvanta-background'])
    expect(await until('the start of the new version', started)).toBe('started --orvanta-background')
    expect(version()).toBe('1.1.0')
  })
})

it('takes no update that somebody else has signed', async () => {
  // The build gets the public half of a fresh pair, which has nothing to do with the key that
  // signs the list.
  const { publicKey } = generateKeyPairSync('ed25519')
  const key = publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
  const { application } = await install({ key })
  services.releases.publish('latest', { version: '1.1.0', content: release('1.1.0') })
  await askForUpdates(application)
  await shows(application.page, 'The list of Orvanta releases is not signed by the maker of this build.')
  // The list was the one thing asked for, so the package was not downloaded once the signature had
  // failed.
  expect(services.switches.requests().map(({ path }) => path)).toEqual(['/orvanta-updates/latest.json'])
})
