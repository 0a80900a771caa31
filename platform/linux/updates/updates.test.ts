/*
 * Drives the Linux package updater against locally served releases, with real files in a temporary
 * folder. Installing writes a small 1.0.0 script as the program and ties an updater to a quit
 * order; a test then publishes a release, sets faults on the services where it needs them, and
 * walks through check, download and install. What happened is read back from the disk, from the
 * reports and from the requests that the services saw. The services are shared by the tests and
 * reset with each installation, so publishing and faults have to come after it.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createBusiness } from '../../../local-services/business/index.ts'
import { startRoutedServices } from '../../../local-services/routed-services.ts'
import type { DownloadProgress } from '../../index.ts'
import { QuitOrder } from '../../quit-order.ts'
import { describeUpdates } from '../../updates.suite.ts'
import { type Installation, PackageUpdates } from './index.ts'

let business: ReturnType<typeof createBusiness> | undefined
// Each reset would make the business anew, which takes longest and plays no part here.
const services = await startRoutedServices({
  // The options of the first call stay in force, because later calls get the same business back.
  createBusiness: options => {
    business ??= createBusiness(options)
    return business
  },
})

/** A package that does nothing but write down how it was started. */
const program = (version: string) => `#!/bin/sh\n# version ${version}\necho "$@" > "$0.started"\n`
/**
 * A file that isn't there means that the program hasn't been started yet. Other failures go on, so
 * that an unreadable file can't pass for that.
 */
const missing = (failure: NodeJS.ErrnoException) => {
  if (failure.code === 'ENOENT') return null
  throw failure
}

/**
 * The changes are spread last into the installation, so a test can put its own packageFile or key
 * over the usual ones.
 */
const install = async (changes: Partial<Installation> = {}) => {
  services.switches.reset()
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-updates-test-'))
  const programs = join(folder, 'programs')
  const packageFile = join(programs, 'Orvanta')
  await mkdir(programs)
  await writeFile(packageFile, program('1.0.0'), { mode: 0o755 })
  const reports: string[] = []
  const report = (_level: string, message: string) => void reports.push(message)
  // The promise runs its function at once, so markEnded is the real resolver before anything can
  // quit.
  let markEnded = () => {}
  const ended = new Promise<void>(resolve => {
    markEnded = resolve
  })
  // Each call is another start of the same program: the folder, the user data, the reports and the
  // end are shared, while the updater and the quit order are new.
  const start = () => {
    const updates: PackageUpdates = new PackageUpdates({
      installation: { packageFile, feed: services.releases.address, key: services.releases.key, ...changes },
      facts: {
        version: '1.0.0',
        userData: join(folder, 'data'),
        arguments: ['--orvanta-background', 'orvanta://auth/callback'],
        environment: { PATH: process.env.PATH },
      },
      network: { fetch },
      // The quit order is made further down and needs the updater itself. This works because the
      // name is looked up at the time of quitting, not here.
      quit: () => life.quit(),
      report,
    })
    // The end is marked after finish has resolved, so a test that waits for it sees the final
    // state of the disk. Were finish to reject, the end would never come and the test would time
    // out.
    const life = new QuitOrder(async () => {
      await updates.finish()
      markEnded()
    }, report)
    return { updates, life }
  }
  return {
    ...start(),
    start,
    folder,
    programs,
    packageFile,
    reports,
    ended: () => ended,
    // Reads the comment line that the script carries: "# version 1.0.0" gives "1.0.0", as the
    // match stops at the end of the line.
    version: async () => /version (.*)/.exec(await readFile(packageFile, 'utf8'))?.[1] ?? '',
    // The script writes its arguments beside itself, under the path it was started by with
    // ".started" added.
    started: () => readFile(`${packageFile}.started`, 'utf8').catch(missing),
    close: () => rm(folder, { recursive: true }),
  }
}

/**
 * For use inside a running test, since the clean-up is tied to that test. The shared suite gets
 * the plain installation, with its close, instead.
 */
