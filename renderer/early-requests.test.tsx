/*
 * Tests requests that are made before the screens are ready to take the answers. Each test scripts
 * the bridge first and then imports the module afresh, since its state would otherwise carry over
 * from the case before.
 */
import { expect, it, vi } from 'vitest'
import type { DesktopConfig } from '../shared/config.ts'
import { scriptBridge } from './shell/bridge.fixture.ts'
import { erpnextSession } from './shell/sessions.fixture.ts'

const renewed = erpnextSession({ vynAiAvailable: undefined })

it.each([
  ['updated', renewed],
  ['expired', null],
])('gives the screens the newest session when it was %s before they listened', async (event, newest) => {
  vi.resetModules()
  const main = scriptBridge()
  main.bridge.session.restore.mockResolvedValue(erpnextSession())
  const { earlyRestore } = await import('./early-requests.ts')
  expect(await earlyRestore?.answer).toEqual(erpnextSession())
  // The event arrives after the restore was answered but before anyone takes it, so the older
  // answer must give way, even to null.
  await main.tell(event, newest)
  expect(await earlyRestore?.take()).toBe(newest)
  // Taking the session must also end the listening.
  expect(main.listening()).toBe(0)
})

it('asks for the configuration once, and again only when that failed', async () => {
  const answer = { version: '1.0.0' } as DesktopConfig
  const config = vi.spyOn(scriptBridge().bridge, 'config').mockResolvedValue(answer)
  const early = async () => {
    vi.resetModules()
    const { earlyConfig } = await import('./early-requests.ts')
    return [await earlyConfig?.take(), await earlyConfig?.take()]
  }
  expect(await early()).toEqual([answer, answer])
  expect(config).toHaveBeenCalledOnce()
  // Only the next call fails, so both takes can succeed only if the configuration is asked for
  // again.
  config.mockRejectedValueOnce(new Error('Not now'))
  expect(await early()).toEqual([answer, answer])
})
