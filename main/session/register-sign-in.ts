/*
 * Connects the sign-in, sign-out, two-factor and QR requests to the auth service and the session
 * broker. Where a provider is named, a reader checks it against the request's list and the current
 * configuration before the handler runs. Each path that yields a session hands it to the broker
 * through adopt, so authenticating and becoming the active session stay separate steps.
 */
import { fields } from '../../shared/checks.ts'
import type { AuthProvider } from '../../shared/config.ts'
import type { RendererSession } from '../../shared/session.ts'
import {
  assertAuthProviderEnabled,
  type ConfigReader,
  noInput,
  OAUTH_AUTH_PROVIDERS,
  PASSWORD_AUTH_PROVIDERS,
  QR_AUTH_PROVIDERS,
  type Requests,
  unread,
} from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import type { AuthService } from '../sign-in/index.ts'
import type { SessionBroker } from './broker.ts'

/**
 * The account a QR code signs in to, as opposed to QR_AUTH_PROVIDERS, which concerns the QR method
 * itself.
 */
const VYN_QR_TARGET_PROVIDERS: readonly AuthProvider[] = ['vyn']

interface SignInServices {
  auth: Pick<
    AuthService,
    | 'login'
    | 'verifyTwoFactor'
    | 'resendTwoFactor'
    | 'cancelTwoFactor'
    | 'beginOAuth'
    | 'createQr'
    | 'qrStatus'
    | 'finalizeQr'
    | 'cancelQr'
  >
  config: ConfigReader
}

export const registerSignIn = (requests: Requests, broker: SessionBroker, { auth, config }: SignInServices): void => {
  // Returns a reader for one list of providers. The configuration is read at each request, and the
  // input is passed on unchanged.
  const enabled = (allowed: readonly AuthProvider[]) => (input: unknown) => {
    assertAuthProviderEnabled(fields(input).provider, allowed, config().authProviders)
    return input
  }
  // Two conditions must hold: the target is allowed and enabled, and so is the QR method. With qr
  // switched off, { provider: 'vyn' } passes the first and fails the second.
  const qrHandle = (input: unknown) => {
    enabled(VYN_QR_TARGET_PROVIDERS)(input)
    enabled(QR_AUTH_PROVIDERS)({ provider: 'qr' })
    return fields(input).handle
  }
  // Authentication runs inside broker.signIn, so the broker has control from before the first step
  // until the session is adopted.
  const signIn = (authenticate: () => Promise<DesktopSession>): Promise<RendererSession> =>
    broker.signIn(async adopt => adopt(await authenticate()))

  requests.handle('sessionRestore', noInput, () => broker.restore())
  requests.handle('sessionLogout', noInput, () => broker.logout())

  requests.handle('sessionLogin', enabled(PASSWORD_AUTH_PROVIDERS), input =>
    broker.signIn(async adopt => {
      const outcome = await auth.login(input)
      // A challenge is returned without adopt, so no session is activated here. That happens when
      // sessionTwoFactorVerify succeeds.
      if (outcome.kind === 'two_factor') return outcome
      return { kind: outcome.kind, session: await adopt(outcome.session) }
    }),
  )
  requests.handle('sessionTwoFactorVerify', unread, input => signIn(() => auth.verifyTwoFactor(input)))
  requests.handle('sessionTwoFactorResend', unread, input => auth.resendTwoFactor(input))
  requests.handle('sessionTwoFactorCancel', unread, handle => auth.cancelTwoFactor(handle))
  requests.handle('sessionOAuth', enabled(OAUTH_AUTH_PROVIDERS), input => signIn(() => auth.beginOAuth(input)))

  // The reader is used here for its two checks, as creating a code takes no handle.
  requests.handle('qrCreate', qrHandle, () => auth.createQr())
  requests.handle('qrStatus', qrHandle, handle => auth.qrStatus(handle))
  requests.handle('qrFinalize', qrHandle, handle => signIn(() => auth.finalizeQr(handle)))
  requests.handle('qrCancel', qrHandle, handle => auth.cancelQr(handle))
}
