// One TLS port for every name of both services, and a plain one for the switches.

import { createServer as createPlainServer } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo, Server } from 'node:net'
import { getRequestListener } from '@hono/node-server'
import type { Hono } from 'hono'
import type { Certificate } from './certificate.ts'
import type { LiveConnections } from './live-connections.ts'
import type { Stage } from './stage.ts'

const listen = (server: Server): Promise<number> =>
  new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', () => resolve((server.address() as AddressInfo).port))
  })

export interface Listening {
  tlsPort: number
  switchPort: number
  stop(): Promise<void>
}

export const startServer = async (
  stage: () => Stage,
  switches: Hono,
  live: LiveConnections,
  certificate: Certificate,
): Promise<Listening> => {
  const options = { key: certificate.key, cert: certificate.cert }
  const secure = createServer(
    options,
    getRequestListener((request, env) => stage().app.fetch(request, env)),
  )
  secure.on('upgrade', (request, socket, head) => live.accept(request, socket, head))
  const plain = createPlainServer(getRequestListener(request => switches.fetch(request)))
  const [tlsPort, switchPort] = await Promise.all([listen(secure), listen(plain)])
  const stop = (server: typeof secure | typeof plain) =>
    new Promise<void>(resolve => {
      server.close(() => resolve())
      server.closeAllConnections()
    })
  return {
    tlsPort,
    switchPort,
    async stop() {
      live.breakOff()
      await Promise.all([stop(secure), stop(plain)])
    },
  }
}
