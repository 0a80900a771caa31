import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Facts } from '../platform/index.ts'
import { createMemoryPlatform, type MemoryPlatform } from '../platform/memory/index.ts'
import { ManualClock, quiet } from './core/manual-clock.ts'
import { AuthService } from './sign-in/index.ts'
import { runApplication } from './start.ts'

// Every feature's part in the order is written down here as it is created, initialised and ended.
const { steps, note } = vi.hoisted(() => {
  const steps: string[] = []
  const note =
    <T>(step: string, answer?: T) =>
    (): T => {
      steps.push(step)
      return answer as T
    }
  return { steps, note }
})
let documentsFail = false
let keepsProcessAlive = false
let initializeVoice: () => Promise<void> = async () => {}

vi.mock('./voice/index.ts', async original => ({
  ...(await original<typeof import('./voice/index.ts')>()),
  createVoiceShortcutRuntime: () => ({
    service: {
      initialize: () => {
        steps.push('initialise voice shortcut')
        return initializeVoice()
      },
      keepsProcessAlive: false,
      onStatus: () => () => {},
    },
    assertAudioAllowed() {},
    consumeShortcut: () => false,
    dispose: note('end voice shortcut'),
  }),
  registerVoiceIpc: note('local voice', note('end local voice')),
  registerLiveVoiceIpc: note('live voice', note('end live voice')),
}))
vi.mock('./approvals/index.ts', () => ({
  createApprovalRuntime: note('approvals', {
    inbox: { keepsProcessAlive: false, onStatus: () => () => {} },
    initialize: async () => void steps.push('initialise approvals'),
    activate: () => false,
    dispose: note('end approvals'),
  }),
}))
vi.mock('./background/index.ts', async original => {
  const real = await original<typeof import('./background/index.ts')>()
  return {
    createDocumentWorkNotifications: note('document work', {
      initialize: async () => {
        steps.push('initialise document work')
        if (documentsFail) throw new Error('no notifications')
      },
      activate: () => false,
      dispose: note('end document work'),
    }),
    createBackgroundAiRuntime: (...options: Parameters<typeof real.createBackgroundAiRuntime>) => {
      steps.push('background')
      const runtime = real.createBackgroundAiRuntime(...options)
      return {
        ...runtime,
        keepsProcessAlive: () => keepsProcessAlive,
        initialize: async () => void steps.push('initialise background'),
        dispose() {
          steps.push('end background')
          runtime.dispose()
        },
      }
    },
  }
})
vi.mock('./computer-control/index.ts', () => ({
  createComputerControl: note('computer control', {
    service: {
      stop: async () => void steps.push('stop the running action'),
      setMode: async (mode: string) => void steps.push(`mode ${mode}`),
      revokeGrants: async () => void steps.push('revoke grants'),
    },
    dispose: note('end computer control'),
  }),
  registerComputerControlIpc: () => {},
}))
vi.mock('./updates/index.ts', () => ({
  UpdateService: class {
    registerIpc = note('update requests')
    start = note('updates start')
    stop = note('updates stop')
    resend = note('updates resend')
    checkOrInstall = async () => {}
  },
}))

beforeEach(() => {
  steps.length = 0
  documentsFail = false
  keepsProcessAlive = false
  initializeVoice = async () => {}
})

const platforms: MemoryPlatform[] = []
afterEach(async () => {
  for (const platform of platforms.splice(0)) {
    platform.life.quit()
    await platform.ended
  }
})

const prepare = (facts: Partial<Facts> = {}) => {
  const log = vi.fn()
  const platform = createMemoryPlatform({ facts, log })
  platforms.push(platform)
  const open = platform.windows.open
  const opened = vi.spyOn(platform.windows, 'open').mockImplementation(options => {
    steps.push('window')
    return open.call(platform.windows, options)
  })
  const clock = new ManualClock()
  const http = vi.fn(async () => Promise.reject(new Error('There is no network here')))
  return { platform, log, opened, clock, run: () => runApplication(platform, { log, clock, http }) }
}

