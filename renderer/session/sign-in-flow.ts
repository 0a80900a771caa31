/*
 * Runs the sign-in page as a small state machine: password, two-factor, browser and QR sign-in
 * read and change one immutable state object, and set() publishes each change to the subscribers.
 * Work at the service goes through the bridge, and a session that comes back is handed to
 * onAuthenticated. An answer can arrive after the person has cancelled or left, so handles, a
 * version counter and the gone flag decide whether it still counts. Two timers belong to the flow,
 * one polling the QR request and one driving the countdown. A page calls open() when it shows and
 * must call the function it returns when it goes.
 */
import type { OrvantaBridge } from '../../bridge/index.ts'
import type { AuthProviderAvailability } from '../../shared/config.ts'
import { VYN_ENTERPRISE_DOMAIN, vynEnterpriseSiteUrl } from '../../shared/enterprise-workspace.ts'
import type { QrSignInChallenge, RendererSession, TwoFactorChallenge, TwoFactorMethod } from '../../shared/session.ts'
import { messageOf } from '../kit/index.ts'
import { twoFactorLabels } from './target-mask.ts'

export type SignInBridge = Pick<OrvantaBridge, 'config' | 'session' | 'qr'>
type SignInMode = 'vyn' | 'erpnext' | 'qr'

export interface SignInState {
  mode: SignInMode
  authProviders: AuthProviderAvailability
  configReady: boolean
  developmentBuild: boolean
  accountCreationOffered: boolean
  /** Where the POS service's own pages lie: password reset, terms, sign-up. */
  vynSite: string
  username: string
  password: string
  siteUrl: string
  showPassword: boolean
  /**
   * A call to the service is running. Password login, browser sign-in and the two-factor actions
   * return at once while it is set, so a double click starts nothing twice.
   */
  busy: boolean
  qrFinalizing: boolean
  error: string
  challenge: QrSignInChallenge | null
  twoFactorChallenge: TwoFactorChallenge | null
  verificationCode: string
  verificationNotice: string
  /** The clock of the countdown. */
  verificationNow: number
}

/**
 * Stands in the state until the configuration has been read, and again when reading it fails.
 */
export const erpNextOnlyProviders: AuthProviderAvailability = {
  erpnext: true,
  vyn: false,
  qr: false,
  google: false,
  apple: false,
}

/**
 * Comparing with true makes a missing provider count as switched off. ERPNext stays on whatever
 * the configuration says, so there is one form to fall back to.
 */
const enabledProviders = (offered: Partial<AuthProviderAvailability>): AuthProviderAvailability => ({
  erpnext: true,
  vyn: offered.vyn === true,
  qr: offered.qr === true,
  google: offered.google === true,
  apple: offered.apple === true,
})

