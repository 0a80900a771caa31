/*
 * Sends requests through a real RequestRegistry and Presses into registerComputerControlIpc, with
 * a fake window in front and a mocked service and runtime behind. start builds one such set, and
 * its ask plays the page. The tests look at which sentence a refusal gives and which calls reach
 * the mocks. All of them share one clock, which only the last test moves.
 */
import { expect, it, vi } from 'vitest'
import type { AppWindow, Sender } from '../../platform/index.ts'
import { channels, type RequestKey } from '../../shared/channels.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { Presses } from '../core/presses.ts'
import { RequestRegistry } from '../core/requests.ts'
import { registerComputerControlIpc } from './register.ts'
import type { ComputerControlRuntime } from './runtime.ts'

const clock = new ManualClock()
/**
 * The id has 36 characters because shorter ones are refused as not valid before anyone looks for
 * the question.
 */
const question = { id: 'a'.repeat(36), requested_at: clock.in(0) }

const start = (dev = false) => {
  // respondConsent is true only for the id of the waiting question; false stands for one that is
  // no longer there.
  const service = {
    status: vi.fn(async () => 'status'),
    setMode: vi.fn(),
    addApp: vi.fn(),
    removeApp: vi.fn(),
    setCommand: vi.fn(),
    respondConsent: vi.fn((id: string) => id === question.id),
    requestPermission: vi.fn(),
    // The question counts as standing since zero on the clock, from which the last test measures
    // its second.
    consentSince: () => 0,
    snapshot: () => ({ dev, mode: 'observe', consent: question }),
    runLocal: vi.fn(),
  }
  // confirmRight refuses unless a test says otherwise, so whatever gets through by default did so
  // without the person's yes.
  const runtime = {
    service,
    auditRecent: vi.fn(),
    openSystemSettings: vi.fn(),
    confirmRight: vi.fn(async () => Promise.reject(new Error('You did not allow this.'))),
  }
  let answer: (from: Sender, channel: string, value: unknown) => Promise<unknown> = async () => undefined
  // Holds one listener for each event; a second one for the same event would replace the first.
  const on: Record<string, () => void> = {}
  const window = {
    destroyed: false,
    on: (event: string, listener: () => void) => {
      on[event] = listener
    },
    messages: {
      // Keeps the handler that the registry gives the window, so that ask can call it as the
      // platform would.
      onRequest(serve: typeof answer) {
        answer = serve
      },
      onSignal: () => undefined,
    },
  } as unknown as AppWindow
  const requests = new RequestRegistry(() => window, new Presses(clock))
  requests.attach(window)
  registerComputerControlIpc(requests, runtime as unknown as ComputerControlRuntime)
  // Sends from the main frame of the right window unless from says otherwise.
  const ask = (key: RequestKey, value?: unknown, from: Partial<Sender> = {}) =>
    answer({ window, frame: '', document: '', mainFrame: true, ...from }, channels[key], value)
  return { ask, press: () => on.pressed?.(), focus: () => on.focus?.(), service, runtime }
}

it('serves the page of the application and nobody else', async () => {
  const { ask, service } = start()
  expect(await ask('computerControlStatus')).toBe('status')
  // A frame inside the page and a different window are both refused, for reading and stopping as
  // much as for changing.
  for (const from of [{ mainFrame: false }, { window: {} as AppWindow }])
    for (const key of ['computerControlStatus', 'computerControlStop', 'computerControlSetMode'] as const)
      await expect(ask(key, { mode: 'act' }, from)).rejects.toThrow('This request must come from the Orvanta window.')
  expect(service.setMode).not.toHaveBeenCalled()
})

// The sentences also show the order of the checks. A bad app or command is refused before
// confirmRight is asked, which would reject with other words. The unknown consent id is reported
// although no key or button was pressed.
it.each<[RequestKey, unknown, string]>([
  ['computerControlSetMode', { mode: 'on' }, 'That computer-control mode is not valid.'],
  ['computerControlSetMode', null, 'That computer-control mode is not valid.'],
  ['computerControlAddApp', { app: { name: '*' } }, 'That app name is not valid.'],
  ['computerControlRemoveApp', { name: 'x'.repeat(121) }, 'That app name is not valid.'],
  ['computerControlSetCommand', { commandId: 'Os', enabled: true }, 'That command setting is not valid.'],
  ['computerControlRespondConsent', { id: 'a'.repeat(35), decision: 'deny' }, 'That consent answer is not valid.'],
  [
    'computerControlRespondConsent',
    { id: 'b'.repeat(36), decision: 'allow_once' },
    'That request is no longer waiting for an answer.',
  ],
  ['computerControlRequestPermission', { permission: 'automation' }, 'That permission is not one Orvanta asks for.'],
  ['computerControlOpenSystemSettings', { pane: 'all' }, 'That settings pane is not known.'],
  ['computerControlRunAction', { tool: 'desktop_status' }, 'The developer hook is not enabled.'],
])('%s with %j: %s', async (key, value, sentence) => {
  // The async wrapper turns an error thrown straight from ask into a rejection, so both kinds of
  // failure are caught alike.
  await expect((async () => start().ask(key, value))()).rejects.toThrow(sentence)
})

