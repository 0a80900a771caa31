import { type AvatarIceServer, parseAvatarIceServers } from '../../../shared/avatar-ice-servers.ts'
import { parseAvatarSdp } from '../../../shared/avatar-sdp.ts'

/**
 * How the page and the service agree on the avatar's video: its servers, one offer, one answer, and that it plays. What
 * comes out of order ends the avatar, never the conversation.
 */
export class AvatarExchange {
  disabled = false
  private hasServers = false
  private hasOffer = false
  private hasAnswer = false
  private isReady = false

  constructor(
    /** The conversation was begun with an avatar. */
    readonly wanted: boolean,
  ) {}

  /** Null when the avatar has failed. */
  servers(value: unknown): AvatarIceServer[] | null {
    const servers = this.wanted && !this.hasServers ? parseAvatarIceServers(value) : null
    if (servers) this.hasServers = true
    return servers
  }

  /** False for an offer that may not be sent. */
  offer(clientSdp: string): boolean {
    const isAwaited = this.wanted && !this.disabled && this.hasServers && !this.hasOffer
    if (!isAwaited || !parseAvatarSdp(clientSdp, 'offer')) return false
    this.hasOffer = true
    return true
  }

  /** False when the avatar has failed. */
  answer(serverSdp: unknown): serverSdp is string {
    if (!this.hasOffer || this.hasAnswer || !parseAvatarSdp(serverSdp, 'answer')) return false
    this.hasAnswer = true
    return true
  }

  /** True when the service is to be told, which is once. */
  ready(): boolean {
    if (this.disabled || this.isReady) return false
    if (!this.hasAnswer) throw new Error('The avatar is not connected.')
    this.isReady = true
    return true
  }
}
