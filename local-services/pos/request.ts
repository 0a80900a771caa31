import type { Context } from 'hono'
import { PosError, posInvalid } from '../contract.ts'
import { deviceFault, isRecord } from '../secrets.ts'

/** The body of a request that must be a JSON object with these members and no others. */
export const readBody = async (context: Context, ...members: string[]): Promise<Record<string, unknown>> => {
  const body: unknown = await context.req.json().catch(() => undefined)
  if (!isRecord(body)) throw new PosError(400, 'BAD_REQUEST', 'The request must be a JSON object.')
  for (const name of Object.keys(body))
    if (!members.includes(name)) throw posInvalid({ [name]: [`The ${name} field is not known.`] })
  return body
}

export const readText = (body: Record<string, unknown>, name: string): string => {
  const value = body[name]
  if (typeof value !== 'string' || value === '') throw posInvalid({ [name]: [`The ${name} field is required.`] })
  return value
}

/** The installation's own id, from a sound description of it. */
export const readDevice = (body: Record<string, unknown>): string => {
  const fault = deviceFault(body.device)
  if (fault !== null || !isRecord(body.device)) throw posInvalid({ device: [fault ?? ''] })
  return String(body.device.device_uuid)
}