it('reads as many lines of the log as make sense', async () => {
  const { ask, runtime } = start()
  for (const limit of [0, 2.5, undefined, 7, 1_000]) await ask('computerControlAudit', { limit })
  // Zero, a fraction and a missing limit become 50, 7 stays, and 1000 is cut to 500.
  expect(runtime.auditRecent.mock.calls.flat()).toEqual([50, 50, 50, 7, 500])
  await ask('computerControlOpenSystemSettings', { pane: 'automation' })
  expect(runtime.openSystemSettings).toHaveBeenCalledWith('automation')
  // With dev on, the request gets past the check of the hook and fails at the name of the tool.
  await expect((async () => start(true).ask('computerControlRunAction', { tool: 'rm' }))()).rejects.toThrow(
    'That tool is not known.',
  )
})

it('takes rights back for the page, and gives more only when the person says so outside of it', async () => {
  const { ask, runtime, service } = start()
  // Each of these widens what may be done, so each needs the person's yes.
  const more = [
    ['computerControlSetMode', { mode: 'act' }],
    ['computerControlAddApp', { app: { name: 'Notes', executable: 'bank' } }],
    ['computerControlSetCommand', { commandId: 'os.reveal_in_file_manager', enabled: true }],
  ] as const
  for (const [key, value] of more) await expect(ask(key, value)).rejects.toThrow('You did not allow this.')
  // Refused changes must not reach the service at all.
  expect([service.setMode, service.addApp, service.setCommand].flatMap(({ mock }) => mock.calls)).toEqual([])
  // The question names the executable as well, so the person sees that 'Notes' would be 'bank'.
  expect(runtime.confirmRight).toHaveBeenCalledWith('Let Vyn work with Notes (bank) on this computer?')
  runtime.confirmRight.mockResolvedValue(undefined as never)
  for (const [key, value] of more) await ask(key, value)
  // Forgets the calls so far but keeps the yes, so that the check below counts only the requests
  // that follow.
  runtime.confirmRight.mockClear()
  // The snapshot has the mode at 'observe', so neither of these gives more than there is.
  for (const mode of ['observe', 'off']) await ask('computerControlSetMode', { mode })
  await ask('computerControlSetCommand', { commandId: 'os.reveal_in_file_manager', enabled: false })
  expect(runtime.confirmRight).not.toHaveBeenCalled()
  // 'act' comes from the round with the yes, the other two went through without a question.
  expect(service.setMode.mock.calls.flat()).toEqual(['act', 'observe', 'off'])
})

it('takes a click for leave only after the question has stood for a second; a no needs none', async () => {
  const { ask, focus, press, service } = start()
  const answer = (decision: string) => ask('computerControlRespondConsent', { id: question.id, decision })
  const refused = 'Only a click or a key press of yours can do this.'
  // Nothing has been pressed yet.
  await expect(answer('allow_once')).rejects.toThrow(refused)
  await clock.pass(900)
  // At 900 ms the question has stood for less than a second, so a click that was meant for
  // something else cannot give leave.
  press()
  await expect(answer('allow_chat')).rejects.toThrow(refused)
  await answer('deny')
  await clock.pass(1_000)
  // Now at 1900 ms. Turning the clock back an hour must not make the question look too new.
  clock.turn(-3_600_000)
  press()
  await answer('allow_once')
  await clock.pass(5_000)
  // A press right after the window got the focus does not count, though the question has stood
  // long enough.
  focus()
  press()
  await expect(answer('allow_once')).rejects.toThrow(refused)
  // The refused answers have not reached the service.
  expect(service.respondConsent.mock.calls.map(([, decision]: unknown[]) => decision)).toEqual(['deny', 'allow_once'])
})
