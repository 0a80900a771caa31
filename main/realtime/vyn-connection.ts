import type PusherClient from 'pusher-js'
import type { ChannelAuthorizationCallback } from 'pusher-js'
import type { Network, Stop } from '../../platform/index.ts'
import { type Clock, errorName, type Http, type HttpRequest, type Log, vynHeaders } from '../core/index.ts'
import type { VynProof } from '../identity/index.ts'
import { backoff } from './backoff.ts'
import type { ConnectionListener } from './connection-listener.ts'
import {
  isAuthenticationRejection,
  isRefusedUnsaid,
  isTransientHttpFailure,
  REFUSED_UNSAID,
  RefusedAnswerError,
} from './failures.ts'
import type { ChannelOwner } from './vyn-frames.ts'
import {
  ASSISTANT_EVENT,
  BUSINESS_EVENT,
  STREAM_EVENT,
  type VynRealtimeConfig,
  vynEnvelopeData,
  vynRealtimeConfig,
  vynRealtimePath,
} from './vyn-realtime-config.ts'
import type { VynFailureKind, VynTelemetry } from './vyn-telemetry.ts'

const VYN_RETRY_LIMIT = 6
const VYN_RETRY_SLOW_MS = 5 * 60_000
const TIMEOUT = 15_000

const vynProofHeaders = (proof: VynProof): Record<string, string> => ({
  ...vynHeaders(proof),
  ...(proof.business_id > 0 && { 'X-Business-ID': String(proof.business_id) }),
})

type ProxiedSocket = new (
  url: string,
  protocols: string[],
  options: { proxy: { origin?: string } },
) => ReturnType<typeof PusherClient.Runtime.createWebSocket>

interface VynConnectionListener extends ConnectionListener {
  /** The service refused the credentials, and this connection has ended. Told once. */
  refused(reason: string): void
  /** A step of a chat or another change of the assistant's, unchecked. */
  vynAiEvent(frame: unknown, owner: ChannelOwner): void
  /** A piece of a reply that is being written, unchecked. */
  vynAiStream(frame: unknown, owner: ChannelOwner): void
  /** The rest of the pieces may never come. Also told when the connection is closed. */
  streamReset(): void
  /** Events of the assistant may have been missed. */
  missed(): void
}

interface VynConnectionOptions {
  /** Scheme, host and port of the service. */
  origin: string
  proof: VynProof
  /** Beside the connection to a workspace: it carries the assistant's events alone. */
  secondary: boolean
  /** It takes the place of another one. */
  reconnect: boolean
}

interface VynConnectionServices {
  http: Http
  clock: Clock
  log: Log
  network: Pick<Network, 'proxyFor'>
  telemetry: VynTelemetry
}

/**
 * The live connection to the Vyn POS service with one set of credentials. It is found anew for every attempt. While it
 * fails it tries again, first soon, then every five minutes; it ends when it is closed, when the credentials are
 * refused and when the service says something unusable.
 */
export class VynConnection {
  private pusher: PusherClient | null = null
  private ended = false
  private vynRetryAttempt = 0
  private stopRetryTimer: Stop | null = null
  private readonly requests = new AbortController()
  private readonly headers: Record<string, string>
  /** What the log calls it. */
  private readonly name: string

  constructor(
    private readonly options: VynConnectionOptions,
    private readonly listener: VynConnectionListener,
    private readonly outside: VynConnectionServices,
  ) {
    const { origin, proof, secondary, reconnect } = options
    this.name = secondary ? 'Enterprise Vyn AI realtime' : 'Vyn realtime'
    this.headers = vynProofHeaders(proof)
    outside.telemetry.prepareVynTelemetry(`${origin}${vynRealtimePath}/telemetry`, this.headers)
    void this.connectVyn(reconnect)
  }

  close(): void {
    this.ended = true
    this.requests.abort()
    this.stopRetryTimer?.()
    this.stopRetryTimer = null
    this.teardownVynConnection()
  }

  private async connectVyn(reconnect: boolean): Promise<void> {
    const { origin, proof, secondary } = this.options
    this.outside.telemetry.recordVynConnectionAttempt(reconnect)
    try {
      const body = await this.exchange({ method: 'GET', url: `${origin}${vynRealtimePath}` })
      const config = vynRealtimeConfig(body, secondary ? null : proof.business_id, new URL(origin).hostname)
      const { default: Pusher } = await import('pusher-js')
      if (!this.ended) this.open(Pusher, config)
    } catch (failure) {
      const unusable = secondary
        ? 'Vyn returned unusable Enterprise AI realtime configuration'
        : 'Vyn returned an unusable realtime configuration'
      this.classify(failure, 'connection', { transient: `${this.name} discovery failed`, final: unusable })
    }
  }

