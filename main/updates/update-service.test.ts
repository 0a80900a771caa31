/*
 * Drives the update service through whole launches on an in-memory platform, with a clock that
 * moves only when a test passes time. Each launch gets a scripted feed and collects what the
 * service sends to the window and the taskbar. Launches within one test share a data directory, so
 * a later one finds the state file an earlier one wrote. Most expectations compare the states
 * told, the steps the client was asked for, or that file.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { AppWindow, DownloadProgress, Facts } from '../../platform/index.ts'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import type { ReleaseChannel } from '../../shared/config.ts'
import type { UpdateState } from '../../shared/updates.ts'
import { ManualClock, quiet } from '../core/manual-clock.ts'
import { releaseNotesText } from './release-notes.ts'
import { UpdateService } from './update-service.ts'

const SECOND = 1_000
const HOUR = 3_600 * SECOND

let userData: string
// A new directory for each test keeps one test's pending version out of the next.
beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'orvanta-updates-test-'))
})
afterEach(() => rm(userData, { recursive: true }))

/**
 * Reads the real file and rejects if the service never wrote one.
 */
const memory = async () => JSON.parse(await readFile(join(userData, 'orvanta-updates.json'), 'utf8'))

/** One start of an installed build, with its screens. */
const launch = (facts: Partial<Facts> = {}, channel: ReleaseChannel = 'stable') => {
  // Given facts come last and win over the defaults, so a test can start as 1.1.0 or as a store
  // build.
  const platform = createMemoryPlatform({ facts: { packaged: true, version: '1.0.0', userData, ...facts } })
  const { updates: client } = platform
  const clock = new ManualClock()
  const states: UpdateState[] = []
  const taskbar: (number | null)[] = []
  const window = {
    destroyed: false,
    messages: { send: (_channel: string, state: UpdateState) => states.push(state) },
    setProgress: (part: number | null) => taskbar.push(part),
  } as unknown as AppWindow
  const log = () => {}
  const service = new UpdateService(() => window, channel, { client, facts: platform.facts, clock, log })
  // Quitting stops the service, which the tests about quitting depend on.
  platform.life.onQuitRequest(() => service.stop())
  // Empties the list while reading it, so each call answers only with what was told since the one
  // before.
  const told = () => states.splice(0).map(({ status, manual }) => (manual ? `${status} (manual)` : status))
  return { client, clock, platform, script: client.script, service, states, taskbar, told }
}

/** The same with version 1.1.0 downloaded in the background. */
const staged = async () => {
  const start = launch()
  start.script.release = { version: '1.1.0', releaseNotes: 'Faster.' }
  start.service.start()
  // Exactly the delay of the first check; the download settles within the same pass.
  await start.clock.pass(20 * SECOND)
  expect(start.told()).toEqual(['checking', 'available', 'ready'])
  return start
}

const fails = (sentence: string) => () => Promise.reject(new Error(sentence))

describe('checking', () => {
  it('begins after 20 seconds, comes back every 6 hours and leaves a staged update on the screen', async () => {
    const { client, clock, script, service, told } = launch()
    service.start()
    // The second start must change nothing, or the check count below would come out higher.
    service.start()
    await clock.pass(20 * SECOND - 1)
    expect(client.steps).toEqual([])
    await clock.pass(1)
    expect(told()).toEqual(['checking', 'none'])
    script.release = { version: '1.1.0' }
    await clock.pass(6 * HOUR)
    expect(told()).toEqual(['checking', 'available', 'ready'])
    // Checks ran at 20 seconds and 6 hours, and this pass adds those at 12 and 18 hours, which
    // makes 4. The last two find 1.1.0 already staged and shown, so nothing is told.
    await clock.pass(12 * HOUR)
    expect(told()).toEqual([])
    expect(client.steps.filter(step => step.startsWith('check'))).toHaveLength(4)
    service.stop()
    // A timer left here would outlive the service.
    expect(clock.waits).toEqual([])
  })

  it('answers a user who joins a check of the background, with one check', async () => {
    const { client, script, service, told } = launch({}, 'beta')
    let answer = () => {}
    // Holds the feed's answer back until the test gives it, so that the next two checks meet one
    // still under way.
    script.onCheck = () => new Promise(resolve => (answer = resolve))
    const checked = service.check(false)
    await service.check()
    // The check is already manual by now, so this third call adds no state.
    await service.check()
    answer()
    await checked
    expect(told()).toEqual(['checking', 'checking (manual)', 'none (manual)'])
    expect(client.steps).toEqual(['check beta'])
  })

  it.each<[string, Partial<Facts>, ReleaseChannel, string[]]>([
    ['from its sources', { packaged: false }, 'stable', ['error (manual)']],
    ['on the development channel', {}, 'development', ['error (manual)']],
    ['from the store', { storeBuild: true }, 'stable', []],
  ])('never happens in a build that runs %s', async (_name, facts, channel, expected) => {
    const { client, clock, service, told } = launch(facts, channel)
    service.start()
    await clock.pass(7 * HOUR)
    await service.check(false)
    expect(told()).toEqual([])
    // With nothing staged this becomes a check by the user, which a store build ignores and the
    // other two answer with an error. The install after it is silent in all three, hence one state
    // at most.
    await service.checkOrInstall()
    await service.install()
    expect(told()).toEqual(expected)
    expect(client.steps).toEqual([])
  })
})

