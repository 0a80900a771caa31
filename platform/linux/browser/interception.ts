import { readFile } from 'node:fs/promises'
import type { Protocol } from 'devtools-protocol'
import type { Network, WindowEvents } from '../../index.ts'
import type { Session } from './protocol.ts'
import type { InterceptedScreens } from './screens.ts'

type Paused = Protocol.Fetch.RequestPausedEvent
type Header = Protocol.Fetch.HeaderEntry

// The page can open nothing beside its window; what it tries is still told.
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals'

const networkErrors: Record<Protocol.Network.ErrorReason, number> = {
  Failed: -2,
  Aborted: -3,
  TimedOut: -7,
  AccessDenied: -10,
  BlockedByClient: -20,
  BlockedByResponse: -27,
  ConnectionClosed: -100,
  ConnectionReset: -101,
  ConnectionRefused: -102,
  ConnectionAborted: -103,
  ConnectionFailed: -104,
  NameNotResolved: -105,
  InternetDisconnected: -106,
  AddressUnreachable: -109,
}

const PICTURE_PATIENCE = 30_000
const LARGEST_PICTURE = 32 * 1024 * 1024

interface InterceptionOptions {
  session: Session
  frame: string
  screens: InterceptedScreens
  icon?: string
  network: Network
  /** The origin that the window was told to load. */
  origin(): string
  /** Resolves when the next document will get its script. */
  prepared(): Promise<void>
  /** Whether the page's top frame may go to this address, as the browser names it. */
  mayNavigate(url: string): boolean
  failed(failure: WindowEvents['loadFailed'][0]): void
}

/** Answers everything that a page asks for: from the screens, from its own origin, or not at all. */
export const intercept = (options: InterceptionOptions): void => {
  const { session, screens } = options
  const isTop = ({ resourceType, frameId }: Paused) => resourceType === 'Document' && frameId === options.frame

  const fail = (paused: Paused, errorReason: Protocol.Network.ErrorReason) => {
    session.tell('Fetch.failRequest', { requestId: paused.requestId, errorReason })
  }

  const tellFailure = (paused: Paused, reason: Protocol.Network.ErrorReason) => {
    if (paused.resourceType !== 'Document') return
    const url = screens.fromBrowser(paused.request.url)
    options.failed({ code: networkErrors[reason], description: reason, url, mainFrame: isTop(paused) })
  }

  const finish = (paused: Paused, headers: Header[]): Header[] =>
    paused.resourceType === 'Document' ? [...headers, { name: 'Content-Security-Policy', value: SANDBOX }] : headers

  const serve = async (paused: Paused) => {
    const { requestId, request } = paused
    if (options.icon !== undefined && new URL(request.url).pathname === '/favicon.ico') {
      const body = (await readFile(options.icon)).toString('base64')
      const responseHeaders = [{ name: 'Content-Type', value: 'image/png' }]
      return session.tell('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body })
    }
    const { status, statusText, headers, body } = await screens.answer(request.url)
    const bytes = typeof body === 'string' ? Buffer.from(body) : Buffer.from(body.buffer, body.byteOffset, body.length)
    session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      ...(statusText ? { responsePhrase: statusText } : {}),
      responseHeaders: finish(
        paused,
        Object.entries(headers).map(([name, value]) => ({ name, value })),
      ),
      body: bytes.toString('base64'),
    })
  }

  /** The browser itself knows no proxy. A redirect goes back to the page, whose next request is looked at anew. */
  const fetchPicture = async ({ requestId, request }: Paused) => {
    const response = await options.network.fetch(request.url, {
      headers: { Accept: request.headers.Accept ?? 'image/*' },
      redirect: 'manual',
      signal: AbortSignal.timeout(PICTURE_PATIENCE),
    })
    const pieces: Uint8Array[] = []
    let left = LARGEST_PICTURE
    for await (const piece of response.body ?? []) {
      left -= piece.length
      if (left < 0) throw new Error('The picture is too large')
      pieces.push(piece)
    }
    const kept = ['content-type', 'cache-control', 'location'].flatMap(name => {
      const value = response.headers.get(name)
      return value === null ? [] : [{ name, value }]
    })
    session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: response.status,
      responseHeaders: kept,
      body: Buffer.concat(pieces).toString('base64'),
    })
  }

  const passResponse = (paused: Paused) => {
    const { requestId, request, responseStatusCode, responseStatusText, responseHeaders = [] } = paused
    // A record has room for one header of each name; cookies are the ones that come in numbers.
    const cookies = responseHeaders.filter(({ name }) => name.toLowerCase() === 'set-cookie')
    const others = responseHeaders.filter(header => !cookies.includes(header))
    const rewritten = screens.rewritten(request.url, Object.fromEntries(others.map(({ name, value }) => [name, value])))
    session.tell('Fetch.continueResponse', {
      requestId,
      responseCode: responseStatusCode,
      ...(responseStatusText ? { responsePhrase: responseStatusText } : {}),
      responseHeaders: finish(paused, [
        ...Object.entries(rewritten).map(([name, value]) => ({ name, value })),
        ...cookies,
      ]),
    })
  }

  const decide = async (paused: Paused) => {
    const { request, requestId, resourceType, responseErrorReason, responseStatusCode } = paused
    if (responseErrorReason !== undefined) {
      tellFailure(paused, responseErrorReason)
      return fail(paused, responseErrorReason)
    }
    if (responseStatusCode !== undefined) return passResponse(paused)
    const top = isTop(paused)
    // "Aborted" leaves the page where it is; any other reason would show an error page in its place.
    if (top && !options.mayNavigate(`${request.url}${request.urlFragment ?? ''}`)) return fail(paused, 'Aborted')
    if (top) await options.prepared()
    if (screens.isOwn(request.url)) return serve(paused)
    const url = new URL(request.url)
    const isPicture = url.protocol === 'https:' && resourceType === 'Image'
    if (isPicture && options.network.proxyFor(request.url) !== null) return fetchPicture(paused)
    if (top || isPicture || url.origin === options.origin())
      return session.tell('Fetch.continueRequest', { requestId, interceptResponse: true })
    fail(paused, 'BlockedByClient')
  }

  session.on('Fetch.requestPaused', paused => {
    decide(paused).catch(() => {
      tellFailure(paused, 'Failed')
      fail(paused, 'Failed')
    })
  })
  session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
}
