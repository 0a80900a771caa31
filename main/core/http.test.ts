/*
 * Runs the HTTP client against small local servers, and against a fake `fetch` for failures given
 * as plain data. `serve` starts a server and remembers it for the hook that closes it after the
 * test, while `reasonOf` turns a rejection into a value that can be compared. Together the tests
 * settle which answers resolve, why others reject, which redirects are followed and when a request
 * goes out twice.
 */
import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { afterEach, expect, it } from 'vitest'
import { createHttp, NoAnswerError } from './http.ts'

const servers: Server[] = []
const serve = async (answer: RequestListener): Promise<string> => {
  const server = createServer(answer)
  servers.push(server)
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
afterEach(() => {
  // `splice(0)` empties the shared list while handing over its servers, so the next test starts
  // with none.
  for (const server of servers.splice(0)) {
    server.closeAllConnections()
    server.close()
  }
})

const http = createHttp()
/**
 * An answer that resolves comes back as it is, so one helper serves for both outcomes.
 */
const reasonOf = async (answer: Promise<unknown>) => {
  const failure = await answer.catch((caught: unknown) => caught)
  return failure instanceof NoAnswerError ? failure.reason : failure
}

it('sends records as JSON and answers any status', async () => {
  const url = await serve(async (request, response) => {
    let body = ''
    for await (const piece of request) body += piece
    response.writeHead(422).end(JSON.stringify([request.method, request.headers['content-type'], body]))
  })
  const response = await http({ method: 'POST', url, body: { a: 1 }, timeout: 5000 })
  expect(response.status).toBe(422)
  expect(response.json()).toEqual(['POST', 'application/json', '{"a":1}'])
})

it('keeps credentials on their own origin', async () => {
  const reached: unknown[] = []
  // Another port makes this another origin. `reached` has to stay empty: it isn't enough that the
  // client rejects, the request must not arrive at all.
  const other = await serve((request, response) => {
    reached.push(request.headers.authorization)
    response.end()
  })
  const url = await serve((request, response) => {
    if (request.url === '/away') response.writeHead(302, { Location: other }).end()
    else if (request.url === '/near') response.writeHead(302, { Location: '/here' }).end()
    else response.end(`"${request.headers.authorization}"`)
  })
  const ask = (path: string, method: 'GET' | 'POST' = 'GET') =>
    http({ method, url: url + path, headers: { Authorization: 'secret' }, timeout: 5000 })
  expect((await ask('/near')).json()).toBe('secret')
  expect(await reasonOf(ask('/away'))).toBe('redirect')
  // Even on the same origin, a 302 in answer to a POST is refused, since following it would turn
  // the write into a read.
  expect(await reasonOf(ask('/near', 'POST'))).toBe('redirect')
  expect(reached).toEqual([])
})

it('tells why there was no answer', async () => {
  const url = await serve((request, response) => {
    if (request.url === '/silent') return
    // The answer begins but never ends, which shows that the timeout covers the body and not just
    // the wait for the headers.
    if (request.url === '/stalls') response.write('a')
    else if (request.url === '/broken') {
      // Five bytes are promised and one is sent before the connection breaks, so the answer is cut
      // off after its status has arrived.
      response.writeHead(200, { 'Content-Length': '5' })
      response.write('a', () => response.destroy())
    } else {
      // Two pieces without a declared length make the client count for itself: 5 bytes fit under
      // the limit of 9, 10 don't.
      response.write('12345')
      response.end('67890')
    }
  })
  const ask = (path: string, timeout = 5000) =>
    reasonOf(http({ method: 'GET', url: url + path, timeout, maximumBytes: 9 }))
  expect(await ask('/silent', 50)).toBe('timeout')
  expect(await ask('/stalls', 50)).toBe('timeout')
  expect(await ask('/broken')).toBe('unreachable')
  expect(await ask('/large')).toBe('too-large')
  const stopped = AbortSignal.abort()
  expect(await reasonOf(http({ method: 'GET', url, timeout: 5000, signal: stopped }))).toBe('aborted')
})

// The flag is true only where no connection came about. Once there was one, silence or a break
// can't show whether the server got the request.
it.each<[string, (url: string) => string, RequestListener, boolean]>([
  ['nobody listens', () => 'http://127.0.0.1:2', () => {}, true],
  ['the name is unknown', () => 'http://vyn.invalid', () => {}, true],
  ['the connection breaks', url => url, request => request.destroy(), false],
  ['the answer stays away', url => url, () => {}, false],
])('tells whether a request may have arrived: %s', async (_, address, answer, neverLeft) => {
  const failure = http({ method: 'POST', url: address(await serve(answer)), timeout: 1000 })
  await expect(failure).rejects.toMatchObject({ name: 'NoAnswerError', neverLeft })
})

// With several addresses tried, each must have failed at connecting; a single 'read' among them
// makes the flag false.
it.each([
  [{ code: 'SELF_SIGNED_CERT_IN_CHAIN' }, true],
  [{ errors: [{ syscall: 'connect' }, { syscall: 'connect' }] }, true],
  [{ errors: [{ syscall: 'connect' }, { syscall: 'read' }] }, false],
  [{ code: 'EHOSTUNREACH', syscall: 'read' }, false],
])('reads %j', async (cause, neverLeft) => {
  // The client wraps this error as the cause of its own, so the details lie two levels down, where
  // `neverLeft` looks for them.
  const send = createHttp(async () => {
    throw new TypeError('fetch failed', { cause })
  })
  await expect(send({ method: 'POST', url: 'https://a.test', timeout: 1000 })).rejects.toMatchObject({ neverLeft })
})

it('reads once more when the server closed the connection that was kept, and never repeats a write', async () => {
  // Counting requests for each socket tells a connection that was kept from a fresh one.
  const served = new Map<Socket, number>()
  const heard: unknown[] = []
  const url = await serve(({ method, url, socket }, response) => {
    const before = served.get(socket) ?? 0
    served.set(socket, before + 1)
    heard.push(`${method} ${url}`)
    // '/first' is answered on any connection, '/kept' only on a fresh one and '/gone' on none.
    if (url === '/gone' || (url !== '/first' && before > 0)) socket.destroy()
    else response.end('1')
  })
  const outcomeOf = async (method: 'GET' | 'POST', path: string) => {
    await http({ method: 'GET', url: `${url}/first`, timeout: 5000 })
    // The connection is free for the next request only after this turn.
    await new Promise(resolve => setTimeout(resolve, 20))
    // Forgets the request that opened the connection, so that only the attempts under test are
    // counted.
    heard.length = 0
    return reasonOf(http({ method, url: url + path, timeout: 5000 }).then(answer => answer.status))
  }
  expect(await outcomeOf('GET', '/kept')).toBe(200)
  expect(heard).toEqual(['GET /kept', 'GET /kept'])
  expect(await outcomeOf('POST', '/kept')).toBe('unreachable')
  expect(heard).toEqual(['POST /kept'])
  // A fresh connection doesn't help here, and the two entries show that there is no third attempt.
  expect(await outcomeOf('GET', '/gone')).toBe('unreachable')
  expect(heard).toEqual(['GET /gone', 'GET /gone'])
})
