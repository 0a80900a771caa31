/*
 * Drives a Helper with a made-up driver and looks at the replies it posts. `start` builds both,
 * and its `ask` sends one operation and waits for the reply with the same id. Tests that cancel or
 * overlap use `send` and `answer` apart from each other, so that several runs can be under way.
 * The last test leaves the Helper out and starts real programs through Programs, so it needs a
 * POSIX shell.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, expect, it, vi } from 'vitest'
import type { FoundElement } from '../../shared/computer-control/index.ts'
import type { ComputerControlDriver, DriverTools } from './driver.ts'
import { Helper } from './helper.ts'
import { Programs } from './programs.ts'
import type { HelperOperation, HelperReply } from './protocol.ts'

const element = (name: string, more: Partial<FoundElement> = {}): FoundElement => ({
  role: 'AXButton',
  name,
  value: null,
  secure: false,
  depth: 0,
  enabled: true,
  focused: false,
  locator: `the ${name}`,
  ...more,
})

const app = { name: 'Firefox' }
let helper: Helper
afterEach(() => helper?.close())

/**
 * Parts given here replace those of the driver. Ids count from 1 in each call, and `answer` polls
 * the collected replies, so it doesn't matter in which order they arrive.
 */
const start = (given: Partial<ComputerControlDriver> = {}) => {
  const replies: HelperReply[] = []
  const driver = {
    read: async () => ({
      window: null,
      truncated: false,
      elements: [element('Send'), element('Key', { secure: true })],
    }),
    click: vi.fn(async (_: DriverTools, __: unknown, locator: unknown) => `Pressed ${locator}`),
    type: vi.fn(),
    ...given,
  } as unknown as ComputerControlDriver
  helper = new Helper({
    driverFor: () => driver,
    context: { platform: 'linux', resourcesPath: '/' },
    post: reply => replies.push(reply),
  })
  let id = 0
  const send = (payload: HelperOperation, timeoutMs = 5_000) => {
    helper.handle({ id: ++id, type: 'run', payload, timeoutMs })
    return id
  }
  const answer = (to: number) => vi.waitUntil(() => replies.find(reply => reply.id === to))
  return { driver, replies, answer, send, ask: (payload: HelperOperation) => answer(send(payload)) }
}

const read = { op: 'read', app, windowId: null, text: null, role: null, limit: null } as const

it('acts only on elements of the latest reading, and types into no secure field', async () => {
  const { ask, driver } = start()
  expect(await ask({ op: 'click', app, ref: 'e1' })).toMatchObject({
    code: 'stale_ref',
    error: 'Element e1 is not from the latest read of Firefox. Read the screen again first.',
  })
  // The word 'button' finds the role AXButton, and case doesn't count in the text. Refs are given
  // before the filter is applied, so Key stays e2 though it is the only one returned.
  const found = await ask({ ...read, role: 'button', text: 'KEY' })
  expect(found).toMatchObject({ result: { read: { elements: [{ ref: 'e2' }] } } })
  // e1 was filtered out of that answer, yet it belongs to the latest reading and can be clicked.
  expect(await ask({ op: 'click', app, ref: 'e1' })).toMatchObject({ result: { summary: 'Pressed the Send' } })
  expect(await ask({ op: 'type', app, ref: 'e2', text: 'x', replace: true })).toMatchObject({ code: 'secure_field' })
  expect(driver.type).not.toHaveBeenCalled()
  // Refs count per program: Writer was never read, so the e1 of Firefox means nothing there.
  expect(await ask({ op: 'click', app: { name: 'Writer' }, ref: 'e1' })).toMatchObject({ code: 'stale_ref' })
})

it('counts the programs that nobody allowed, and leaves out its own application', async () => {
  const running = ['Firefox', 'Writer', 'Orvanta'].map(name => ({ name, id: null, frontmost: false }))
  const { ask } = start({ apps: async () => running })
  // Orvanta is dropped before the count. Of the two that remain one is allowed, so 2 - 1 = 1 is
  // hidden.
  expect(await ask({ op: 'apps', allowed: [app] })).toMatchObject({
    result: { apps: [{ name: 'Firefox' }], hidden: 1 },
  })
  expect(await ask({ op: 'apps', allowed: [{ name: '*' }] })).toMatchObject({ result: { hidden: 0 } })
})

it('stops what runs and never begins what waits once they are cancelled, and goes on', async () => {
  const windows = vi.fn(async ({ signal }: DriverTools) => {
    // Rejects as soon as the signal is aborted; without that the run would last a minute.
    await pause(60_000, undefined, { signal })
    return []
  })
  const { answer, send, driver } = start({ windows })
  const [running, waiting, next] = [send({ op: 'windows', app }), send({ op: 'windows', app }), send(read)]
  // Cancels need ids of their own, here 101 and 102, since they are answered too. The waiting run
  // is cancelled first, so it is already marked when its turn comes.
  for (const target of [waiting, running]) helper.handle({ id: 100 + target, type: 'cancel', target })
  expect(await answer(100 + running)).toMatchObject({ result: { pong: true } })
  for (const id of [running, waiting])
    expect(await answer(id)).toMatchObject({ code: 'cancelled', error: 'The action was stopped.' })
  expect(await answer(next)).toMatchObject({ ok: true })
  expect(driver.windows).toHaveBeenCalledOnce()
})

it('ends what takes too long', async () => {
  const { answer, send } = start({ windows: ({ signal }) => pause(60_000, [], { signal }) })
  // The 10 ms are raised to the helper's shortest deadline of 1_000, so this takes about a second.
  expect(await answer(send({ op: 'windows', app }, 10))).toMatchObject({ code: 'timeout' })
})

it('ends programs together with those that they have started', async () => {
  const programs = new Programs()
  // Whoever is not ended holds the output open for longer than a test may take.
  const script = 'sleep 30 & echo $!; wait'
  // The shell prints the process id of the sleep it started, which makes stdout the handle for
  // checking on that grandchild.
  const ended = await programs.exec('sh', ['-c', script], { timeoutMs: 3_000 })
  expect(ended).toMatchObject({ code: null, timedOut: true })
  // Signal 0 ends nothing and only asks whether the process exists; it throws once the process is
  // gone, which may take a moment.
  await vi.waitFor(() => expect(() => process.kill(Number(ended.stdout), 0)).toThrow())
  const stopped = programs.exec('sh', ['-c', script], { timeoutMs: 30_000 })
  programs.killAll()
  // Ended from outside and not by its timer, so there is no exit code but no timeout either.
  expect(await stopped).toMatchObject({ code: null, timedOut: false })
  expect(await programs.exec('cat', [], { timeoutMs: 9_000, stdin: 'ä' })).toMatchObject({ code: 0, stdout: 'ä' })
  await expect(programs.exec('no-such-program', [], { timeoutMs: 9_000 })).rejects.toMatchObject({
    code: 'unreachable',
  })
})