const installForTest = async (changes?: Partial<Installation>) => {
  const build = await install(changes)
  onTestFinished(build.close)
  return build
}
const publish = (feed: 'latest' | 'beta', version: string) =>
  services.releases.publish(feed, { version, content: program(version) })
/**
 * A signal that nobody aborts, for downloads that are to run to their end.
 */
const quietly = () => ({ signal: new AbortController().signal, onProgress: () => undefined })
const packagesAsked = () => services.switches.requests().filter(({ path }) => !path.endsWith('.json')).length

describeUpdates('updates of a package on Linux', async () => {
  const build = await install()
  return { ...build, publish, restarted: async () => (await build.started()) !== null }
})

// Version 1.1.0-beta.1 is greater than 1.0.0, yet on "latest" a prerelease doesn't count as newer;
// on "beta" it does. An equal version is not newer either.
it.each([
  ['latest', '1.0.1', true],
  ['latest', '1.0.0', false],
  ['latest', '0.9.9', false],
  ['latest', '1.1.0-beta.1', false],
  ['beta', '1.1.0-beta.1', true],
] as const)('on "%s" version %s is newer: %s', async (feed, version, newer) => {
  const { updates } = await installForTest()
  publish(feed, version)
  // The release is told even when it isn't newer.
  expect(await updates.check(feed)).toMatchObject({ newer, release: { version } })
})

it('believes no feed but its maker’s', async () => {
  const { updates } = await installForTest()
  publish('latest', '1.1.0')
  const path = '/orvanta-updates/latest.json'
  const sent = await (await fetch(`${services.releases.address}/latest.json`)).json()
  // The signature stays as it was while the signed text changes, so it no longer fits.
  services.switches.fault({ path, body: { ...sent, release: sent.release.replace('1.1.0', '1.2.0') } })
  await expect(updates.check('latest')).rejects.toThrow('not signed by the maker')
  services.switches.fault({ path, body: 'nonsense' })
  await expect(updates.check('latest')).rejects.toThrow('could not be read')
  services.switches.fault({ path, status: 503 })
  await expect(updates.check('latest')).rejects.toThrow('503')
  services.switches.fault({ path, drop: 'before' })
  await expect(updates.check('latest')).rejects.toThrow('could not be reached')
  const keyless = await installForTest({ key: '' })
  // The second installation has reset the services, so the release is published once more.
  publish('latest', '1.1.0')
  await expect(keyless.updates.check('latest')).rejects.toThrow('takes no updates')
})

// The first has exactly the length of the published package, so its hash alone gives it away. The
// second runs past the signed size and the third ends before it.
it.each([
  ['another package', program('6.6.6')],
  ['a longer one', `${program('1.1.0')}rm -r everything`],
  ['a shorter one', '#!/bin/sh'],
])('keeps nothing of %s', async (_name, body) => {
  const { updates, folder, version } = await installForTest()
  publish('latest', '1.1.0')
  await updates.check('latest')
  services.switches.fault({ path: '/orvanta-updates/orvanta-1.1.0', body })
  await expect(updates.download(quietly())).rejects.toThrow('damaged')
  // Neither the package nor a half-written file beside it may stay behind.
  expect(await readdir(join(folder, 'data/updates'))).toEqual([])
  await expect(updates.quitAndInstall({ silent: true })).rejects.toThrow('No update')
  expect(await version()).toBe('1.0.0')
})

it('says so when the connection ends halfway', async () => {
  const { updates } = await installForTest()
  publish('latest', '1.1.0')
  await updates.check('latest')
  // The header promises 999 bytes and four arrive before the connection closes. That makes it a
  // broken connection and not a damaged package, which has a message of its own.
  const headers = { 'content-length': '999', connection: 'close' }
  services.switches.fault({ path: '/orvanta-updates/orvanta-1.1.0', body: 'half', headers })
  await expect(updates.download(quietly())).rejects.toThrow('could not be reached')
})

