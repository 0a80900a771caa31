import { expect, it, vi } from 'vitest'
import type { AppWindow, Sender } from '../../platform/index.ts'
import { channels, type RequestKey } from '../../shared/channels.ts'
import { RequestRegistry } from '../core/requests.ts'
import { registerComputerControlIpc } from './register.ts'
import type { ComputerControlRuntime } from './runtime.ts'

const start = (dev = false) => {
  const service = {
    status: vi.fn(async () => 'status'),
    setMode: vi.fn(),
    removeApp: vi.fn(),
    respondConsent: vi.fn(() => false),
    requestPermission: vi.fn(),
    snapshot: () => ({ dev }),
    runLocal: vi.fn(),
  }
  const runtime = { service, auditRecent: vi.fn(), openSystemSettings: vi.fn() }
  let answer: (from: Sender, channel: string, value: unknown) => Promise<unknown> = async () => undefined
  const window = {
    destroyed: false,
    on: () => () => undefined,
    messages: {
      onRequest(serve: typeof answer) {
        answer = serve
      },
      onSignal: () => undefined,
    },
  } as unknown as AppWindow
  const requests = new RequestRegistry(() => window)
  requests.attach(window)
  registerComputerControlIpc(requests, runtime as unknown as ComputerControlRuntime)
  const ask = (key: RequestKey, value?: unknown, from: Partial<Sender> = {}) =>
    answer({ window, frame: '', document: '', mainFrame: true, ...from }, channels[key], value)
  return { ask, service, runtime }
}

it('serves the page of the application and nobody else', async () => {
  const { ask, service } = start()
  expect(await ask('computerControlStatus')).toBe('status')
  for (const from of [{ mainFrame: false }, { window: {} as AppWindow }])
    for (const key of ['computerControlStatus', 'computerControlStop', 'computerControlSetMode'] as const)
      await expect(ask(key, { mode: 'act' }, from)).rejects.toThrow('This request must come from the Orvanta window.')
  expect(service.setMode).not.toHaveBeenCalled()
})

it.each<[RequestKey, unknown, string]>([
  ['computerControlSetMode', { mode: 'on' }, 'That computer-control mode is not valid.'],
  ['computerControlSetMode', null, 'That computer-control mode is not valid.'],
  ['computerControlAddApp', { app: { name: '*' } }, 'That app name is not valid.'],
  ['computerControlRemoveApp', { name: 'x'.repeat(121) }, 'That app name is not valid.'],
  ['computerControlSetCommand', { commandId: 'Os', enabled: true }, 'That command setting is not valid.'],
  ['computerControlRespondConsent', { id: 'a'.repeat(35), decision: 'deny' }, 'That consent answer is not valid.'],
  [
    'computerControlRespondConsent',
    { id: 'a'.repeat(36), decision: 'deny' },
    'That request is no longer waiting for an answer.',
  ],
  ['computerControlRequestPermission', { permission: 'automation' }, 'That permission is not one Orvanta asks for.'],
  ['computerControlOpenSystemSettings', { pane: 'all' }, 'That settings pane is not known.'],
  ['computerControlRunAction', { tool: 'desktop_status' }, 'The developer hook is not enabled.'],
])('%s with %j: %s', async (key, value, sentence) => {
  await expect((async () => start().ask(key, value))()).rejects.toThrow(sentence)
})

it('reads as many lines of the log as make sense', async () => {
  const { ask, runtime } = start()
  for (const limit of [0, 2.5, undefined, 7, 1_000]) await ask('computerControlAudit', { limit })
  expect(runtime.auditRecent.mock.calls.flat()).toEqual([50, 50, 50, 7, 500])
  await ask('computerControlOpenSystemSettings', { pane: 'automation' })
  expect(runtime.openSystemSettings).toHaveBeenCalledWith('automation')
  await expect((async () => start(true).ask('computerControlRunAction', { tool: 'rm' }))()).rejects.toThrow(
    'That tool is not known.',
  )
})
