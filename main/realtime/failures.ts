import { isRecord } from '../../shared/checks.ts'
import { type HttpResponse, isVynFailure, NoAnswerError, refusesCredential } from '../core/index.ts'

/** The service answered, and not with what it was asked for. */
export class RefusedAnswerError extends Error {
  override readonly name = 'RefusedAnswerError'

  readonly status: number
  readonly body: unknown

  constructor(readonly answer: HttpResponse) {
    super(`The service answered ${answer.status}`)
    this.status = answer.status
    this.body = answer.json()
  }
}

/** What answered isn't the service: a page of a proxy, of a guest network, or about a maintenance. */
export class ForeignAnswerError extends Error {
  override readonly name = 'ForeignAnswerError'
}

/** Connections report failures as records of their own, with the status in the record or in its "error". */
const responseStatus = (failure: unknown): number | undefined => {
  if (!isRecord(failure)) return undefined
  if (typeof failure.status === 'number') return failure.status
  return isRecord(failure.error) && typeof failure.error.status === 'number' ? failure.error.status : undefined
}

/** In capitals; empty when there is none. */
const responseCode = (failure: unknown): string => {
  const find = (value: unknown): string => {
    if (!isRecord(value)) return ''
    return typeof value.code === 'string' && value.code !== '' ? value.code : find(value.error) || find(value.data)
  }
  return find(failure instanceof RefusedAnswerError ? failure.body : failure).toUpperCase()
}

/** The credentials themselves were refused: renewed ones may do. */
export const isAuthenticationRejection = (failure: unknown): boolean => {
  if (failure instanceof RefusedAnswerError && !isVynFailure(failure.body)) return refusesCredential(failure.answer)
  const status = responseStatus(failure)
  return status === 401 || (status === 403 && ['SESSION_INVALID', 'DEVICE_MISMATCH'].includes(responseCode(failure)))
}

/** Why the credentials count as refused when the service didn't say so in its own words: perhaps they are good. */
export const REFUSED_UNSAID = 'vyn-realtime-refused-unsaid'
export const isRefusedUnsaid = (failure: unknown): boolean =>
  failure instanceof RefusedAnswerError && !isVynFailure(failure.body)

/** The same request may succeed later. Only the service's own answer is final: whoever stands in between gives way. */
export const isTransientHttpFailure = (failure: unknown): boolean => {
  if (failure instanceof NoAnswerError || failure instanceof ForeignAnswerError) return true
  if (!(failure instanceof RefusedAnswerError)) return false
  const { status, body } = failure
  return [408, 425, 429].includes(status) || status >= 500 || !isVynFailure(body)
}
