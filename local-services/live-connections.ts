// The connections on which the services tell of changes: Socket.IO at the workspaces, the Pusher protocol at the POS.

import { createServer, type IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type Socket, Server as SocketServer } from 'socket.io'
import { WebSocketServer } from 'ws'
import { VOICE_PATH } from './assistant/voice-line.ts'
import type { Person } from './people.ts'
import type { Stage } from './stage.ts'
import type { Listener } from './world.ts'

/**
 * The host name without its port, in lower case, since browsers may send either form:
 * `Shop.Test:443` becomes `shop.test`. A missing header gives the empty text.
 */
const hostOf = (request: IncomingMessage): string => (request.headers.host ?? '').replace(/:\d+$/, '').toLowerCase()

export class LiveConnections {
  /**
   * Raw sockets that `accept` has let through and that have not closed yet; `breakOff` needs them
   * to cut everything at once.
   */
  private readonly open = new Set<Duplex>()
  private readonly pusher = new WebSocketServer({ noServer: true })
  /** Its own server never listens: whatever arrives is handed over by `accept`. */
  private readonly sites = new SocketServer(createServer(), { serveClient: false, transports: ['websocket'] })

  /**
   * `stage` is a function and is called anew for each connection and each check, so a result must
   * not be kept from one to the next.
   */
  constructor(private readonly stage: () => Stage) {
    // Each workspace has a namespace that bears its host name.
    const workspaces = this.sites.of((_name, _auth, next) => next(null, true))
    // Runs before the `connection` event, so `join` meets only devices that passed. The error's
    // message is what the client gets to read.
    workspaces.use((socket, next) => {
      const refusal = this.refusal(socket)
      next(refusal === null ? undefined : new Error(refusal))
    })
    workspaces.on('connection', socket => this.join(socket))
  }

  accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { world, pos } = this.stage()
    const { posSite, workspaces, enterpriseDomain } = world.options
    const host = hostOf(request)
    const { pathname } = new URL(request.url ?? '/', 'https://localhost')
    const isPos = host === new URL(posSite).hostname
    const atVoice = isPos && pathname === VOICE_PATH
    const atPos = isPos && pathname.startsWith('/app/')
    const atWorkspace =
      workspaces.some(name => host === `${name}.${enterpriseDomain}`) && /^\/socket\.io\/?$/.test(pathname)
    // Whatever is not wanted is dropped without any HTTP answer. Switching `liveConnections` off
    // stops new upgrades only; the ones already open need `breakOff`.
    if (!world.liveConnections || !(atPos || atVoice || atWorkspace)) {
      socket.destroy()
      return
    }
    // Recorded before the handover, so that `breakOff` also reaches a connection whose handshake
    // is still under way.
    this.open.add(socket)
    socket.once('close', () => this.open.delete(socket))
    if (atWorkspace) this.sites.engine.handleUpgrade(request, socket, head)
    else if (atVoice) this.pusher.handleUpgrade(request, socket, head, client => pos.assistant.voice.accept(client))
    else this.pusher.handleUpgrade(request, socket, head, client => pos.channels.serve(client, request, world))
  }

  /** As a network that fails: nobody is told. */
  breakOff(): void {
    for (const socket of this.open) socket.destroy()
  }

  /** Why a device is not let in to a workspace, or null when it is. */
  private refusal(socket: Socket): string | null {
    const host = hostOf(socket.request)
    // The constructor accepts a namespace of any name, so this comparison is what ties a device to
    // the workspace it called: host `a.test` may enter `/a.test` alone.
    if (socket.nsp.name !== `/${host}`) return 'Invalid namespace'
    if (socket.handshake.headers.origin !== `https://${host}`) return 'Invalid origin'
    try {
      this.personOf(socket)
      return null
    } catch {
      return 'Unauthorized'
    }
  }

  private personOf(socket: Socket): Person {
    const { erpnext } = this.stage()
    return erpnext.devices.check(socket.handshake.headers.authorization, `https://${hostOf(socket.request)}`).person
  }

  private join(socket: Socket): void {
    const { world } = this.stage()
    // The companies are worked out once, on joining. The account is not looked up again for each
    // event.
    const listener: Listener = {
      service: 'erpnext',
      companyIds: world.account(this.personOf(socket), 'erpnext').companies.map(company => company.id),
      receive: event => socket.emit('orvanta_event', event),
      wake: event => socket.emit('orvanta_approval_inbox_changed', event),
    }
    world.listeners.add(listener)
    // The set knows a listener by its identity, so this very object must be taken out, or events
    // would go on being sent to a socket that has left.
    socket.once('disconnect', () => world.listeners.delete(listener))
  }
}