  private open(Pusher: typeof PusherClient, config: VynRealtimeConfig): void {
    const { log, network, telemetry } = this.outside
    const { appKey, host } = config
    // The client has no setting for a proxy, but what it connects with has.
    const Socket = Pusher.Runtime.getWebSocketAPI() as ProxiedSocket
    const proxy = { origin: network.proxyFor(`wss://${host}`) ?? undefined }
    Pusher.Runtime.createWebSocket = url => new Socket(url, [], { proxy })
    const pusher: PusherClient = new Pusher(appKey, {
      cluster: 'mt1',
      wsHost: host,
      wsPort: 443,
      wssPort: 443,
      forceTLS: true,
      enabledTransports: ['ws'],
      enableStats: false,
      channelAuthorization: {
        customHandler: ({ socketId, channelName }, answer) => {
          void this.authorize(pusher, { socket_id: socketId, channel_name: channelName }, answer)
        },
      },
    })
    // The library would keep every client that there ever was, with its credentials.
    Pusher.instances = []
    this.pusher = pusher
    /** A client that was replaced still reports its own end. */
    const whileCurrent =
      <T extends unknown[]>(act: (...details: T) => void) =>
      (...details: T) => {
        if (this.pusher === pusher) act(...details)
      }

    pusher.connection.bind(
      'state_change',
      whileCurrent(({ previous, current }: { previous?: string; current: string }) => {
        if (current === 'connected') {
          // Nothing is told before the channel has been joined.
          log('info', 'Vyn realtime transport connected')
          return
        }
        this.listener.streamReset()
        const initial = previous === undefined || previous === 'initialized'
        if (current === 'connecting' && !initial) telemetry.recordVynConnectionAttempt(true)
        // The client gives up for good in these two states.
        if (current === 'failed' || current === 'disconnected') this.scheduleVynRetry(`${this.name} connection failed`)
        else this.listener.status(initial ? 'connecting' : 'reconnecting')
      }),
    )
    pusher.connection.bind(
      'error',
      whileCurrent((failure: unknown) => {
        this.listener.streamReset()
        if (isAuthenticationRejection(failure)) {
          this.signalVynAuthExpired()
          return
        }
        telemetry.recordVynFailure('connection')
        this.listener.status('reconnecting')
        log('warn', 'Vyn realtime connection failed', { name: errorName(failure) })
      }),
    )
    this.join(pusher, config, whileCurrent)
  }

  private join(
    pusher: PusherClient,
    { channel: name, vynAiChannel, businessId, userId }: VynRealtimeConfig,
    whileCurrent: <T extends unknown[]>(act: (...details: T) => void) => (...details: T) => void,
  ): void {
    const { log, telemetry } = this.outside
    const ownChannel = userId !== undefined && vynAiChannel !== name
    const channel = pusher.subscribe(name)
    channel.bind(
      'pusher:subscription_succeeded',
      whileCurrent(() => {
        this.vynRetryAttempt = 0
        // The person's own channel tells of the chats, and is joined or refused next.
        if (!ownChannel) this.listener.missed()
        this.listener.status('live')
        log('info', 'Vyn realtime connected')
      }),
    )
    channel.bind(
      'pusher:subscription_error',
      whileCurrent((failure: unknown) => {
        this.listener.streamReset()
        if (isAuthenticationRejection(failure)) this.signalVynAuthExpired()
        else this.scheduleVynRetry(`${this.name} subscription failed`)
      }),
    )
    if (!this.options.secondary)
      channel.bind(
        BUSINESS_EVENT,
        whileCurrent(event => this.listener.event(event)),
      )
    if (userId === undefined) return

    const owner = { businessId, userId }
    const own = ownChannel ? pusher.subscribe(vynAiChannel) : channel
    if (ownChannel) {
      own.bind(
        'pusher:subscription_succeeded',
        whileCurrent(() => {
          this.listener.missed()
          log('info', 'Vyn AI user realtime connected')
        }),
      )
      // The business's channel goes on without it, and the chats are read instead.
      own.bind(
        'pusher:subscription_error',
        whileCurrent((failure: unknown) => {
          this.listener.streamReset()
          telemetry.recordVynFailure(isAuthenticationRejection(failure) ? 'authentication' : 'connection')
          log('warn', 'Vyn AI user realtime subscription failed', { name: errorName(failure) })
          this.listener.missed()
        }),
      )
    }
    own.bind(
      ASSISTANT_EVENT,
      whileCurrent(frame => this.listener.vynAiEvent(frame, owner)),
    )
    // A whole business doesn't read along while one of its people is answered.
    if (vynAiChannel.endsWith(`.user.${userId}`))
      own.bind(
        STREAM_EVENT,
        whileCurrent(frame => this.listener.vynAiStream(frame, owner)),
      )
  }

