// What an ERPNext site says when it refuses, turned into one sentence for the user.

import { fields, isRecord, parseJson } from '../../shared/checks.ts'

const TRACEBACK = /Traceback \(most recent call last\)|File "/
const EXCEPTION_LINE = /^[\w.]*(?:Error|Exception)[ \t]*:[ \t]*(.+)$/
const LONGEST_SENTENCE = 300
const LONGEST_TYPE = 60
/** Enough to find a sentence in; a site's answer may be far longer. */
const LONGEST_READ = 20_000

export const unwrapPayload = (body: unknown): unknown => {
  if (!isRecord(body)) return body
  if ('data' in body) return body.data
  return 'message' in body ? body.message : body
}

export const normalizeFailure = (body: unknown): unknown => {
  const errors = fields(body).errors
  return Array.isArray(errors) && isRecord(errors[0]) ? errors[0] : body
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
const exceptionText = (failure: unknown): string => {
  const body = fields(failure)
  return textOf(body.exc_type) || textOf(body.exception)
}

/** The last part of a dotted exception name, without what follows it. */
export const exceptionName = (failure: unknown): string => {
  const [name = ''] = exceptionText(failure).split(':', 1)
  return name.slice(name.lastIndexOf('.') + 1).trim()
}

const serverMessages = (value: unknown): string => {
  const list = parseJson(textOf(value))
  if (!Array.isArray(list)) return ''
  return list
    .map(entry => {
      if (typeof entry !== 'string') return ''
      const message = parseJson(entry)
      return message === undefined ? entry : textOf(fields(message).message)
    })
    .filter(text => text !== '')
    .join(' ')
}

const sentence = (candidate: string): string => {
  const text = candidate
    .slice(0, LONGEST_READ)
    .replace(/<[^>]*>/g, '')
    .trim()
  if (TRACEBACK.test(text)) return ''
  return (EXCEPTION_LINE.exec(text)?.[1] ?? text).trim().slice(0, LONGEST_SENTENCE)
}

/** What the server says in words that the user can read; empty when it says nothing. */
export const writtenMessage = (failure: unknown): string => {
  const body = fields(failure)
  const candidates = [
    serverMessages(body._server_messages),
    textOf(body.message),
    textOf(body._error_message),
    textOf(body.exception).split(/\r?\n/, 1)[0] ?? '',
  ]
  for (const candidate of candidates) {
    const found = sentence(candidate)
    if (found) return found
  }
  return ''
}

export const erpNextErrorMessage = (failure: unknown, status?: number): string => {
  const written = writtenMessage(failure)
  if (written) return written
  const type = textOf(fields(failure).exc_type).trim()
  if (type) return `The server rejected this request (${type.slice(0, LONGEST_TYPE)})`
  return `Orvanta could not load this data${status === undefined ? '' : ` (returned ${status})`}`
}

/** The server's own words for a refused right, unless they are of no use to the user. */
export const refusalMessage = (failure: unknown): string | undefined =>
  sentence(textOf(fields(failure).message)) || undefined

/** Some sites know a method only on their second route and reject the first with one of these. */
export const retryableOnVersionTwo = (status: number | undefined, failure: unknown): boolean =>
  (status === 417 || status === 500) && /ValidationError|TypeError/.test(exceptionText(failure))

const VERSION_ONE = '/api/method/'

export const versionTwoPath = (path: string): string | null =>
  path.startsWith(VERSION_ONE) ? `/api/v2/method/${path.slice(VERSION_ONE.length)}` : null
