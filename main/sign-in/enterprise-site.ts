import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import {
  type DeviceMethod,
  type Http,
  type HttpRequest,
  type HttpResponse,
  isSiteFailure,
  NoAnswerError,
  refusesCredential,
} from '../core/index.ts'

/** A workspace's site answered with an error status. */
export class SiteStatusError extends Error {
  override readonly name = 'SiteStatusError'
  readonly status: number
  /** The site itself no longer accepts the device's token. */
  readonly refused: boolean

  constructor(answer: HttpResponse) {
    super(`The workspace answered ${answer.status}`)
    this.status = answer.status
    this.refused = refusesCredential(answer) || (answer.status === 403 && isSiteFailure(answer.json()))
  }
}

const TIMEOUT = 30_000

type SiteRequest = Partial<Pick<HttpRequest, 'method' | 'headers' | 'body' | 'timeout'>>

/** The methods of a workspace's server module that make and keep a device session. */
export class EnterpriseSite {
  constructor(private readonly http: Http) {}

  /** Signs in with the password and gives the value of the site's own session cookie, which only registers the device. */
  async login(siteUrl: string, username: string, password: string): Promise<string> {
    const answer = await this.send(`${siteUrl}/api/method/login`, {
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams({ usr: username, pwd: password }).toString(),
    })
    for (const cookie of answer.headers.getSetCookie()) {
      const sid = /(?:^|;\s*)sid=([^;]*)/.exec(cookie)?.[1]
      if (sid) return sid
    }
    throw new Error('The workspace did not return an authenticated session')
  }

  async call(siteUrl: string, method: DeviceMethod, request: SiteRequest): Promise<unknown> {
    const headers = { Accept: 'application/json', ...request.headers }
    return (await this.send(siteUrl + desktopApiPath(method), { ...request, headers })).json()
  }

  private async send(url: string, request: SiteRequest): Promise<HttpResponse> {
    const answer = await this.http({ method: 'POST', timeout: TIMEOUT, ...request, url })
    if (answer.status < 200 || answer.status >= 300) throw new SiteStatusError(answer)
    return answer
  }
}

const statusSentences: Record<number, string> = {
  401: 'We could not accept that email or username and password.',
  403: 'We could not accept that email or username and password.',
  404: 'Orvanta desktop access is not installed on that workspace.',
}

const reasonSentences: Partial<Record<NoAnswerError['reason'], string>> = {
  timeout: 'The workspace took too long to respond.',
  unreachable: 'Orvanta could not reach that workspace.',
}

/** What the user reads when signing in to a workspace fails. */
export const erpNextLoginError = (failure: unknown): Error => {
  const general = 'Sign in could not be completed.'
  if (failure instanceof SiteStatusError) return new Error(statusSentences[failure.status] ?? general)
  if (failure instanceof NoAnswerError) return new Error(reasonSentences[failure.reason] ?? general)
  return failure instanceof Error ? failure : new Error(general)
}
