// Every failure of an exchange with the assistant service becomes one sentence, and says whether the same request may
// be sent again.

import { isVynAiConnectionFailureCode } from '../../../shared/assistant/index.ts'
import { fields, firstTextIn, isRecord, trimmed } from '../../../shared/checks.ts'
import { type HttpResponse, NoAnswerError, refusesCredential } from '../../core/index.ts'
import {
  VYN_AI_ASSERTION_STALE,
  VynAiConnectionVerificationError,
  VynAiSessionInvalidError,
  VynAiUnavailableError,
  vynAiConnectionFailureFallback,
} from '../failures.ts'
import { publicVynAiMessage } from './wording.ts'

/** The service answered with a status that is no success. */
export class RefusedAnswer extends Error {
  override readonly name = 'RefusedAnswer'
  readonly status: number
  readonly body: unknown

  constructor(readonly answer: HttpResponse) {
    super(`Refused with ${answer.status}`)
    this.status = answer.status
    this.body = answer.json()
  }
}

export const COULD_NOT_COMPLETE = 'Vyn AI could not complete this request.'

/** What a failed answer says of itself; null for an answer that is none of the service's own. */
export const envelopeError = (body: unknown): { code: string; message: string; details: unknown } | null => {
  const { ok, error } = fields(body)
  if (ok !== false) return null
  const { code, message, details } = fields(error)
  return { code: trimmed(code).toUpperCase(), message: trimmed(message), details }
}

/** The data of a successful answer, null included. */
export const unwrap = (body: unknown): unknown => {
  if (isRecord(body) && body.ok === true && 'data' in body) return body.data
  const message = trimmed(fields(fields(body).error).message)
  throw new VynAiUnavailableError(publicVynAiMessage(message) || COULD_NOT_COMPLETE, true)
}

const refusesProof = ({ answer, status, body }: RefusedAnswer): boolean => {
  const code = envelopeError(body)?.code
  return refusesCredential(answer) || (status === 403 && (code === 'SESSION_INVALID' || code === 'DEVICE_MISMATCH'))
}

/** In the service's own words it leaves no doubt. */
const invalidProof = (body: unknown, otherwise: string) =>
  new VynAiSessionInvalidError(envelopeError(body) ? undefined : new VynAiUnavailableError(otherwise))

/**
 * The service has decided against a request. A fault or a page of something before it leaves open what was done, and so
 * does a refusal that comes before the request is looked at.
 */
export const isDecision = ({ status, body }: RefusedAnswer): boolean =>
  envelopeError(body) !== null && status < 500 && ![401, 409, 429].includes(status)

/** The text has a match of each pattern, one after the other. */
const hasInOrder = (text: string, ...patterns: RegExp[]): boolean => {
  let rest = text
  for (const pattern of patterns) {
    const found = pattern.exec(rest)
    if (!found) return false
    rest = rest.slice(found.index + found[0].length)
  }
  return true
}

const isAllowanceUsedUp = (code: string, message: string): boolean =>
  code.includes('TOKEN_LIMIT') ||
  hasInOrder(code, /QUOTA|ALLOWANCE/, /EXHAUSTED|EXCEEDED|USED_UP/) ||
  hasInOrder(code, /EXHAUSTED|EXCEEDED/, /QUOTA|ALLOWANCE/) ||
  hasInOrder(message, /daily|free/i, /allowance|token/i, /used|exhausted|limit/i) ||
  hasInOrder(message, /allowance|token/i, /used up|exhausted/i, /today|daily/i)