  /** Has the service sign for the channel that the client wants to join. */
  private async authorize(
    pusher: PusherClient,
    body: { socket_id: string; channel_name: string },
    answer: ChannelAuthorizationCallback,
  ): Promise<void> {
    try {
      const url = `${this.options.origin}${vynRealtimePath}/auth`
      const { auth } = vynEnvelopeData(await this.exchange({ method: 'POST', url, body }))
      if (typeof auth !== 'string' || auth === '') throw new Error('Vyn returned an invalid realtime authorization.')
      if (this.pusher !== pusher) throw new Error('Vyn realtime authorization was cancelled.')
      answer(null, { auth })
    } catch (failure) {
      if (this.pusher === pusher)
        this.classify(failure, 'authentication', {
          transient: `${this.name} authorization failed`,
          final: `${this.name} authorization was rejected`,
        })
      answer(failure instanceof Error ? failure : new Error('Vyn realtime authorization failed.'), null)
    }
  }

  private async exchange(request: Pick<HttpRequest, 'method' | 'url' | 'body'>): Promise<unknown> {
    const { headers, requests } = this
    const answer = await this.outside.http({ ...request, headers, timeout: TIMEOUT, signal: requests.signal })
    if (answer.status < 200 || answer.status > 299) throw new RefusedAnswerError(answer)
    return answer.json()
  }

  private classify(
    failure: unknown,
    kind: 'connection' | 'authentication',
    message: { transient: string; final: string },
  ): void {
    if (this.ended) return
    const isRefused = isAuthenticationRejection(failure)
    const passes = this.options.secondary && isRefusedUnsaid(failure)
    // A proof that is over after all is renewed for the reading of the chats.
    if (isRefused && passes) this.listener.missed()
    if (isRefused && !passes) this.signalVynAuthExpired(isRefusedUnsaid(failure))
    else if (isTransientHttpFailure(failure)) this.scheduleVynRetry(message.transient, kind)
    else {
      this.outside.telemetry.recordVynFailure(kind === 'connection' ? 'unknown' : kind)
      this.stopVynRecovery(message.final)
    }
  }

  private scheduleVynRetry(message: string, failure: VynFailureKind = 'connection'): void {
    // One breakdown is often reported twice.
    if (this.ended || this.stopRetryTimer) return
    const { clock, log, telemetry } = this.outside
    telemetry.recordVynFailure(failure)
    this.teardownVynConnection()
    const exhausted = this.vynRetryAttempt === VYN_RETRY_LIMIT
    if (!exhausted) this.vynRetryAttempt++
    const retryInMs = exhausted ? VYN_RETRY_SLOW_MS : backoff(this.vynRetryAttempt - 1)
    this.listener.status(exhausted ? 'offline' : 'reconnecting')
    log('warn', exhausted ? 'Vyn realtime recovery attempts exhausted; retrying slowly' : message, {
      attempt: this.vynRetryAttempt,
      retryInMs,
      secondary: this.options.secondary,
    })
    this.stopRetryTimer = clock.after(retryInMs, () => {
      this.stopRetryTimer = null
      void this.connectVyn(true)
    })
  }

  private stopVynRecovery(message: string): void {
    // The client of a secondary connection stays: when it fails to join, that is tried again.
    if (this.options.secondary) this.listener.streamReset()
    else this.close()
    this.listener.status('offline')
    this.outside.log('warn', message)
  }

  private signalVynAuthExpired(unsaid = false): void {
    if (this.ended) return
    this.outside.telemetry.recordVynFailure('authentication')
    this.close()
    // The person is signed in all the same: the credentials are renewed, and make the next connection.
    this.listener.status(this.options.secondary ? 'offline' : 'reconnecting')
    this.listener.refused(unsaid ? REFUSED_UNSAID : 'vyn-realtime-auth-rejected')
  }

  /** The field first: the client still reports its own end. */
  private teardownVynConnection(): void {
    const { pusher } = this
    this.pusher = null
    this.listener.streamReset()
    pusher?.disconnect()
  }
}