describe('starting up', () => {
  it('builds, shows and ends everything in its order', async () => {
    const { platform, run } = prepare()
    await run()
    expect(steps.filter(step => step !== 'updates resend')).toEqual([
      'initialise voice shortcut',
      'update requests',
      'local voice',
      'live voice',
      'approvals',
      'document work',
      'computer control',
      'background',
      'window',
      'initialise background',
      'initialise approvals',
      'initialise document work',
      'updates start',
    ])
    steps.length = 0
    platform.life.quit()
    await platform.ended
    expect(steps.filter(step => step !== 'updates resend')).toEqual([
      'updates stop',
      'stop the running action',
      'mode off',
      'revoke grants',
      'updates stop',
      'end voice shortcut',
      'end local voice',
      'end live voice',
      'end approvals',
      'end document work',
      'end computer control',
      'end background',
    ])
  })

  it('leaves computer control out of a store build', async () => {
    const { platform, run } = prepare({ storeBuild: true })
    await run()
    platform.life.quit()
    await platform.ended
    expect(steps.filter(step => step.includes('computer control') || step.startsWith('mode'))).toEqual([])
  })

  it('quits on a failure and says why', async () => {
    const { platform, log, opened, run } = prepare({ environment: { ORVANTA_AUTH_PROVIDERS: 'vyn,' } })
    await run()
    await platform.ended
    expect(opened).not.toHaveBeenCalled()
    expect(log).toHaveBeenCalledWith('error', 'Application startup failed', {
      error: 'ORVANTA_AUTH_PROVIDERS must be a comma-separated list containing only: erpnext, vyn, qr, google, apple.',
    })
  })

  it('goes on without document notifications', async () => {
    documentsFail = true
    const { log, run } = prepare()
    await run()
    expect(steps).toContain('updates start')
    expect(log.mock.calls).toContainEqual([
      'warn',
      'Document notifications are unavailable; requests remain available in chat',
    ])
  })

  it('goes on without the keys of the voice shortcut when they can’t be read', async () => {
    initializeVoice = () => Promise.reject(new Error('no'))
    const { log, run } = prepare()
    await run()
    expect(steps).toContain('updates start')
    const said = 'The voice shortcut stays off until the next start'
    expect(log.mock.calls).toContainEqual(['warn', said, { error: 'no' }])
  })

  it('ends at once when another instance runs', async () => {
    const { platform, run } = prepare()
    platform.script.firstInstance = false
    await run()
    await platform.ended
    expect(steps).toEqual([])
    expect(platform.calls.registerLinks).toEqual([])
  })
})

describe('the window', () => {
  it.each([['--orvanta-background'], ['-Embedding'], ['/EMBEDDING']])(
    'stays away on %s until asked for',
    async word => {
      const { platform, opened, run } = prepare({ arguments: [word] })
      await run()
      expect(opened).not.toHaveBeenCalled()
      platform.happen.secondStart(['--orvanta-background'])
      expect(opened).not.toHaveBeenCalled()
      platform.happen.secondStart([])
      platform.happen.secondStart([])
      expect(opened).toHaveBeenCalledOnce()
    },
  )

  it('opens once, and not before its turn, however often it is asked for during start-up', async () => {
    const { platform, opened, run } = prepare({ arguments: ['--orvanta-background'] })
    let proceed = () => {}
    initializeVoice = () =>
      new Promise(resolve => {
        proceed = resolve
      })
    const started = run()
    await vi.waitFor(() => expect(steps).toEqual(['initialise voice shortcut']))
    platform.happen.secondStart([])
    platform.happen.secondStart([])
    expect(opened).not.toHaveBeenCalled()
    proceed()
    await started
    expect(opened).toHaveBeenCalledOnce()
    expect(steps.indexOf('window')).toBeGreaterThan(steps.indexOf('background'))
  })

  it.each([
    ['linux', false, true],
    ['linux', true, false],
    ['macos', false, false],
  ] as const)('closing the last one on %s, kept alive %s: quits %s', async (os, kept, quits) => {
    keepsProcessAlive = kept
    const { platform, run } = prepare({ os })
    await run()
    const quit = vi.spyOn(platform.life, 'quit')
    platform.happen.windowsClosed()
    expect(quit).toHaveBeenCalledTimes(quits ? 1 : 0)
    if (quits) await platform.ended
  })
})

describe('links', () => {
  it('reach the sign-in from every way in, and bring the window forward unless told otherwise', async () => {
    const receive = vi.spyOn(AuthService.prototype, 'receiveDeepLink').mockReturnValue()
    const { platform, opened, run } = prepare({ arguments: ['--orvanta-background', 'orvanta://auth/own'] })
    await run()
    platform.happen.openUrl('orvanta://auth/opened')
    platform.happen.secondStart(['x', 'orvanta://auth/second', '--orvanta-background'])
    expect(opened).not.toHaveBeenCalled()
    platform.happen.secondStart(['orvanta://auth/third', 'orvanta://auth/fourth'])
    expect(opened).toHaveBeenCalledOnce()
    expect(receive.mock.calls.map(([url]) => url)).toEqual([
      'orvanta://auth/own',
      'orvanta://auth/opened',
      'orvanta://auth/second',
      'orvanta://auth/third',
    ])
    receive.mockRestore()
  })
})

it('opens a window for a command that finds none, tells the next one, and repeats the update state on each load', async () => {
  const { platform, opened, run } = prepare()
  const install = vi.spyOn(platform.menu, 'install')
  await run()
  const [window] = platform.browser.opened
  await quiet()
  steps.length = 0
  await window?.reload()
  expect(steps).toEqual(['updates resend'])

  const file = install.mock.calls[0]?.[0].find(item => 'label' in item && item.label === 'File')
  const create = file && 'submenu' in file ? file.submenu[0] : undefined
  if (!create || !('click' in create)) throw new Error('The menu has no first item')
  keepsProcessAlive = true
  window?.close()
  await quiet()
  create.click()
  expect(opened).toHaveBeenCalledTimes(2)
  const next = platform.browser.opened[0]
  if (!next) throw new Error('There is no window')
  const send = vi.spyOn(next.messages, 'send')
  create.click()
  expect(send.mock.calls).toEqual([['orvanta:app:shortcut', 'new']])
})