/** The service found something wrong with what it was sent. Null when it doesn't say what. */
const rejection = (body: unknown): VynAiUnavailableError | null => {
  const { code = '', message = '', details } = envelopeError(body) ?? {}
  if (isVynAiConnectionFailureCode(code)) {
    const reason = trimmed(fields(details).reason) || firstTextIn(details) || message
    return new VynAiConnectionVerificationError(
      code,
      publicVynAiMessage(reason || vynAiConnectionFailureFallback(code)),
    )
  }
  const detail = firstTextIn(details) || firstTextIn(fields(body).errors)
  const reason = publicVynAiMessage(detail || message)
  if (code === VYN_AI_ASSERTION_STALE || /fresh Enterprise administrator assertion/i.test(`${detail} ${message}`))
    return new VynAiUnavailableError(
      reason || 'Developer Mode needs a fresh sign-in from your ERPNext site.',
      false,
      VYN_AI_ASSERTION_STALE,
    )
  return reason === '' ? null : new VynAiUnavailableError(reason)
}

const refused = (answer: RefusedAnswer): VynAiUnavailableError => {
  const { status, body } = answer
  const { code = '', message = '' } = envelopeError(body) ?? {}
  const shown = publicVynAiMessage(message)
  if (refusesProof(answer)) return invalidProof(body, COULD_NOT_COMPLETE)
  if (status === 403)
    return new VynAiUnavailableError(
      shown || 'Vyn AI is not available for this account.',
      false,
      code || undefined,
      status,
    )
  const rejected = status === 422 ? rejection(body) : null
  if (rejected) return rejected
  if (status === 409 && (code === 'REQUEST_IN_PROGRESS' || code === 'REQUEST_OUTCOME_UNKNOWN'))
    return new VynAiUnavailableError(shown || 'Vyn AI is still reconciling that message. Try again.', true)
  if (status === 429)
    return new VynAiUnavailableError(
      isAllowanceUsedUp(code, message)
        ? 'Your Vyn AI allowance for this period is used up.'
        : 'Vyn AI is busy right now. Try again in a moment.',
    )
  return new VynAiUnavailableError(
    shown || COULD_NOT_COMPLETE,
    status >= 500,
    undefined,
    isDecision(answer) ? status : undefined,
  )
}

const UNREACHABLE = 'Vyn AI could not be reached. Check your connection.'
const unanswered: Record<NoAnswerError['reason'], string> = {
  'too-large': 'Vyn returned too much data for Orvanta to process safely.',
  timeout:
    'Vyn AI is taking longer than expected. Your request may still be processing; check the chat before sending again.',
  aborted: UNREACHABLE,
  unreachable: UNREACHABLE,
  redirect: UNREACHABLE,
}

/** Every failure in the user's words. What is no failure of the exchange stays as it is. */
export const friendly = (failure: unknown): Error => {
  if (failure instanceof RefusedAnswer) return refused(failure)
  if (failure instanceof NoAnswerError) return new VynAiUnavailableError(unanswered[failure.reason], true)
  if (!(failure instanceof VynAiUnavailableError))
    return failure instanceof Error ? failure : new VynAiUnavailableError(COULD_NOT_COMPLETE)
  const message = publicVynAiMessage(failure.message)
  return message === failure.message ? failure : new VynAiUnavailableError(message, failure.retrySameToken)
}

const NO_LIVE_VOICE = 'Live voice could not connect. Please try again.'
const liveVoiceRefusals: Record<number, string> = {
  403: 'Live voice is not permitted for this chat.',
  422: 'That chat is not available for live voice.',
  429: 'Live voice is busy right now. Please try again later.',
}

/** For live conversations, which never show the service's own words. */
export const friendlyLiveVoice = (failure: unknown): VynAiUnavailableError => {
  if (failure instanceof VynAiSessionInvalidError) return failure
  if (failure instanceof RefusedAnswer && refusesProof(failure)) return invalidProof(failure.body, NO_LIVE_VOICE)
  const { status, body } = failure instanceof RefusedAnswer ? failure : { status: 0, body: undefined }
  const code = envelopeError(body)?.code ?? ''
  return new VynAiUnavailableError(
    code === 'VOICE_UNAVAILABLE'
      ? 'Live voice is not available right now. Please try again later.'
      : (liveVoiceRefusals[status] ?? NO_LIVE_VOICE),
  )
}
