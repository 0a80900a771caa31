import { hasOnlyKeys, isRecord, parseJson } from './plain-checks.ts'

/** What one side of the avatar's connection can and wants. */
export interface AvatarDescription {
  type: 'offer' | 'answer'
  sdp: string
}

const MAX_CHARACTERS = 60_000
const BASE64 = /^[A-Za-z0-9+/]*={0,2}$/
/** This computer only receives. */
const SENDS = /^a=(?:sendonly|sendrecv)$/m

const decode = (text: string): unknown => {
  try {
    return parseJson(new TextDecoder().decode(Uint8Array.from(atob(text), character => character.charCodeAt(0))))
  } catch {
    return null // Only looks like base64.
  }
}

/** Reads a description as it travels; null unless it is one of this kind that shows a video. */
export const parseAvatarSdp = (text: unknown, expected: AvatarDescription['type']): AvatarDescription | null => {
  if (typeof text !== 'string' || text.length > MAX_CHARACTERS || text.length % 4 !== 0 || !BASE64.test(text))
    return null
  const value = decode(text)
  if (!isRecord(value) || !hasOnlyKeys(value, ['type', 'sdp'])) return null
  const { type, sdp } = value
  if (type !== expected || typeof sdp !== 'string') return null
  const isSound = sdp.startsWith('v=0\r\n') && sdp.includes('\r\nm=video ') && !sdp.includes('\0')
  if (!isSound || (expected === 'offer' && SENDS.test(sdp))) return null
  return { type: expected, sdp }
}
