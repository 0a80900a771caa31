/*
 * Runs the hooks against an in-memory platform, first as macOS and then as Linux, and checks which
 * permissions they report and which requests reach the platform.
 */
import { expect, it, vi } from 'vitest'
import { createMemoryPlatform } from '../../../platform/memory/index.ts'
import { createHooks } from './hooks.ts'

const create = (os: 'linux' | 'macos') => {
  const platform = createMemoryPlatform({ facts: { os } })
  return { platform, hooks: createHooks(platform, { run: vi.fn() }, () => null) }
}

it('asks for rights on macOS alone', async () => {
  const { platform, hooks } = create('macos')
  expect(hooks.permissions()).toEqual({
    accessibility: 'granted',
    automation: 'not-determined',
    screen_recording: 'granted',
  })
  // An untrusted process reads as `denied`. A `restricted` screen is folded into `denied` too,
  // while a state the hooks don't list becomes `unknown` instead of passing through.
  Object.assign(platform.script, { trusted: false, screenAccess: 'restricted' })
  expect(hooks.permissions()).toMatchObject({ accessibility: 'denied', screen_recording: 'denied' })
  platform.script.screenAccess = 'something new'
  expect(hooks.permissions().screen_recording).toBe('unknown')
  hooks.requestPermission('accessibility')
  hooks.requestPermission('screen_recording')
  await hooks.openSystemSettings('screen_recording')
  expect(platform.calls).toMatchObject({
    askRight: ['accessibility', 'screen'],
    openSettings: ['x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'],
  })

  // On Linux the same calls must leave no trace: both lists stay empty, and the permission reads
  // `not-needed`.
  const linux = create('linux')
  linux.hooks.requestPermission('accessibility')
  await linux.hooks.openSystemSettings('automation')
  expect(linux.platform.calls).toMatchObject({ askRight: [], openSettings: [] })
  expect(linux.hooks.permissions().accessibility).toBe('not-needed')
})