it('never installs a package that was changed after its download', async () => {
  const { updates, folder, life, ended, programs, reports, version } = await installForTest()
  publish('latest', '1.1.0')
  await updates.check('latest')
  await updates.download(quietly())
  const [name = ''] = await readdir(join(folder, 'data/updates'))
  // Again of the same length as the real one, so a look at the size wouldn't notice the change.
  await writeFile(join(folder, 'data/updates', name), program('6.6.6'))
  await expect(updates.quitAndInstall({ silent: false })).rejects.toThrow('damaged')
  // An ordinary quit tries to finish the update too. It has to report the failure, still come to
  // its end, and leave the old program alone in its folder.
  life.quit()
  await ended()
  expect(reports).toEqual(['The update could not be finished'])
  expect(await version()).toBe('1.0.0')
  expect(await readdir(programs)).toEqual(['Orvanta'])
})

it('fetches a release once for all starts, and tells how far it is', async () => {
  const { start } = await installForTest()
  publish('latest', '1.1.0')
  const heard: DownloadProgress[] = []
  // Both starts exist before the first one checks. They share the user data, so the second finds
  // the package that the first has fetched.
  for (const { updates } of [start(), start()]) {
    await updates.check('latest')
    await updates.download({ ...quietly(), onProgress: progress => heard.push(progress) })
  }
  expect(packagesAsked()).toBe(1)
  // The script is plain ASCII, so its length in characters is also its size in bytes.
  const total = program('1.1.0').length
  expect(heard.at(-1)).toMatchObject({ percent: 100, transferred: total, total })
})

it('stops a download when asked', async () => {
  const { updates, folder } = await installForTest()
  publish('latest', '1.1.0')
  await updates.check('latest')
  // The answer is held back for a minute, so the abort after 20 milliseconds meets a download that
  // is still waiting.
  services.switches.fault({ path: '/orvanta-updates/orvanta-1.1.0', delay: 60_000 })
  const stop = new AbortController()
  const download = updates.download({ ...quietly(), signal: stop.signal })
  setTimeout(() => stop.abort(), 20)
  await expect(download).rejects.toThrow()
  expect(await readdir(join(folder, 'data/updates'))).toEqual([])
})

it('starts a silent update as this start was, without the link that came with it', async () => {
  const { updates, ended, started } = await installForTest()
  publish('latest', '1.1.0')
  await updates.check('latest')
  await updates.download(quietly())
  await updates.quitAndInstall({ silent: true })
  await ended()
  // The new program runs on its own and writes its file when it gets to it, hence the polling. Of
  // the two arguments of this start the link is gone, and echo adds the line break.
  await expect.poll(started).toBe('--orvanta-background\n')
})

it('says when it may not replace itself', async () => {
  const { updates } = await installForTest({ packageFile: '/nowhere/Orvanta' })
  publish('latest', '1.1.0')
  await updates.check('latest')
  // The download doesn't fail here but tells that more rights are needed; the refusal comes with
  // the attempt to install.
  expect(await updates.download(quietly())).toEqual({ needsElevation: true })
  await expect(updates.quitAndInstall({ silent: false })).rejects.toThrow('may not replace its own program file')
})

it('reads no endless list of releases', async () => {
  // Gives another 100,000 bytes whenever it is asked and never closes, so the check can end only
  // if the reader stops by itself.
  const endless = new ReadableStream({ pull: stream => stream.enqueue(new Uint8Array(100_000).fill(32)) })
  const updates = new PackageUpdates({
    installation: { packageFile: '/nowhere/Orvanta', feed: 'https://updates.test', key: '' },
    facts: { version: '1.0.0', userData: '/nowhere', arguments: [], environment: {} },
    network: { fetch: async () => new Response(endless) },
    quit: () => {},
    report: () => {},
  })
  await expect(updates.check('latest')).rejects.toThrow('longer than any can be')
})
