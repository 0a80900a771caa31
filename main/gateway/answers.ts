import { policyByPath } from '../../shared/endpoint-policy.ts'
import { businessRequests } from '../../shared/requests/index.ts'
import { Misfit } from '../../shared/requests/shapes.ts'
import type { Log } from '../core/index.ts'
import { erpNextErrorMessage } from './erpnext-failure.ts'
import { UnknownOutcomeError } from './errors.ts'

/** What a workspace's site answered, as the endpoint's description reads it. Other methods have readers of their own. */
export const readAnswer = (path: string, answer: unknown, log: Log): unknown => {
  const entry = policyByPath.get(path)
  if (!entry) return answer
  try {
    return businessRequests[entry.endpoint].gives.read(answer)
  } catch (failure) {
    if (!(failure instanceof Misfit)) throw failure
    log('warn', 'An answer could not be read', { path, rule: failure.message })
    // What was asked for may have been done all the same.
    throw new UnknownOutcomeError(erpNextErrorMessage(undefined))
  }
}
