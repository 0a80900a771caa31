import { expect, it, vi } from 'vitest'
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
  await main.tell(event, newest)
  expect(await earlyRestore?.take()).toBe(newest)
  expect(main.listening()).toBe(0)
})

it('asks for the configuration anew once the early answer was taken', async () => {
  vi.resetModules()
  const config = vi.spyOn(scriptBridge().bridge, 'config')
  const { earlyConfig } = await import('./early-requests.ts')
  const first = earlyConfig?.take()
  expect(config).toHaveBeenCalledOnce()
  expect(earlyConfig?.take()).not.toBe(first)
})
