/*
 * Keeps the signed-in sessions in memory and issues their tokens. open creates a session, check
 * admits each request by its access token, and rotate trades the refresh token for a new pair;
 * both ways of getting tokens end in issue, which writes them into the stored session. Closing or
 * ending a session removes it from the same map, after which neither of its tokens is found.
 */
import { randomUUID } from 'node:crypto'
import type { Owner } from '../assistant/records.ts'
import { type PosEnv, PosError } from '../contract.ts'
import type { Person } from '../people.ts'
import { inSeconds, newSecret } from '../secrets.ts'
import type { Lifetimes } from '../switches.ts'

const REFRESH_SECONDS = 30 * 24 * 60 * 60

interface PosSession {
  id: string
  /** The service's own id of the device, other than the one the installation gave itself. */
  deviceId: string
  deviceUuid: string
  person: Person
  /** "enterprise" was exchanged for a workspace's assertion and serves the assistant alone. */
  kind: 'native' | 'enterprise'
  access: string
  accessExpires: number
  refresh: string
  refreshExpires: number
  /** The workspace that vouched for it; empty for a native session. */
  siteUrl: string
  /** Until when the person's identity counts as confirmed. */
  confirmedUntil: number
}

export interface SignedInEnv {
  Variables: PosEnv['Variables'] & { session: PosSession; owner: Owner }
}

interface TokenAnswer {
  access_token: string
  refresh_token: string
  session_id: string
  device_id: string
  expires_in: number
  refresh_expires_in: number
  token_type: 'Bearer'
}

const ended = (code: string, message: string): PosError => new PosError(401, code, message)

export class PosSessions {
  private readonly all = new Map<string, PosSession>()
  /**
   * From the installation's own id to the service's id. Entries outlive their sessions, so a
   * device that signs in again keeps its device_id.
   */
  private readonly devices = new Map<string, string>()
  private readonly removed = new Set<Person>()

  constructor(private readonly lifetimes: Lifetimes) {}

  open(
    person: Person,
    deviceUuid: string,
    kind: PosSession['kind'] = 'native',
    confirmedFor = 0,
    siteUrl = '',
  ): TokenAnswer {
    // Compares the Person object itself, not an id, so callers must pass the same object that was
    // removed.
    if (this.removed.has(person)) throw new PosError(403, 'ACCOUNT_DELETED', 'This account was deleted.')
    const deviceId = this.devices.get(deviceUuid) ?? randomUUID()
    this.devices.set(deviceUuid, deviceId)
    const session: PosSession = {
      id: randomUUID(),
      deviceId,
      deviceUuid,
      person,
      kind,
      access: '',
      accessExpires: 0,
      refresh: '',
      refreshExpires: 0,
      siteUrl,
      confirmedUntil: inSeconds(confirmedFor),
    }
    this.all.set(session.id, session)
    return this.issue(session)
  }

  /** The new pair replaces the old one at once. */
  rotate(refresh: string, deviceUuid: string): TokenAnswer {
    const session = [...this.all.values()].find(each => each.refresh === refresh)
    // When no session has this token, the optional access gives undefined, which differs from the
    // device and fails here too.
    if (session?.deviceUuid !== deviceUuid || session.refreshExpires <= Date.now())
      throw ended('REFRESH_TOKEN_INVALID', 'Your session has ended. Sign in again.')
    return this.issue(session)
  }

  /** The caller's session; its three credentials must belong together. */
  check(headers: { authorization?: string; session?: string; device?: string }): PosSession {
    const token = /^Bearer (\S+)$/.exec(headers.authorization ?? '')?.[1]
    if (token === undefined) throw ended('UNAUTHENTICATED', 'Sign in to continue.')
    const session = this.all.get(headers.session ?? '')
    // The device header must hold the device_id issued by open, not the installation's own uuid.
    if (session?.access !== token || session.deviceId !== headers.device)
      throw ended('TOKEN_INVALID', 'Your session is no longer valid.')
    // Tested last, so only a caller with matching credentials hears that renewing will help.
    if (session.accessExpires <= Date.now()) throw ended('TOKEN_EXPIRED', 'Your session needs to be renewed.')
    return session
  }

  close(session: PosSession): void {
    this.all.delete(session.id)
  }

  /**
   * With "access" the refresh token stays valid and rotate can revive the session; with "all" the
   * session is gone. Deleting from a Map while iterating over it is allowed.
   */
  end(person: Person, which: 'access' | 'all'): void {
    for (const session of this.all.values()) {
      if (session.person !== person) continue
      if (which === 'all') this.close(session)
      else session.accessExpires = 0
    }
  }

  /** The account is gone: nobody signs in to it again. */
  remove(person: Person): void {
    this.removed.add(person)
    this.end(person, 'all')
  }

  /**
   * Overwrites the tokens in place, so the session's id and device stay the same while the old
   * pair stops matching. The 30 days of the refresh token begin anew with each call.
   */
  private issue(session: PosSession): TokenAnswer {
    const { posAccess } = this.lifetimes
    session.access = newSecret()
    session.accessExpires = inSeconds(posAccess)
    session.refresh = newSecret()
    session.refreshExpires = inSeconds(REFRESH_SECONDS)
    return {
      access_token: session.access,
      refresh_token: session.refresh,
      session_id: session.id,
      device_id: session.deviceId,
      expires_in: posAccess,
      refresh_expires_in: REFRESH_SECONDS,
      token_type: 'Bearer',
    }
  }
}
