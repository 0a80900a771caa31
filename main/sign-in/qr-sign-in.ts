/*
 * Signs a desktop in through a QR code. createQr asks the server for a challenge and keeps it in a
 * map under a local handle, qrStatus polls it, and finalizeQr trades an approved one for tokens
 * and hands these to the session service. The three share the record behind the handle: its
 * status, the tokens once issued, and a flag that keeps other calls away while it is being
 * finalized. Callers must create first, poll until the status is approved and then finalize;
 * cancelQr, release and forgetAll drop records before that.
 */
import { type Fields, UUID_V4_PATTERN } from '../../shared/checks.ts'
import type { QrServerStatus, QrSignInChallenge } from '../../shared/session.ts'
import type { Clock } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { VynApiError } from './auth-failures.ts'
import type { DeviceDescriptor } from './device.ts'
import {
  absoluteExpiry,
  futureAbsoluteExpiry,
  matching,
  QR_DEVICE_TOKEN_PATTERN,
  vynQrStatuses,
} from './session-rules.ts'
import type { VynClient } from './vyn-client.ts'
import type { VynSessions } from './vyn-sessions.ts'
import { nestedVynTokens, type VynTokenSet } from './vyn-tokens.ts'

const ROUTE = '/auth/desktop/trusted-sign-in'
const SHORT_TIMEOUT = 15_000
const IMAGE_PREFIX = 'data:image/png;base64,'
/**
 * Counts the characters of the whole data URL, prefix included: 1_000_000 passes, one more is
 * refused.
 */
const IMAGE_MAXIMUM = 1_000_000

interface QrRecord {
  handle: string
  /** The server's id and its token for this device; the screens only ever hold the handle. */
  id: string
  deviceToken: string
  /**
   * The device the challenge was made for; obtainTokens refuses to go on when the device id has
   * changed since.
   */
  deviceUuid: string
  qrImage: string
  expiresAt: string
  status: QrServerStatus
  /**
   * True while finalizeQr works on the record. Cancelling, releasing and pruning then leave it
   * alone, and a second finalizeQr is refused.
   */
  finalizing: boolean
  /** The server issues them once; kept until a session stands on them. */
  issuedTokens?: VynTokenSet
}

const noLongerAvailable = () => new Error('This QR sign-in request is no longer available.')

/**
 * Picks four fields by name, so the server's id and the device token stay behind. What holds for
 * one poll only is spread last: it overrides the status shown without changing the record.
 */
const publicQr = (
  { handle, qrImage, expiresAt, status }: QrRecord,
  ofThisPoll: Partial<QrSignInChallenge> = {},
): QrSignInChallenge => ({ handle, qrImage, expiresAt, status, ...ofThisPoll })

/** The status in an answer that really speaks of this sign-in. */
const bindQrResponse = (record: QrRecord, data: Fields): QrServerStatus => {
  const status = vynQrStatuses.find(known => known === data.status)
  // Compares instants and not text, so two spellings of one moment agree. An unreadable date
  // parses to NaN, which equals nothing, and the answer is refused.
  const sameExpiry = Date.parse(absoluteExpiry(data.expires_at)) === Date.parse(record.expiresAt)
  if (data.id !== record.id || data.kind !== 'qr' || !sameExpiry || !status)
    throw new VynApiError('Vyn returned an invalid QR sign-in status.')
  return status
}

interface QrSignInDependencies {
  client: VynClient
  sessions: Pick<VynSessions, 'signIn'>
  clock: Clock
  device(): Promise<DeviceDescriptor>
  /**
   * Must give version 4 UUIDs: qr() looks up no handle of another form, so the challenge could be
   * shown but not polled or finalized.
   */
  randomId(): string
}

/** Signing in by a code that the person scans and approves with a phone. */
export class QrSignIn {
  private readonly qrChallenges = new Map<string, QrRecord>()

  constructor(private readonly outside: QrSignInDependencies) {}

