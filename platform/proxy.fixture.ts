import { createServer } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'

/** A company's proxy. It lets through whom it knows, and leads every name to one port of this machine. */
export const startProxy = async (port: number) => {
  const asked: string[] = []
  const sockets = new Set<Socket>()
  const server = createServer((_request, response) => response.writeHead(403).end())
  server.on('connection', socket => {
    sockets.add(socket)
    socket.on('error', () => socket.destroy())
  })
  server.on('connect', (request, client: Socket) => {
    const known = request.headers['proxy-authorization'] === `Basic ${btoa('clerk:p@ss')}`
    if (!known) {
      client.end('HTTP/1.1 407 Proxy Authentication Required\r\nProxy-Authenticate: Basic realm="Acme"\r\n\r\n')
      return
    }
    asked.push(request.url ?? '')
    const target = connect(port, '127.0.0.1', () => {
      client.write('HTTP/1.1 200 Connection established\r\n\r\n')
      target.pipe(client).pipe(target)
    })
    sockets.add(target)
    target.on('error', () => client.destroy())
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return {
    address: `http://clerk:p%40ss@127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The names and ports that it was asked for. */
    asked,
    async stop() {
      for (const socket of sockets) socket.destroy()
      await new Promise(resolve => server.close(resolve))
    },
  }
}
