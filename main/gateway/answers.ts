import { policyByPath } from '../../shared/endpoint-policy.ts'
import { businessRequests } from '../../shared/requests/index.ts'
import { Misfit, type Reading } from '../../shared/requests/shapes.ts'
import type { Log } from '../core/index.ts'
import type { ApiRequest } from './api-request.ts'
import { erpNextErrorMessage } from './erpnext-failure.ts'
import { UnknownOutcomeError } from './errors.ts'

/** So many rules tell what is wrong with a list of hundreds. */
const MOST_RULES = 5

/** What a workspace's site answered, as the endpoint's description reads it. Other methods have readers of their own. */
export const readAnswer = ({ path, params = {} }: ApiRequest, answer: unknown, log: Log): unknown => {
  const entry = policyByPath.get(path)
  if (!entry) return answer
  const reading: Reading = { asked: params, leftOut: [] }
  try {
    const read = businessRequests[entry.endpoint].gives.read(answer, reading)
    const { length } = reading.leftOut
    if (length > 0) {
      log('warn', 'Part of an answer was left out', { path, rows: length, rules: reading.leftOut.slice(0, MOST_RULES) })
    }
    return read
  } catch (failure) {
    if (!(failure instanceof Misfit)) throw failure
    log('warn', 'An answer could not be read', { path, rule: failure.message })
    // What was asked for may have been done all the same.
    throw new UnknownOutcomeError(erpNextErrorMessage(undefined))
  }
}
