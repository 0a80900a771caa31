// Proxies, firewalls and the sign-in pages of guest networks answer in place of the services, also with 401 and 403.

import { fields, isRecord } from '../../shared/checks.ts'
import type { HttpResponse } from './http.ts'

/** The services are asked for JSON: a page is from somebody in between. */
const isPage = ({ bytes }: HttpResponse): boolean =>
  new TextDecoder().decode(bytes.subarray(0, 200)).trimStart().startsWith('<')

/** The service itself no longer accepts the credential. It may say so in any form, or without a word. */
export const refusesCredential = (answer: HttpResponse | null): boolean => answer?.status === 401 && !isPage(answer)

/** A failure in the form that the Vyn POS service and the assistant give theirs. */
export const isVynFailure = (body: unknown): boolean => fields(body).ok === false

const siteFailureKeys = ['exc_type', 'exception', '_server_messages', 'session_expired']

/** A failure in the form of a workspace's site. */
export const isSiteFailure = (body: unknown): boolean => {
  const answer = fields(body)
  const errors = Array.isArray(answer.errors) ? answer.errors : []
  return siteFailureKeys.some(key => key in answer) || isRecord(errors[0])
}