  async createQr(): Promise<QrSignInChallenge> {
    this.pruneQr()
    const { client, clock, randomId } = this.outside
    const device = await this.outside.device()
    if (device.platform === 'web') throw new Error('QR sign-in is available only in the desktop app.')
    const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone
    const data = await client.vynPost(ROUTE, { device, timezone })
    const id = matching(data.id, 64, UUID_V4_PATTERN)
    const deviceToken = matching(data.device_token, 64, QR_DEVICE_TOKEN_PATTERN)
    const expiresAt = futureAbsoluteExpiry(data.expires_at, clock.now())
    const { qr_image: qrImage, kind, status } = data
    const isImage = typeof qrImage === 'string' && qrImage.startsWith(IMAGE_PREFIX) && qrImage.length <= IMAGE_MAXIMUM
    // A new challenge must be pending. Nothing is stored before this check, so a refused answer
    // leaves no record behind.
    if (!id || !deviceToken || !expiresAt || !isImage || kind !== 'qr' || status !== 'pending')
      throw new VynApiError('Vyn returned an invalid QR sign-in challenge.')
    const handle = randomId()
    const record: QrRecord = {
      handle,
      id,
      deviceToken,
      deviceUuid: device.device_uuid,
      qrImage,
      expiresAt,
      status,
      finalizing: false,
    }
    this.qrChallenges.set(handle, record)
    return publicQr(record)
  }

  async qrStatus(handle: unknown): Promise<QrSignInChallenge> {
    const record = this.qr(handle)
    // Expiry is final here, so no request is sent for it.
    if (record.status === 'expired') return publicQr(record)
    let data: Fields
    try {
      data = await this.ask(record, 'status')
    } catch (failure) {
      // Only errors of the Vyn API become a poll result; other failures go to the caller as they
      // are.
      if (!(failure instanceof VynApiError)) throw failure
      return this.afterFailedPoll(record, failure)
    }
    // Stands outside the try, so an answer about another sign-in is thrown to the caller and is
    // not turned into a reconnecting result.
    const status = bindQrResponse(record, data)
    // An answer that was under way while the sign-in was completed must not undo it.
    if (record.status !== 'consumed') record.status = status
    return publicQr(record)
  }

  async finalizeQr(handle: unknown): Promise<DesktopSession> {
    const record = this.qr(handle)
    if (record.finalizing) throw new Error('This QR sign-in request is already being finalized.')
    if (record.status === 'expired') throw new Error('This QR sign-in request has expired.')
    // A record with issued tokens may pass without being approved: its status is consumed after an
    // earlier attempt that failed in signIn.
    if (record.status !== 'approved' && !record.issuedTokens)
      throw new Error('Approve this QR sign-in request before continuing.')
    // Set before the first await, so that of two calls in quick succession the second already
    // finds it.
    record.finalizing = true
    try {
      // The tokens are stored on the record before signIn runs. If signIn fails, the next call
      // reuses them and does not ask the server to finalize again.
      record.issuedTokens ??= await this.obtainTokens(record)
      const session = await this.outside.sessions.signIn(record.issuedTokens, 'qr', 'qr', { tokensAreKept: true })
      this.qrChallenges.delete(record.handle)
      return session
    } catch (failure) {
      // Of the ways to drop a record, only forgetAll touches one being finalized. Nobody can retry
      // it then, so its tokens are revoked or its request cancelled.
      if (!this.qrChallenges.has(record.handle)) await this.tellCancelled(record)
      throw failure
    } finally {
      record.finalizing = false
    }
  }

  /**
   * An unknown handle is ignored, unlike in the other calls. The record goes before the server is
   * told, so the handle is dead even while that request is under way.
   */
  async cancelQr(handle: unknown): Promise<void> {
    const record = typeof handle === 'string' ? this.qrChallenges.get(handle) : undefined
    if (!record || record.finalizing) return
    this.qrChallenges.delete(record.handle)
    await this.tellCancelled(record)
  }

