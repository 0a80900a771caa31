import { type HttpResponse, isVynFailure, type Log, refusesCredential } from '../../core/index.ts'
import { PermissionDeniedError, SessionExpiredError } from '../../identity/index.ts'
import { kindOfAnswer, VynRequestError } from '../errors.ts'

interface Failure {
  log: Log
  logged: string
  context?: Record<string, unknown>
  /** Told when the right is missing. */
  denied: string
  /** Told of anything else, without its full stop. */
  failed: string
}

/** The answer to a request for a file, which comes without an envelope, when it is a success. */
export const succeeded = (
  answer: HttpResponse | null,
  { log, logged, context, denied, failed }: Failure,
): HttpResponse => {
  if (answer && answer.status >= 200 && answer.status < 300) return answer
  const status = answer?.status
  log('warn', logged, { status, ...context })
  if (status === 403) throw new PermissionDeniedError(denied)
  const isOwn = isVynFailure(answer?.json())
  const sentence = status === undefined ? `${failed}.` : `${failed} (returned ${status}).`
  const failure = new VynRequestError(sentence, status, undefined, kindOfAnswer(status, isOwn))
  throw refusesCredential(answer) ? new SessionExpiredError(isOwn ? undefined : failure) : failure
}
