import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

export const KEY_BYTES = 32

const FORMAT = 1
const NONCE_BYTES = 12
const TAG_BYTES = 16
const HEADER_BYTES = 1 + NONCE_BYTES + TAG_BYTES

/** Format, nonce, tag, text: AES-256-GCM, so that changed bytes and a wrong key are noticed. */
export const seal = (key: Uint8Array, text: string): Uint8Array => {
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return new Uint8Array(Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), sealed]))
}

export const unseal = (key: Uint8Array, bytes: Uint8Array): string => {
  try {
    if (bytes[0] !== FORMAT || bytes.length < HEADER_BYTES) throw new Error('Not of this format')
    const nonce = bytes.subarray(1, 1 + NONCE_BYTES)
    const cipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES })
    cipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, HEADER_BYTES))
    return Buffer.concat([cipher.update(bytes.subarray(HEADER_BYTES)), cipher.final()]).toString('utf8')
  } catch (cause) {
    throw new Error('These data do not belong to the key of this system.', { cause })
  }
}