const LOOPBACK_SITE = /^https?:\/\/(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/i
const POLL_DELAY = 2_000
const RECONNECT_DELAY = 5_000

const ignore = () => undefined

/** Everything that happens on the sign-in page. The page only draws its state and passes on what the person does. */
export class SignInFlow {
  state: SignInState
  private readonly listeners = new Set<() => void>()
  /**
   * Set by leave() and reset by open(). While it is true, set() changes nothing and no session is
   * passed on.
   */
  private gone = false
  /**
   * Raised by each new, cancelled or abandoned QR attempt. An attempt remembers its own number and
   * is out of date once the two differ.
   */
  private qrVersion = 0
  private qrHandle: string | null = null
  /**
   * The challenge still open at the service, or null. Methods compare it after an await to see
   * whether their answer still belongs to what is shown, and leave() cancels whatever it holds.
   */
  private twoFactorHandle: string | null = null
  private pollTimer: ReturnType<typeof setTimeout> | undefined
  private clockTimer: ReturnType<typeof setInterval> | undefined

  constructor(
    private readonly bridge: SignInBridge,
    private readonly onAuthenticated: (session: RendererSession) => void,
    private readonly now: () => number = Date.now,
  ) {
    this.state = {
      mode: 'erpnext',
      authProviders: erpNextOnlyProviders,
      configReady: false,
      developmentBuild: false,
      accountCreationOffered: false,
      vynSite: '',
      username: '',
      password: '',
      siteUrl: '',
      showPassword: false,
      busy: false,
      qrFinalizing: false,
      error: '',
      challenge: null,
      twoFactorChallenge: null,
      verificationCode: '',
      verificationNotice: '',
      verificationNow: now(),
    }
  }

  /**
   * An arrow property, like current, so that it keeps its this when passed on as a bare function.
   * The returned function ends the subscription.
   */
  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  current = (): SignInState => this.state

  /** The page shows. Returns its leaving. */
  open(): () => void {
    this.gone = false
    void this.readConfig()
    return () => this.leave()
  }

  edit(change: Partial<Pick<SignInState, 'username' | 'password' | 'siteUrl' | 'showPassword' | 'verificationCode'>>) {
    this.set(change)
  }

  selectCredentialMode(mode: 'vyn' | 'erpnext') {
    // The password is cleared so that one typed for one service is not sent to the other. The user
    // name and the workspace stay.
    this.set({ mode, password: '', error: '' })
  }

  async login(): Promise<void> {
    const { mode, password, siteUrl, busy } = this.state
    if (busy) return
    const username = this.state.username.trim()
    if (username === '' || password === '') {
      this.set({ error: 'Enter your email or username and password to sign in.' })
      return
    }
    // Null has two meanings here: no workspace is needed for vyn, but for erpnext the typed one
    // was unusable. The next check tells them apart before anything is sent.
    const workspace = mode === 'erpnext' ? this.workspaceAddress(siteUrl) : null
    if (mode === 'erpnext' && workspace === null) {
      this.set({ error: `Enter your workspace name only, for example acme for acme.${VYN_ENTERPRISE_DOMAIN}.` })
      return
    }
    this.set({ busy: true, error: '' })
    try {
      const result = await this.bridge.session.login(
        workspace === null
          ? { provider: 'vyn', username, password }
          : { provider: 'erpnext', username, password, siteUrl: workspace },
      )
      // The page was left during the call. A challenge that nobody will answer is cancelled at the
      // service, because leave() ran before its handle was known.
      if (this.gone) {
        if (result.kind === 'two_factor') this.dropTwoFactor(result.challenge.handle)
      } else if (result.kind === 'authenticated') this.onAuthenticated(result.session)
      else {
        this.showTwoFactor(result.challenge)
        this.set({ password: '', verificationNotice: '' })
      }
    } catch (failure) {
      this.set({ error: messageOf(failure, 'Sign in failed') })
    } finally {
      this.set({ busy: false })
    }
  }

  // --- Verification code ---

  secondsLeft(): number {
    const { twoFactorChallenge, verificationNow } = this.state
    if (!twoFactorChallenge) return 0
    // Rounds up, so 1,500 ms read as 2 and the result reaches 0 only when no time remains. It
    // counts from the clock in the state, which moves once a second, so each tick gives the page a
    // new value.
    return Math.max(0, Math.ceil((Date.parse(twoFactorChallenge.expiresAt) - verificationNow) / 1000))
  }

  async verifyTwoFactor(): Promise<void> {
    const challenge = this.state.twoFactorChallenge
    if (!challenge || this.state.busy) return
    // Asks the real clock, as verificationNow may be up to a second behind.
    if (Date.parse(challenge.expiresAt) <= this.now()) {
      this.set({ error: 'This verification code expired. Sign in again.' })
      return
    }
    const typed = this.state.verificationCode.trim()
    // Authenticator apps show the digits in groups, and so people type them.
    const code = /^[\d\s]+$/.test(typed) ? typed.replace(/\s/g, '') : typed
    // Counted after the spaces are gone: "123 456" gives six characters and passes, "12 34 5"
    // gives five and is refused without a call. A code with letters keeps its inner spaces.
    if (code.length < 6) {
      this.set({ error: 'Enter the verification code you received.' })
      return
    }
    await this.twoFactorAction('Verification failed', async () => {
      const session = await this.bridge.session.verifyTwoFactor({ handle: challenge.handle, code })
      if (this.gone || this.twoFactorHandle !== challenge.handle) return
      // Must come before onAuthenticated: if that takes the page away, leave() would find the
      // handle and cancel a challenge that has already been used.
      this.forgetTwoFactor()
      this.onAuthenticated(session)
    })
  }

  async resendTwoFactor(method: TwoFactorMethod): Promise<void> {
    const challenge = this.state.twoFactorChallenge
    if (!challenge || this.state.busy || Date.parse(challenge.expiresAt) <= this.now()) return
    await this.twoFactorAction('A new verification code could not be sent', async () => {
      const next = await this.bridge.session.resendTwoFactor({ handle: challenge.handle, method })
      if (this.gone || this.twoFactorHandle !== challenge.handle) return
      // The new challenge may carry another handle and expiry, so it replaces the old one
      // entirely, typed code included. The notice is set afterwards because twoFactorAction
      // cleared the previous one at its start.
      this.showTwoFactor(next)
      this.set({
        verificationNotice:
          next.method === 'authenticator'
            ? 'Use the current code from your authenticator app.'
            : `A new code was sent by ${twoFactorLabels[next.method].toLowerCase()}.`,
      })
    })
  }

  async cancelTwoFactor(): Promise<void> {
    const handle = this.twoFactorHandle
    if (handle === null || this.state.busy) return
    // The page returns to the form before the service answers. A failed cancellation therefore
    // appears as an error there and does not bring the challenge back.
    this.forgetTwoFactor()
    this.set({ verificationCode: '', verificationNotice: '', error: '', mode: 'vyn' })
    try {
      await this.bridge.session.cancelTwoFactor(handle)
    } catch (failure) {
      this.set({ error: messageOf(failure, 'Verification could not be cancelled') })
    }
  }

  // --- Browser ---

  async oauth(provider: 'google' | 'apple'): Promise<void> {
    if (this.state.mode !== 'vyn' || !this.state.authProviders[provider] || this.state.busy) return
    this.set({ busy: true, error: '' })
    try {
      const session = await this.bridge.session.beginOAuth({ provider })
      if (!this.gone) this.onAuthenticated(session)
    } catch (failure) {
      this.set({ error: messageOf(failure, `${provider} sign in failed`) })
    } finally {
      this.set({ busy: false })
    }
  }

  // --- QR code ---

  async beginQr(): Promise<void> {
    const { mode, authProviders } = this.state
    if (mode !== 'vyn' || !authProviders.vyn || !authProviders.qr) return
    // Taken before the await, so that cancelQr() or leave() can outdate this attempt while the
    // code is still being created.
    const version = ++this.qrVersion
    this.set({ mode: 'qr', busy: true, qrFinalizing: false, error: '' })
    try {
      const challenge = await this.bridge.qr.create({ provider: 'vyn' })
      if (this.qrVersion !== version) {
        // cancelQr() and leave() had no handle to cancel yet, so the late challenge is withdrawn
        // here.
        this.dropQr(challenge.handle)
        return
      }
      this.qrHandle = challenge.handle
      this.showQr(challenge)
    } catch (failure) {
      if (this.qrVersion === version) this.endQr(messageOf(failure, 'Could not create a QR code'))
    }
    // An outdated attempt must not touch busy, which may by now belong to a newer one.
    if (this.qrVersion === version) this.set({ busy: false })
  }

  async cancelQr(): Promise<void> {
    // Read first, because endQr() sets the field to null. It is still null while the code is being
    // created; beginQr() then withdraws the challenge itself.
    const handle = this.qrHandle
    this.qrVersion++
    this.endQr('')
    this.set({ busy: false, qrFinalizing: false })
    if (handle === null) return
    try {
      await this.bridge.qr.cancel({ provider: 'vyn', handle })
    } catch (failure) {
      this.set({ error: messageOf(failure, 'QR sign-in could not be cancelled') })
    }
  }

  private showQr(challenge: QrSignInChallenge) {
    this.set({ challenge })
    clearTimeout(this.pollTimer)
    // With reconnecting, a wait of 500 ms is raised to 2,000, one of 8,000 is kept, and a missing
    // one becomes 5,000. Other states are asked about every 2,000 ms.
    const delay =
      challenge.status === 'reconnecting' ? Math.max(POLL_DELAY, challenge.retryAfterMs ?? RECONNECT_DELAY) : POLL_DELAY
    // A single timeout rather than an interval: the next one is set only after an answer or a
    // failure, so slow requests do not pile up.
    this.pollTimer = setTimeout(() => void this.poll(challenge), delay)
  }

  private async poll(challenge: QrSignInChallenge): Promise<void> {
    const { handle } = challenge
    // Asked again after each await, since the person may cancel or leave while the service is
    // answering.
    const stillShown = () => !this.gone && this.qrHandle === handle
    if (!stillShown()) return
    if (Date.parse(challenge.expiresAt) <= this.now()) {
      this.endQr('This QR sign-in request expired.')
      this.dropQr(handle)
      return
    }
    let answer: QrSignInChallenge
    try {
      answer = await this.bridge.qr.status({ provider: 'vyn', handle })
    } catch {
      // The network or the service is away for a moment; the code on the phone stays valid until it expires.
      if (stillShown()) this.showQr({ ...challenge, status: 'reconnecting', retryAfterMs: RECONNECT_DELAY })
      return
    }
    if (!stillShown()) return
    // No new poll is scheduled on this path, so an approved request is finalized once.
    if (answer.status === 'approved') await this.finalizeQr(handle, stillShown)
    else if (answer.status === 'pending' || answer.status === 'reconnecting') this.showQr(answer)
    else {
      this.endQr(answer.error || `This QR sign-in request was ${answer.status}.`)
      this.dropQr(handle)
    }
  }

  private async finalizeQr(handle: string, stillShown: () => boolean): Promise<void> {
    this.set({ busy: true, qrFinalizing: true })
    try {
      const session = await this.bridge.qr.finalize({ provider: 'vyn', handle })
      if (!stillShown()) return
      // Cleared before onAuthenticated for the same reason as in verifyTwoFactor(): leaving the
      // page must not cancel a finished request.
      this.qrHandle = null
      this.set({ challenge: null })
      this.onAuthenticated(session)
    } catch (failure) {
      if (!stillShown()) return
      this.endQr(messageOf(failure, 'QR sign-in could not be completed'))
      this.dropQr(handle)
    } finally {
      this.set({ busy: false, qrFinalizing: false })
    }
  }

  /**
   * Resets only what this page holds. Callers tell the service themselves where that is needed,
   * and clear busy too.
   */
  private endQr(error: string) {
    clearTimeout(this.pollTimer)
    this.qrHandle = null
    this.set({ challenge: null, mode: 'vyn', error })
  }

  /** Tells the service that nobody waits any more. Nothing depends on the answer. */
  private dropQr(handle: string) {
    void this.bridge.qr.cancel({ provider: 'vyn', handle }).catch(ignore)
  }

  private dropTwoFactor(handle: string) {
    void this.bridge.session.cancelTwoFactor(handle).catch(ignore)
  }

  private async readConfig(): Promise<void> {
    try {
      const config = await this.bridge.config()
      if (this.gone) return
      const authProviders = enabledProviders(config.authProviders)
      this.set({
        authProviders,
        developmentBuild: config.environment === 'development',
        accountCreationOffered: config.accountCreationOffered === true,
        vynSite: config.vynUrl,
        mode: authProviders.vyn ? 'vyn' : 'erpnext',
        configReady: true,
      })
    } catch {
      // Without the configuration only the workspace form is sure to work.
      if (!this.gone) this.set({ authProviders: erpNextOnlyProviders, mode: 'erpnext', configReady: true })
    }
  }

  private workspaceAddress(typed: string): string | null {
    // The service's own address form is tried first. A local server is accepted only in a
    // development build, and is returned as typed apart from outer spaces.
    const address = vynEnterpriseSiteUrl(typed)
    if (address) return address
    const local = typed.trim()
    return this.state.developmentBuild && LOOPBACK_SITE.test(local) ? local : null
  }

  /**
   * The shared frame of verifying and resending: a rejected call becomes an error in the state,
   * and busy ends on every path.
   */
  private async twoFactorAction(fallback: string, act: () => Promise<void>): Promise<void> {
    this.set({ busy: true, error: '', verificationNotice: '' })
    try {
      await act()
    } catch (failure) {
      this.set({ error: messageOf(failure, fallback) })
    } finally {
      this.set({ busy: false })
    }
  }

  private showTwoFactor(challenge: TwoFactorChallenge) {
    this.twoFactorHandle = challenge.handle
    // A resend comes here while a clock is running; without this, the old one would go on ticking
    // beside the new.
    clearInterval(this.clockTimer)
    this.clockTimer = setInterval(() => this.set({ verificationNow: this.now() }), 1_000)
    // Sets the clock at once. If the form had been open for three minutes, a code valid for five
    // would otherwise read 8:00 until the first tick.
    this.set({ twoFactorChallenge: challenge, verificationCode: '', verificationNow: this.now() })
  }

  private forgetTwoFactor() {
    this.twoFactorHandle = null
    clearInterval(this.clockTimer)
    this.set({ twoFactorChallenge: null })
  }

  private leave() {
    this.gone = true
    // Makes a QR code still being created count as outdated, so beginQr() withdraws it when it
    // arrives.
    this.qrVersion++
    clearTimeout(this.pollTimer)
    clearInterval(this.clockTimer)
    if (this.qrHandle !== null) this.dropQr(this.qrHandle)
    if (this.twoFactorHandle !== null) this.dropTwoFactor(this.twoFactorHandle)
    this.qrHandle = null
    this.twoFactorHandle = null
  }

  private set(change: Partial<SignInState>) {
    if (this.gone) return
    // Replaces the object instead of changing it, so a subscriber can tell by identity that
    // something is new.
    this.state = { ...this.state, ...change }
    for (const listener of this.listeners) listener()
  }
}
