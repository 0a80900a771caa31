// Loaded before the application's main process (`node --import`). Connections by TLS to the names of the local services
// go to their port on this machine and trust their certificate, also inside a proxy's tunnel that leads there; every
// other connection stays as it is.

import { syncBuiltinESMExports } from 'node:module'
import tls from 'node:tls'

/** @param {{ port: number, names: string[], certificate: string }} services */
export const routeConnections = services => {
  const original = tls.connect
  const open = new Set()

  /** A name that begins with a dot stands for everything below it. */
  const isLocal = host =>
    typeof host === 'string' &&
    services.names.some(name =>
      name.startsWith('.') ? host.toLowerCase().endsWith(name) : host.toLowerCase() === name,
    )

  const connect = (options, listener) => {
    const socket = original(options, listener)
    open.add(socket)
    socket.once('close', () => open.delete(socket))
    return socket
  }

  tls.connect = (...given) => {
    const listener = given.findLast(value => typeof value === 'function')
    const [first, second] = given
    const options = {
      ...(typeof first === 'number' || typeof first === 'string' ? { port: Number(first) } : undefined),
      ...(typeof second === 'string' ? { host: second } : undefined),
      ...given.find(value => typeof value === 'object' && value !== null),
    }
    if (options.socket && isLocal(options.servername))
      return connect({ ...options, ca: services.certificate }, listener)
    if (options.socket || Number(options.port) !== 443 || !isLocal(options.host)) return original(...given)
    return connect(
      {
        ...options,
        host: '127.0.0.1',
        port: services.port,
        servername: options.servername || options.host,
        ca: services.certificate,
      },
      listener,
    )
  }
  syncBuiltinESMExports()

  return () => {
    tls.connect = original
    syncBuiltinESMExports()
    // A connection that is kept for later would lead whoever has a route of his own then to these services.
    for (const socket of open) socket.destroy()
  }
}

const services = process.env.ORVANTA_LOCAL_SERVICES
if (services) routeConnections(JSON.parse(services))