describe('downloading', () => {
  it('tells how far it is, within bounds, and the version with its notes', async () => {
    const { script, service, states, taskbar } = launch()
    script.release = { version: '1.1.0', releaseNotes: ' Faster. ' }
    const step = (percent: number): DownloadProgress => ({ percent, transferred: 5, total: 10, bytesPerSecond: 1 })
    // Out of range on purpose: -1 is raised to 0, 49.6 rounds to 50 and 100.4 rounds to 100. The
    // taskbar gets the same values as fractions, then null to clear it.
    script.onDownload = progress => [-1, 49.6, 100.4].map(step).forEach(progress)
    await service.check()
    // The check resolves once the feed has answered, so the download's states still need time to
    // arrive.
    await quiet()
    const offer = { version: '1.1.0', releaseNotes: 'Faster.', manual: true, currentVersion: '1.0.0' }
    const progress = { status: 'downloading', ...offer, transferred: 5, total: 10, bytesPerSecond: 1 }
    expect(states).toEqual([
      { status: 'checking', manual: true, currentVersion: '1.0.0' },
      { status: 'available', ...offer },
      { ...progress, percent: 0 },
      { ...progress, percent: 50 },
      { ...progress, percent: 100 },
      { status: 'ready', ...offer },
    ])
    expect(taskbar).toEqual([0, 0.5, 1, null])
  })

  it('is waited for when the user wants to install meanwhile', async () => {
    const { client, script, service } = launch()
    script.release = { version: '1.1.0' }
    let arrive = () => {}
    script.onDownload = () => new Promise(resolve => (arrive = resolve))
    await service.check(false)
    const installed = service.install()
    arrive()
    await installed
    // No install step yet: it waits on a timer of 0 ms, and the clock has not been moved.
    expect(client.steps).toEqual(['check latest', 'download 1.1.0'])
  })

  it('ends with the application, and nothing is said any more', async () => {
    const { client, platform, script, service, told } = launch()
    script.release = { version: '1.1.0' }
    // A download that never settles by itself, so only quitting can end it.
    script.onDownload = () => new Promise(() => {})
    await service.check()
    told()
    platform.life.quit()
    await platform.ended
    expect(told()).toEqual([])
    // The last state stays as it was, since a stopped service tells nothing and records nothing.
    expect(service.state().status).toBe('available')
    expect(client.installed).toBe('1.0.0')
  })
})

describe('a staged update', () => {
  it('is installed on request, even if the first request to quit is held', async () => {
    const { client, clock, platform, service } = await staged()
    let held = false
    // Holds the first request and asks again on a later turn; the flag lets the second one
    // through. The service has been told to stop by then, and the installation must go ahead all
    // the same.
    platform.life.onQuitRequest(request => {
      if (held) return
      held = true
      request.hold()
      setImmediate(platform.life.quit)
    })
    await service.checkOrInstall()
    await clock.pass(0)
    await platform.ended
    expect(client).toMatchObject({ installed: '1.1.0', restarted: true })
  })

  it.each([
    ['the feed offers it again', { version: '1.1.0' }],
    ['the feed offers nothing', null],
  ])('survives a check by the user when %s', async (_name, release) => {
    const { client, clock, script, service, states, told } = await staged()
    script.release = release
    // Neither answer may cost the staged update: the same version isn't downloaded twice, and an
    // empty feed leads back to ready instead of none.
    await service.check()
    expect(states.at(-1)).toMatchObject({ status: 'ready', version: '1.1.0', releaseNotes: 'Faster.' })
    expect(told()).toEqual(['checking (manual)', 'ready (manual)'])
    await service.install()
    await clock.pass(0)
    expect(client.installed).toBe('1.1.0')
  })

  it('stays on the screen when a later check of the background fails, and is named when the user’s does', async () => {
    const { clock, script, service, states, told } = await staged()
    script.onCheck = fails('offline')
    // The failure is kept from the screens because ready is still what they show.
    await clock.pass(6 * HOUR)
    expect(told()).toEqual([])
    await service.check()
    expect(states.at(-1)).toMatchObject({ status: 'error', manual: true, error: 'offline', version: '1.1.0' })
    // The user's failed check left an error on the screen, so the next good check of the
    // background has to tell ready again.
    script.onCheck = () => {}
    await clock.pass(6 * HOUR)
    expect(service.state().status).toBe('ready')
  })

  it('can be tried again after its installation failed', async () => {
    const { client, clock, script, service, states } = await staged()
    script.onInstall = fails('disk full')
    await service.install()
    await clock.pass(0)
    expect(states.at(-1)).toMatchObject({ status: 'error', manual: true, error: 'disk full', version: '1.1.0' })
    // The failed attempt kept the staged version and cleared the mark of a running installation,
    // so a second request gets through.
    script.onInstall = () => {}
    await service.install()
    await clock.pass(0)
    expect(client.installed).toBe('1.1.0')
  })
})