  /** Lets go of all but those being completed. The server is told when the returned function is called. */
  release(): () => Promise<void> {
    const open = [...this.qrChallenges.values()].filter(record => !record.finalizing)
    for (const { handle } of open) this.qrChallenges.delete(handle)
    return async () => {
      await Promise.all(open.map(record => this.tellCancelled(record)))
    }
  }

  /**
   * Drops the records being finalized too and tells the server nothing; a finalizeQr that fails
   * afterwards does that for its own record.
   */
  forgetAll(): void {
    this.qrChallenges.clear()
  }

  private async obtainTokens(record: QrRecord): Promise<VynTokenSet> {
    const device = await this.outside.device()
    if (device.device_uuid !== record.deviceUuid) throw noLongerAvailable()
    const data = await this.ask(record, 'finalize', { device })
    if (bindQrResponse(record, data) !== 'consumed')
      throw new VynApiError('Vyn returned an invalid QR finalization response.')
    record.status = 'consumed'
    return nestedVynTokens(data, this.outside.clock.now())
  }

  private afterFailedPoll(record: QrRecord, failure: VynApiError): QrSignInChallenge {
    const { statusCode, code, message, retryAfterMs } = failure
    const error = message || undefined
    // The server's word on expiry is kept on the record, except on a consumed one, which may still
    // hold tokens to finish with.
    if (statusCode === 410 || code === 'TRUSTED_SIGN_IN_EXPIRED') {
      if (record.status !== 'consumed') record.status = 'expired'
      return publicQr(record, { error })
    }
    // Failed is told for this poll only; the record keeps its status, so a later poll asks the
    // server again.
    if (statusCode === 404 || statusCode === 409) return publicQr(record, { status: 'failed', error })
    const again = (wait: number, details = {}) =>
      publicQr(record, { status: 'reconnecting', ...details, retryAfterMs: wait })
    if (statusCode === 423) return again(3_000, { error })
    // A wait named by the server wins, even 0; without one it is five seconds.
    if (statusCode === 429) return again(retryAfterMs ?? 5_000, { error })
    return again(5_000)
  }

  private ask(record: QrRecord, action: 'status' | 'finalize' | 'cancel', more: Fields = {}): Promise<Fields> {
    const body = { device_token: record.deviceToken, device_uuid: record.deviceUuid, ...more }
    // Finalizing passes no timeout of its own; the two short requests give up after 15 seconds.
    const timeout = action === 'finalize' ? undefined : SHORT_TIMEOUT
    return this.outside.client.vynPost(`${ROUTE}/${encodeURIComponent(record.id)}/${action}`, body, timeout)
  }

  private async tellCancelled(record: QrRecord): Promise<void> {
    // Once tokens exist, cancelling the request would leave them valid, so they are revoked
    // instead.
    if (record.issuedTokens) return this.outside.client.revoke(record.issuedTokens)
    if (record.status === 'consumed') return
    try {
      await this.ask(record, 'cancel')
    } catch {
      // The server forgets the request by itself when it expires.
    }
  }

  private qr(handle: unknown): QrRecord {
    const known = typeof handle === 'string' && UUID_V4_PATTERN.test(handle) ? handle : ''
    const record = this.qrChallenges.get(known)
    if (!record) throw noLongerAvailable()
    // Time ends pending and approved records alike. A consumed one stays, so that finalizeQr can
    // be retried with its tokens past the deadline of the code.
    if (this.isOver(record) && record.status !== 'consumed' && record.status !== 'cancelled') record.status = 'expired'
    return record
  }

  private isOver({ expiresAt }: QrRecord): boolean {
    // The moment of expiry itself already counts as over.
    return Date.parse(expiresAt) <= this.outside.clock.now()
  }

  private pruneQr(): void {
    for (const [handle, record] of this.qrChallenges)
      if (this.isOver(record) && !record.finalizing) {
        this.qrChallenges.delete(handle)
        // Only issued tokens need a message to the server, and createQr does not wait for it.
        if (record.issuedTokens) void this.tellCancelled(record)
      }
  }
}
