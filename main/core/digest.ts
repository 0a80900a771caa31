/*
 * Makes SHA-256 digests as lowercase hex and recognises strings of exactly that form.
 */
import { createHash } from 'node:crypto'

export const sha256 = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex')

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
