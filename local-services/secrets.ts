import { randomBytes, timingSafeEqual } from 'node:crypto'

/** 64 letters, digits, "_" and "-". */
export const newSecret = (): string => randomBytes(48).toString('base64url')

export const sameText = (left: string, right: string): boolean => {
  const [a, b] = [Buffer.from(left), Buffer.from(right)]
  return a.length === b.length && timingSafeEqual(a, b)
}

const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i
export const isUuid = (value: unknown): value is string => typeof value === 'string' && UUID_V4.test(value)

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const inSeconds = (seconds: number): number => Date.now() + seconds * 1000
export const timeText = (time: number): string => new Date(time).toISOString()

const DEVICE_FIELDS = ['device_uuid', 'device_name', 'platform', 'app_version', 'os_version']

/** The first fault in what an installation says about itself, or null when it is sound. */
export const deviceFault = (device: unknown, ...further: string[]): string | null => {
  if (!isRecord(device)) return 'The device is required.'
  const fits = (value: unknown, maximum: number) => typeof value === 'string' && value !== '' && value.length <= maximum
  if (!isUuid(device.device_uuid)) return 'The device id is invalid.'
  if (!fits(device.device_name, 191)) return 'The device name is invalid.'
  if (!['windows', 'macos', 'linux', 'web'].includes(String(device.platform))) return 'The platform is invalid.'
  if (!fits(device.app_version, 40)) return 'The application version is invalid.'
  if (!fits(device.os_version, 80)) return 'The system version is invalid.'
  const unknown = Object.keys(device).find(name => ![...DEVICE_FIELDS, ...further].includes(name))
  return unknown === undefined ? null : `The ${unknown} of a device is not known.`
}
