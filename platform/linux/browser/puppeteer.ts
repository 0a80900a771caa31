/*
 * Finds the Puppeteer page that belongs to a browser target, by way of one Puppeteer per
 * connection, let in as its guest.
 */
import type { Browser, ConnectionTransport, Page } from 'puppeteer-core'
import type { Connection } from './protocol.ts'

// Puppeteer drives the same browser over the same pipe. Only tests load it: it would double the time to start.

const browsers = new WeakMap<Connection, Promise<Browser>>()

const connect = async (connection: Connection): Promise<Browser> => {
  // The guest's `receive` needs the transport before `admit` has given the real `send`, so it
  // starts with an empty one.
  const transport: ConnectionTransport = { send: () => undefined, close: () => undefined }
  transport.send = await connection.admit({ receive: message => transport.onmessage?.(message) })
  const { connect } = await import('puppeteer-core')
  return connect({ transport, defaultViewport: null })
}

export const findPage = async (connection: Connection | null, target: string | null): Promise<Page> => {
  if (!connection || !target) throw new Error('The window is not open')
  // The promise is kept, not its result: calls at the same time share it, where a second `admit`
  // would replace the first guest.
  const known = browsers.get(connection) ?? connect(connection)
  browsers.set(connection, known)
  for (const page of await (await known).pages()) {
    const session = await page.createCDPSession()
    const { targetInfo } = await session.send('Target.getTargetInfo')
    await session.detach()
    if (targetInfo.targetId === target) return page
  }
  throw new Error('The window has no page')
}
