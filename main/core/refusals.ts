// Proxies, firewalls and the sign-in pages of guest networks answer with 401 and 403 as well. A session ends only when
// its own service says so, in the form of its failures.

import { fields, isRecord } from '../../shared/checks.ts'

export const isVynFailure = (body: unknown): boolean => fields(body).ok === false

const siteFailureKeys = ['exc_type', 'exception', '_server_messages', 'session_expired']

export const isSiteFailure = (body: unknown): boolean => {
  const answer = fields(body)
  const errors = Array.isArray(answer.errors) ? answer.errors : []
  return siteFailureKeys.some(key => key in answer) || isRecord(errors[0])
}
