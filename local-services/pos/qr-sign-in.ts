/*
 * Lets a desktop sign in by a QR code that somebody approves elsewhere. The desktop posts its
 * description and gets an id, a secret token and the image; it then asks for the status until the
 * request is approved, and finalizes it to receive session tokens. Requests live in the memory of
 * QrSignIns, where answer records the decision and the routes find them again through get.
 */
import { randomUUID } from 'node:crypto'
import type { Hono } from 'hono'
import { toDataURL } from 'qrcode'
import { PosError, posData, posInvalid } from '../contract.ts'
import type { Person } from '../people.ts'
import { inSeconds, newSecret, timeText } from '../secrets.ts'
import type { World } from '../world.ts'
import { readBody, readDevice, readText } from './request.ts'
import type { PosSessions } from './sessions.ts'

const CODE_SECONDS = 3 * 60

type Status = 'pending' | 'approved' | 'denied' | 'cancelled' | 'consumed'

interface QrSignIn {
  id: string
  status: Status
  deviceName: string
  deviceToken: string
  deviceUuid: string
  expires: number
  approvedBy: Person | null
}

/** Sign-ins that wait for a phone; whoever plays the phone answers them. */
export class QrSignIns {
  private readonly all = new Map<string, QrSignIn>()

  add(signIn: QrSignIn): void {
    this.all.set(signIn.id, signIn)
  }

  /**
   * Expired requests stay in the map, so they are filtered out here.
   */
  waiting(): QrSignIn[] {
    return [...this.all.values()].filter(each => each.status === 'pending' && each.expires > Date.now())
  }

  answer(signIn: QrSignIn | undefined, status: 'approved' | 'denied', person: Person): void {
    if (!signIn) throw new Error('No QR sign-in is waiting')
    signIn.status = status
    signIn.approvedBy = person
  }

  /** For the device that asked for it, and for nobody else. */
  get(id: string, deviceToken: unknown, deviceUuid: unknown): QrSignIn {
    // An unknown id, a wrong token and a wrong device get the same 404, so the answer does not
    // reveal whether the id exists.
    const signIn = this.all.get(id)
    if (!signIn || signIn.deviceToken !== deviceToken || signIn.deviceUuid !== deviceUuid)
      throw new PosError(404, 'TRUSTED_SIGN_IN_NOT_FOUND', 'This sign-in request was not found.')
    // A consumed request can still be read after its three minutes, so a late status call learns
    // that it succeeded.
    if (signIn.expires <= Date.now() && signIn.status !== 'consumed')
      throw new PosError(410, 'TRUSTED_SIGN_IN_EXPIRED', 'This sign-in request has expired.')
    return signIn
  }
}

/**
 * Picks its members one by one to keep the device token and the approving person out of status
 * answers.
 */
const answerOf = ({ id, status, expires }: QrSignIn) => ({ id, kind: 'qr', status, expires_at: timeText(expires) })

const isTimeZone = (value: unknown): boolean => {
  try {
    // The constructor throws a RangeError for an unknown zone. The typeof test is needed because
    // an undefined timeZone would be accepted as the system's own.
    return typeof value === 'string' && new Intl.DateTimeFormat('en', { timeZone: value }).format() !== ''
  } catch {
    return false
  }
}

export const qrSignInRoutes = (api: Hono, world: World, sessions: PosSessions, signIns: QrSignIns): void => {
  const base = '/auth/desktop/trusted-sign-in'

  api.post(base, async context => {
    const body = await readBody(context, 'device', 'timezone')
    const deviceUuid = readDevice(body)
    const { platform, device_name: deviceName } = body.device as Record<string, string>
    if (platform === 'web') throw posInvalid({ device: ['QR sign-in needs a desktop.'] })
    if (!isTimeZone(body.timezone)) throw posInvalid({ timezone: ['The time zone is invalid.'] })
    const signIn: QrSignIn = {
      id: randomUUID(),
      status: 'pending',
      deviceName: deviceName ?? '',
      deviceToken: newSecret(),
      deviceUuid,
      expires: inSeconds(CODE_SECONDS),
      approvedBy: null,
    }
    signIns.add(signIn)
    // The code carries only the id. The device token goes to the desktop alone, so scanning the
    // image is not enough to finalize.
    const qrImage = await toDataURL(`${world.options.posSite}/trusted-sign-in/${signIn.id}`, { width: 480 })
    return context.json(posData({ ...answerOf(signIn), device_token: signIn.deviceToken, qr_image: qrImage }))
  })

  api.post(`${base}/:id/status`, async context => {
    const body = await readBody(context, 'device_token', 'device_uuid')
    return context.json(posData(answerOf(signIns.get(context.req.param('id'), body.device_token, body.device_uuid))))
  })

  api.post(`${base}/:id/finalize`, async context => {
    const body = await readBody(context, 'device_token', 'device_uuid', 'device')
    const signIn = signIns.get(context.req.param('id'), body.device_token, body.device_uuid)
    if (readDevice(body) !== signIn.deviceUuid) throw posInvalid({ device: ['This is another device.'] })
    // A denial sets approvedBy too, so the status has to be tested as well.
    if (signIn.status !== 'approved' || !signIn.approvedBy)
      throw new PosError(409, 'TRUSTED_SIGN_IN_NOT_APPROVED', 'This sign-in request is not approved.')
    // Marked before the session opens, so a second finalize gets the 409 and one approval yields
    // one session.
    signIn.status = 'consumed'
    const tokens = sessions.open(signIn.approvedBy, signIn.deviceUuid)
    return context.json(posData({ ...answerOf(signIn), tokens }))
  })

  api.post(`${base}/:id/cancel`, async context => {
    const body = await readBody(context, 'device_token', 'device_uuid')
    const signIn = signIns.get(context.req.param('id'), readText(body, 'device_token'), body.device_uuid)
    // Cancelling an approved request still prevents its finalizing; a consumed one keeps its
    // status, as its session is already open.
    if (signIn.status !== 'consumed') signIn.status = 'cancelled'
    return context.json(posData(answerOf(signIn)))
  })
}
