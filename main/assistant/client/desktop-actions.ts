import { randomUUID } from 'node:crypto'
import {
  acceptEach,
  normalizeVynAiDesktopAction,
  normalizeVynAiDesktopActionClaim,
  type VynAiClaimedDesktopAction,
  type VynAiDesktopAction,
} from '../../../shared/assistant/index.ts'
import { boundedPositiveInteger, fields } from '../../../shared/checks.ts'
import {
  COMPUTER_CONTROL_MAX_CLAIM,
  type DesktopActionResult,
  type DesktopDeviceRegistration,
} from '../../../shared/computer-control/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { type AssistantTransport, refuse } from './transport.ts'

const MAX_PENDING = 50

/** The sound actions for this device among the first so many. */
const actionsIn = <T extends VynAiDesktopAction>(
  answer: unknown,
  most: number,
  deviceId: string,
  normalize: (value: unknown) => T | null,
): T[] => {
  const { actions } = fields(answer)
  if (!Array.isArray(actions)) return refuse('Vyn returned an invalid desktop action list.', true)
  return acceptEach(actions.slice(0, most), normalize).filter(action => action.device_id === deviceId.toLowerCase())
}

/** What the assistant asks of this computer. */
export const desktopActionMethods = (transport: AssistantTransport) => ({
  async registerDesktopDevice(
    session: DesktopSession,
    registration: DesktopDeviceRegistration,
  ): Promise<{ device_id: string }> {
    const answer = fields(await transport.request(session, 'PUT', '/desktop-device', { body: registration }))
    const device = fields(answer.device ?? answer)
    const id = device.device_id ?? device.id
    return { device_id: typeof id === 'string' && id.length <= 80 ? id : registration.device_id }
  },

  /** Takes queued actions over: from then on this computer alone owes their outcome. */
  async claimDesktopActions(
    session: DesktopSession,
    deviceId: string,
    limit = COMPUTER_CONTROL_MAX_CLAIM,
    key: string = randomUUID(),
  ): Promise<{ actions: VynAiClaimedDesktopAction[] }> {
    const bound = Math.min(Math.max(limit, 1), COMPUTER_CONTROL_MAX_CLAIM)
    const body = { device_id: deviceId, limit: bound }
    const answer = await transport.request(session, 'POST', '/desktop-actions/claim', { body, key })
    return { actions: actionsIn(answer, bound, deviceId, normalizeVynAiDesktopActionClaim) }
  },

  async pendingDesktopActions(session: DesktopSession, deviceId: string): Promise<{ actions: VynAiDesktopAction[] }> {
    const path = `/desktop-actions?status=pending&device_id=${encodeURIComponent(deviceId)}`
    const answer = await transport.request(session, 'GET', path)
    return { actions: actionsIn(answer, MAX_PENDING, deviceId, normalizeVynAiDesktopAction) }
  },

  /** The claim's token makes repeated posts count once. */
  async postDesktopActionResult(
    session: DesktopSession,
    actionId: number,
    body: DesktopActionResult,
  ): Promise<VynAiDesktopAction | null> {
    if (boundedPositiveInteger(actionId) === 0) return refuse('That desktop action is not available.')
    if (!/^[0-9a-f]{64}$/i.test(body.claim_token)) return refuse('That desktop action claim is not valid.')
    const call = { body, key: body.claim_token }
    const answer = fields(await transport.request(session, 'POST', `/desktop-actions/${actionId}/result`, call))
    return normalizeVynAiDesktopAction(answer.action ?? answer)
  },
})
