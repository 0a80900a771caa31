/*
 * Gives the assistant's routes their common ways to read a request and to refuse it. The readers
 * return a checked value or throw a PosError, so a handler can go straight on with what it gets.
 * `invalid` and `busy` only build the error, and the caller has to throw it.
 */
import { createHash, randomUUID } from 'node:crypto'
import type { Context } from 'hono'
import { PosError, posInvalid, posNotFound } from '../../contract.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Attachment, Chat, Owner } from '../records.ts'

export type AssistantContext = Context<SignedInEnv>

export const ownerOf = (context: AssistantContext): Owner => context.get('owner')

/**
 * An id that is not a plain positive number, such as "0", "007" or "12a", is answered as not
 * found, just like an id that nobody has.
 */
export const idOf = (context: AssistantContext, name = 'id'): number => {
  const id = context.req.param(name) ?? ''
  if (!/^[1-9]\d{0,15}$/.test(id)) throw posNotFound()
  return Number(id)
}

/**
 * Only undefined counts as missing; null would pass through as a record.
 */
export const have = <T>(record: T | undefined, what: string): T => {
  if (record === undefined) throw posNotFound(what)
  return record
}

export const invalid = (field: string, message: string): PosError => posInvalid({ [field]: [message] })

/** How many records one answer may hold. */
export const pageSize = (limit: unknown, most: number): number => {
  // Accepts a number or its text, as limits from a query are strings.
  const size = Number(limit)
  if (!Number.isInteger(size) || size < 1 || size > most) throw invalid('limit', 'The limit is invalid.')
  return size
}

/** A text without anything that can't be seen. */
export const textOf = (body: Record<string, unknown>, name: string, maximum: number, required = false): string => {
  // A missing field and null both read as empty text, which passes unless the field is required.
  const value = body[name] ?? ''
  if (typeof value !== 'string' || value.length > maximum)
    throw invalid(
      name,
      `The ${name.replaceAll('_', ' ')} may be at most ${maximum.toLocaleString('en-US')} characters.`,
    )
  // Spaces alone don't satisfy a required field, but the value is returned untrimmed; callers that
  // want it trimmed do so themselves.
  if (required && value.trim() === '') throw invalid(name, `The ${name.replaceAll('_', ' ')} is required.`)
  return value
}

export const busy = (): PosError => new PosError(409, 'CHAT_BUSY', 'Stop the current answer first.')

export const messageOf = (chat: Chat, id: number) =>
  have(
    chat.messages.find(message => message.id === id),
    'message',
  )

export const newAttachment = (
  owner: Owner,
  name: string,
  type: string,
  content: Uint8Array<ArrayBuffer>,
): Attachment => ({
  id: randomUUID(),
  owner,
  name,
  type,
  sha256: createHash('sha256').update(content).digest('hex'),
  content,
})
