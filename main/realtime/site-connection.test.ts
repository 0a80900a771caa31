/*
 * Runs connectEnterprise against a real Socket.IO server on a loopback port, with a manual clock
 * behind its slow retry. The middleware refuses the first handshake and accepts later ones, while
 * the listener collects statuses and wakes. Socket traffic takes real time, so its results are
 * polled for; the five minutes go by only through clock.pass.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Server } from 'socket.io'
import { expect, it, onTestFinished } from 'vitest'
import { ManualClock } from '../core/manual-clock.ts'
import { siteSession } from '../identity/scripted-sessions.ts'
import { connectEnterprise } from './site-connection.ts'

it('comes back every five minutes to a site that turned it away, until it is stopped', async () => {
  const server = createServer()
  const sockets = new Server(server)
  onTestFinished(() => sockets.close())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  let maintenance = true
  // The client joins the namespace named after the site URL's hostname, so this must match
  // 127.0.0.1.
  const site = sockets.of('/127.0.0.1')
  site.use((_socket, next) => next(maintenance ? new Error('Unauthorized') : undefined))

  const clock = new ManualClock()
  const statuses: string[] = []
  const siteUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const wakes: unknown[] = []
  const listener = {
    status: (status: string) => void statuses.push(status),
    event: () => {},
    approvalWake: (payload?: unknown) => void wakes.push(payload),
  }
  const network = { proxyFor: () => null }
  const stop = connectEnterprise({ ...siteSession, siteUrl }, listener, { clock, log: () => {}, network })
  const status = () => expect.poll(() => statuses.at(-1), { timeout: 10_000 })

  await status().toBe('reconnecting')
  maintenance = false
  await clock.pass(5 * 60_000)
  await status().toBe('live')
  site.emit('orvanta_approval_inbox_changed', { approval: 'A-1' })
  // The undefined comes from connecting itself, which wakes without a payload.
  await expect.poll(() => wakes).toEqual([undefined, { approval: 'A-1' }])
  // After a disconnect by the server the client doesn't reconnect by itself, so only the
  // five-minute timer brings it back.
  site.disconnectSockets()
  await status().toBe('reconnecting')
  await clock.pass(5 * 60_000)
  await status().toBe('live')
  expect(wakes).toHaveLength(3)
  site.disconnectSockets()
  await status().toBe('reconnecting')
  stop()
  // The last disconnect had set a retry timer, which stop() must cancel.
  expect(clock.waits).toEqual([])
})
