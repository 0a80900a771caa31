/*
 * Signs a user in on a page in the system's browser. `begin` opens the page and waits, while the
 * link that leads back arrives separately through `receiveDeepLink`; the two meet in
 * `oauthResolver`, which has room for one waiting sign-in. The returned link must carry the state
 * that was sent out, and only then is its code exchanged for tokens and turned into a session.
 */
import type { Opener } from '../../platform/index.ts'
import type { BrowserProvider } from '../../shared/session.ts'
import { type Clock, errorText, type Log } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import type { DeviceDescriptor } from './device.ts'
import type { SessionKeeper } from './session-keeper.ts'
import type { VynClient } from './vyn-client.ts'
import type { VynSessions } from './vyn-sessions.ts'
import { nestedVynTokens } from './vyn-tokens.ts'

/**
 * Three minutes in milliseconds, counted from just before the browser is opened.
 */
const TIMEOUT = 180_000
const LINK_PREFIX = 'orvanta://auth/'
const REDIRECT = `${LINK_PREFIX}callback`

interface BrowserSignInDependencies {
  client: VynClient
  keeper: Pick<SessionKeeper, 'exchanging'>
  sessions: Pick<VynSessions, 'signIn'>
  opener: Pick<Opener, 'url'>
  clock: Clock
  log: Log
  device(): Promise<DeviceDescriptor>
  randomId(): string
}

/** Signing in with an account of another provider, on a page in the system's browser that leads back by a link. */
export class BrowserSignIn {
  /**
   * A second `begin` takes this place over; the earlier one gets no link any more and ends by its
   * timeout.
   */
  private oauthResolver: ((link: URL) => void) | null = null

  constructor(private readonly outside: BrowserSignInDependencies) {}

  async begin(provider: BrowserProvider): Promise<DesktopSession> {
    const { client, keeper, sessions, clock, randomId } = this.outside
    const state = randomId()
    const device = await this.outside.device()
    const start = new URL(`${client.trustedVynEndpoints().siteUrl}/desktop-auth/${provider}`)
    start.search = new URLSearchParams({ state, redirect_uri: REDIRECT, device_uuid: device.device_uuid }).toString()
    const link = await this.linkAfterOpening(start.href, provider)
    // Checked before the code or the error is read, so that a link from another attempt can
    // neither complete nor cancel this one.
    if (link.searchParams.get('state') !== state) throw new Error('The authentication response could not be verified')
    const code = link.searchParams.get('code')
    if (!code) throw new Error(link.searchParams.get('error') || `${provider} sign-in was cancelled`)
    // The wait for the user stays outside `exchanging`, since it can last minutes; only the
    // exchange and the sign-in run inside.
    return keeper.exchanging(async () => {
      const data = await client.vynPost('/auth/desktop/exchange', { provider, code, device, redirect_uri: REDIRECT })
      return sessions.signIn(nestedVynTokens(data, clock.now()), provider, provider)
    })
  }

  receiveDeepLink(text: string): void {
    if (!text.startsWith(LINK_PREFIX) || !this.oauthResolver) return
    let link: URL
    try {
      link = new URL(text)
    } catch (failure) {
      this.outside.log('warn', 'Rejected malformed authentication callback', { error: errorText(failure) })
      return
    }
    this.oauthResolver(link)
  }

  /** Listens before it opens the browser: some systems say so only when the browser is long at work. */
  private linkAfterOpening(url: string, provider: BrowserProvider): Promise<URL> {
    return new Promise((resolve, reject) => {
      const settle = (end: () => void) => {
        stopTimer()
        // The place may belong to a later sign-in by now, which an earlier one's timeout must not
        // clear.
        if (this.oauthResolver === receive) this.oauthResolver = null
        end()
      }
      const receive = (link: URL) => settle(() => resolve(link))
      const fail = (failure: unknown) => settle(() => reject(failure))
      const stopTimer = this.outside.clock.after(TIMEOUT, () => fail(new Error(`${provider} sign-in timed out`)))
      this.oauthResolver = receive
      // If the browser can't be opened, the wait ends at once instead of by the timeout.
      this.outside.opener.url(url).catch(fail)
    })
  }
}
