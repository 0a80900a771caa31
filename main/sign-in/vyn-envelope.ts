import { type Fields, fields, isRecord } from '../../shared/checks.ts'
import { VynApiError } from './auth-failures.ts'

/**
 * A numeric code such as 12 becomes '12'. Anything else gives '', which lets the fallbacks below
 * take over.
 */
const text = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? `${value}`.trim() : ''

export const vynErrorFromEnvelope = (answer: unknown, statusCode?: number, retryAfterMs?: number): VynApiError => {
  const { message, code } = fields(fields(answer).error)
  return new VynApiError(text(message) || 'Vyn could not complete this request.', {
    code: text(code) || undefined,
    statusCode,
    retryAfterMs,
    fromService: true,
  })
}

/** The data of an answer of the Vyn POS service: {ok: true, data} or {ok: false, error}. */
export const vynData = (answer: unknown): Fields => {
  // Only an explicit `ok: false` counts as a refusal by the service. An empty array or a success
  // without a data record is an invalid response.
  const { ok, data } = fields(answer)
  if (ok === true && isRecord(data)) return data
  throw ok === false ? vynErrorFromEnvelope(answer) : new VynApiError('Vyn returned an invalid response.')
}
