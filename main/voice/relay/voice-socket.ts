import type WebSocket from 'ws'
import type { Network } from '../../../platform/index.ts'
import { parseJson } from '../../../shared/plain-checks.ts'
import type { Clock } from '../../core/index.ts'

/** Two seconds of audio. Whoever has more waiting has lost the connection. */
export const MAX_VOICE_BACKLOG_BYTES = 96_000

const MAX_TEXT_FRAME_BYTES = 65_536
const MAX_FRAME_BYTES = 1024 * 1024
const CLOSING_MS = 2_000

export interface VoiceSocketListener {
  opened(): void
  audio(pcm: Uint8Array): void
  /** A text frame as JSON, unchecked. */
  frame(value: unknown): void
  /** The connection is of no use any more: it broke, or the service sent what is no frame. */
  failed(): void
  /** The service has ended it. */
  closed(): void
}

export interface VoiceSocket {
  readonly isOpen: boolean
  /** How many bytes wait to be sent. */
  readonly backlog: number
  /** Bytes as they are, anything else as JSON. Throws when it can't be sent. */
  send(frame: object): void
  /** The listener hears nothing after this. */
  close(): void
}

export type OpenVoiceSocket = (url: string, listener: VoiceSocketListener) => VoiceSocket

const bytesOf = (data: WebSocket.RawData): Uint8Array => {
  if (Array.isArray(data)) return new Uint8Array(Buffer.concat(data))
  return data instanceof ArrayBuffer ? new Uint8Array(data) : new Uint8Array(data)
}

/** The client is loaded with the first connection. */
const connect = async (url: string, proxy: string | null): Promise<WebSocket> => {
  const [{ default: Client }, agent] = await Promise.all([
    import('ws'),
    proxy === null ? undefined : import('https-proxy-agent').then(({ HttpsProxyAgent }) => new HttpsProxyAgent(proxy)),
  ])
  return new Client(url, { agent, perMessageDeflate: false, maxPayload: MAX_FRAME_BYTES })
}

export const openVoiceSocket =
  ({ network, clock }: { network: Pick<Network, 'proxyFor'>; clock: Clock }): OpenVoiceSocket =>
  (url, listener) => {
    let socket: WebSocket | null = null
    let ended = false
    /** What a socket says that was given up counts for nobody. */
    const whileHeard =
      <T extends unknown[]>(act: (...details: T) => void) =>
      (...details: T) => {
        if (!ended) act(...details)
      }
    const fail = whileHeard(() => listener.failed())

    connect(url, network.proxyFor(url)).then(opened => {
      socket = opened
      // It stays to the end: a socket that is closed while it connects reports that as an error.
      socket.on('error', fail)
      if (ended) {
        socket.terminate()
        return
      }
      socket.on(
        'open',
        whileHeard(() => listener.opened()),
      )
      socket.on(
        'close',
        whileHeard(() => listener.closed()),
      )
      socket.on(
        'message',
        whileHeard((data, isBinary) => {
          const bytes = bytesOf(data)
          if (isBinary) {
            listener.audio(bytes)
            return
          }
          const value = bytes.length > MAX_TEXT_FRAME_BYTES ? undefined : parseJson(new TextDecoder().decode(bytes))
          if (value === undefined) listener.failed()
          else listener.frame(value)
        }),
      )
    }, fail)

    return {
      get isOpen() {
        return !ended && socket !== null && socket.readyState === socket.OPEN
      },
      get backlog() {
        return socket?.bufferedAmount ?? 0
      },
      send(frame) {
        if (!socket || !this.isOpen) throw new Error('The voice connection is not open.')
        socket.send(frame instanceof Uint8Array ? frame : JSON.stringify(frame), failure => {
          if (failure) fail()
        })
      },
      close() {
        if (ended) return
        ended = true
        const closing = socket
        if (!closing) return
        closing.close(1000)
        // A service that doesn't answer must not keep the connection.
        if (closing.readyState !== closing.CLOSED)
          closing.once(
            'close',
            clock.after(CLOSING_MS, () => closing.terminate()),
          )
      },
    }
  }
