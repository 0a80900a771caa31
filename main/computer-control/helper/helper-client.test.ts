/*
 * Checks how the client behaves towards its helper process, using imitation processes and a clock
 * moved by hand. `start` records each process the client spawns, and the tests speak for it: they
 * post replies, let it exit and look at what it was sent. Runs wait in line in the client, so most
 * tests hold two at once or end one midway.
 */
import { expect, it, vi } from 'vitest'
import type { HelperReply, HelperRequest, HelperResult } from '../../computer-control-helper/index.ts'
import { ManualClock, quiet } from '../../core/manual-clock.ts'
import { type HelperProcess, HelperProcessClient } from './helper-client.ts'

const windows = { op: 'windows', app: { name: 'Firefox' } } as const
const result = { op: 'windows', windows: [] } satisfies HelperResult

const start = () => {
  const clock = new ManualClock()
  const log = vi.fn()
  // One entry per spawn, in order, so the length tells whether a helper was replaced or started
  // again.
  const processes: { sent: HelperRequest[]; say(reply: HelperReply): void; exit(): void; kill: () => void }[] = []
  const client = new HelperProcessClient({
    clock,
    log,
    context: () => ({ platform: 'linux', resourcesPath: '/' }),
    spawn() {
      // Filled when the client subscribes; `say` and `exit` call these as the real process would.
      const listeners: Record<string, (value: never) => void> = {}
      const process = {
        sent: [] as HelperRequest[],
        say: (reply: HelperReply) => listeners.message?.(reply as never),
        exit: () => listeners.exit?.(1 as never),
        kill: vi.fn(),
      }
      processes.push(process)
      return {
        send: request => process.sent.push(request),
        on: (event: string, listener: (value: never) => void) => {
          listeners[event] = listener
        },
        kill: process.kill,
      } as HelperProcess
    },
  })
  const last = () => processes.at(-1) as (typeof processes)[number]
  return { client, clock, log, processes, last }
}

it('gives one run at a time, and lets each deadline begin with its own', async () => {
  const { client, clock, last } = start()
  const [first, second] = [client.run(windows, 10_000), client.run(windows, 10_000)]
  await clock.pass(14_000)
  // The second run is held back and not sent while the first is open. At 14 seconds the first is
  // past its 10, yet the client still waits for the helper's own answer.
  expect(last().sent).toMatchObject([{ id: 1, type: 'run', timeoutMs: 10_000 }])
  last().say({ id: 1, ok: true, result })
  expect(await first).toEqual(result)
  // 28 seconds after both calls the second is still alive, since its time began only when the
  // first was answered.
  await clock.pass(14_000)
  last().say({ id: 2, ok: false, code: 'stale_ref', error: 'Read again.' })
  await expect(second).rejects.toMatchObject({ code: 'stale_ref', message: 'Read again.' })
  // No timer may be left once both have settled.
  expect(clock.waits).toEqual([])
})

it('cancels what runs and ends what waits at once', async () => {
  const { client, last } = start()
  const runs = [client.run(windows, 10_000), client.run(windows, 10_000)]
  client.cancelAll()
  // It was never sent, so it is rejected without a word from the helper.
  await expect(runs[1]).rejects.toMatchObject({ code: 'cancelled', message: 'The action was stopped.' })
  // The running one is only asked to stop; its promise settles with the helper's reply.
  expect(last().sent.at(-1)).toMatchObject({ type: 'cancel', target: 1 })
  last().say({ id: 1, ok: false, code: 'cancelled', error: 'The action was stopped.' })
  await expect(runs[0]).rejects.toMatchObject({ code: 'cancelled' })
})

it('replaces a helper that hangs, and ignores what it still says', async () => {
  const { client, clock, log, processes } = start()
  const [first, second] = [client.run(windows, 1_000), client.run(windows, 1_000)]
  // The expectation is attached before the clock moves, so the rejection finds a handler in time.
  // Nobody answers, and 5 seconds after the deadline of 1_000 the helper has been replaced.
  await Promise.all([expect(first).rejects.toMatchObject({ code: 'timeout' }), clock.pass(6_000)])
  expect(processes).toHaveLength(2)
  expect(processes[0]?.kill).toHaveBeenCalledOnce()
  // The second run now belongs to the new process. Were the old one still heard, this reply would
  // resolve it and the rejection below would not come.
  processes[0]?.say({ id: 2, ok: true, result })
  processes[0]?.exit()
  await quiet()
  processes[1]?.exit()
  await expect(second).rejects.toMatchObject({ code: 'helper_failed' })
  expect(log).toHaveBeenCalledTimes(2)
})

it('ends a helper that nobody uses, and no other', async () => {
  const { client, last, processes } = start()
  const run = client.run(windows, 1_000)
  // Has no effect while a run is open; the same call after the reply ends the helper.
  client.rest()
  last().say({ id: 1, ok: true, result })
  await run
  expect(last().kill).not.toHaveBeenCalled()
  client.rest()
  expect(last().kill).toHaveBeenCalledOnce()
  // This run stays open until `dispose`, so its rejection needs a handler.
  client.run(windows, 1_000).catch(() => undefined)
  expect(processes).toHaveLength(2)
  client.dispose()
})

it('starts none once it was disposed of', async () => {
  const { client, last, processes } = start()
  const run = client.run(windows, 1_000)
  client.dispose()
  await expect(run).rejects.toMatchObject({ code: 'cancelled' })
  expect(last().kill).toHaveBeenCalledOnce()
  // Refused without a spawn: the count of processes stays at 1.
  await expect(client.run(windows, 1_000)).rejects.toMatchObject({ code: 'helper_failed' })
  expect(processes).toHaveLength(1)
})
