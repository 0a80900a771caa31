/*
 * Hashes text with SHA-256 into 64 lowercase hex digits, and recognises strings of that shape.
 */
import { createHash } from 'node:crypto'

export const digest = (text: string): string => createHash('sha256').update(text).digest('hex')

export const isDigest = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