describe('an update that an earlier launch left behind', () => {
  // Downloads 1.1.0 and quits, but the installation at the end fails. The file then holds 1.1.0 as
  // pending with 0 attempts.
  beforeEach(async () => {
    const { platform, script } = await staged()
    script.onInstall = fails('busy')
    platform.life.quit()
    await platform.ended
  })

  const nextLaunch = (change: (script: ReturnType<typeof launch>['script']) => void = () => {}) => {
    const start = launch()
    start.script.release = { version: '1.1.0' }
    // The script must be changed before the start, as the first check already reads it.
    change(start.script)
    start.service.start()
    return start
  }

  it('is installed silently twice and then left to the user', async () => {
    // The count goes from 0 to 1 and from 1 to 2, each time written before the install that fails.
    for (const attempt of ['1', '2']) {
      const { client, clock, service } = nextLaunch(script => {
        script.onInstall = fails('busy')
      })
      await clock.pass(3 * SECOND)
      expect(client.steps.at(-1)).toBe('install silently')
      expect(service.state()).toMatchObject({ status: 'error', manual: false })
      expect(await memory()).toEqual({ pendingVersion: '1.1.0', pendingAttempts: attempt })
    }
    // Launch 3 finds 2 attempts, gives the version up and returns to the normal delay of 20
    // seconds. Launch 4 finds it given up at once. Both still download it, but neither installs it
    // by itself.
    for (const _launch of [3, 4]) {
      const { client, clock, service } = nextLaunch()
      await clock.pass(20 * SECOND)
      expect(service.state().status).toBe('ready')
      expect(client.steps).toEqual(['check latest', 'download 1.1.0'])
      expect(await memory()).toMatchObject({ givenUpVersion: '1.1.0' })
    }
    // Now 1.1.0 is running, so the start clears the given-up mark and the pending entry before it
    // returns.
    launch({ version: '1.1.0' }).service.start()
    expect(await memory()).toEqual({})
  })

  it('waits for the network, but for 10 minutes only', async () => {
    const { client, clock, script } = nextLaunch(script => {
      script.onCheck = fails('offline')
    })
    await clock.pass(9 * 60 * SECOND)
    // Checks run at 3 seconds and then every 45 seconds: 3 + 11 × 45 = 498 is the twelfth, and the
    // next would come at 543, after the 540 passed here.
    expect(client.steps).toHaveLength(12)
    await clock.pass(60 * SECOND)
    script.onCheck = () => {}
    // The retry armed at 588 seconds fires at 633, past the 600 allowed, and does nothing. The
    // periodic check then downloads the update but leaves the install to the user.
    await clock.pass(6 * HOUR)
    expect(client.steps.at(-1)).toBe('download 1.1.0')
  })

  it('is left to the user when it needs an administrator', async () => {
    const { client, clock } = nextLaunch(script => {
      script.needsElevation = true
    })
    await clock.pass(3 * SECOND)
    // No silent install follows the download, and no attempt is counted.
    expect(client.steps.at(-1)).toBe('download 1.1.0')
  })

  it('is forgotten when its release was withdrawn', async () => {
    // The feed has nothing newer, so there is nothing left to finish and the pending entry goes.
    const { clock } = nextLaunch(script => {
      script.release = null
    })
    await clock.pass(3 * SECOND)
    expect(await memory()).toEqual({})
  })

  // Cut-off JSON, a list, and a number where text is expected: none of them yields a pending
  // version.
  it.each(['{"pendingVersion":', '["1.1.0"]', '{"pendingVersion":110}'])(
    'is unknown when the file says %s',
    async text => {
      await writeFile(join(userData, 'orvanta-updates.json'), text)
      const { client, clock } = nextLaunch()
      await clock.pass(3 * SECOND)
      // Nothing at 3 seconds shows that the launch took the normal schedule, whose first check
      // comes at 20.
      expect(client.steps).toEqual([])
      await clock.pass(17 * SECOND)
      expect(await memory()).toEqual({ pendingVersion: '1.1.0', pendingAttempts: '0' })
    },
  )
})

// Blank text and an empty list both come out as undefined, so no empty notes are shown. In a list
// each note is trimmed before a blank line joins it to the next, so the line break after the first
// note adds no extra gap.
it.each([
  [undefined, undefined],
  [' ', undefined],
  [[], undefined],
  ['One\nTwo\n', 'One\nTwo'],
  [
    [
      { version: '1.2.0', note: 'Faster.\n' },
      { version: '1.1.0', note: 'Safer.' },
    ],
    '1.2.0\nFaster.\n\n1.1.0\nSafer.',
  ],
])('shows the notes %j as %j', (notes, text) => {
  expect(releaseNotesText(notes)).toBe(text)
})
