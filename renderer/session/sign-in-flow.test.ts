/*
 * Drives SignInFlow without a page: a test edits fields, calls the flow's methods and reads its
 * state, while a mocked bridge plays the other side. Time is faked throughout, so expiry,
 * countdown and polling are moved on by exact amounts. Besides the ordinary outcomes, the tests
 * cover answers that come too late, after the page or the QR screen has been left, where the open
 * request must still be cancelled by its handle. The masking of code targets is checked here as
 * well.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { QrSignInChallenge, RendererSession, TwoFactorChallenge } from '../../shared/session.ts'
import { type SignInBridge, SignInFlow } from './sign-in-flow.ts'
import { countdown, maskedTarget } from './target-mask.ts'

const session = { user: { id: '7' } } as RendererSession
/**
 * Counts from the faked clock, so it has to be called inside a test, after beforeEach has set the
 * time. The two builders below do so at each call.
 */
const at = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString()
const twoFactor = (change: Partial<TwoFactorChallenge> = {}): TwoFactorChallenge => ({
  handle: 'h1',
  method: 'email',
  methods: [
    { id: 'email', target: 'mira@halden.test' },
    { id: 'whatsapp', target: '+44 7700 900123' },
  ],
  expiresAt: at(300),
  ...change,
})
const qr = (change: Partial<QrSignInChallenge> = {}): QrSignInChallenge => ({
  handle: 'q1',
  qrImage: 'data:image/png;base64,AA==',
  expiresAt: at(60),
  status: 'pending',
  ...change,
})

/**
 * Opens a flow on a fresh bridge. The login, code and QR calls have no useful answer yet; a test
 * sets those it needs.
 */
const setUp = async (providers: Record<string, boolean> = { vyn: true, qr: true, google: true, apple: false }) => {
  const bridge = {
    config: vi.fn(async () => ({
      environment: 'development',
      vynUrl: 'https://pos.test',
      authProviders: providers,
      accountCreationOffered: true,
    })),
    session: {
      login: vi.fn(),
      verifyTwoFactor: vi.fn(),
      resendTwoFactor: vi.fn(),
      cancelTwoFactor: vi.fn(async () => {}),
      beginOAuth: vi.fn(),
    },
    qr: { create: vi.fn(), status: vi.fn(), finalize: vi.fn(), cancel: vi.fn(async () => {}) },
  }
  const authenticated = vi.fn()
  const flow = new SignInFlow(bridge as unknown as SignInBridge, authenticated)
  // Opening starts the configuration call and returns the function that leaves the page.
  const leave = flow.open()
  // Moves no time but lets the pending configuration promise settle. Without it the flow would be
  // handed over before it knows its providers and mode.
  await vi.advanceTimersByTimeAsync(0)
  return { bridge, flow, leave, authenticated }
}

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-03-01T09:00:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
})

describe('password', () => {
  // A bare name is lowercased and put under the enterprise domain, and a full address there loses
  // its path and query. Localhost is taken with its port, but refused with a path; a name with a
  // dot is refused too.
  it.each([
    ['Acme', 'https://acme.enterprise.vyn.test'],
    ['https://acme.enterprise.vyn.test/app?x=1', 'https://acme.enterprise.vyn.test'],
    ['http://localhost:8000', 'http://localhost:8000'],
    ['a.b', null],
    ['http://localhost:8000/path', null],
  ])('takes the workspace %s to %s', async (typed, siteUrl) => {
    // With no providers offered, the flow falls to the workspace form, where the site is read.
    const { bridge, flow, authenticated } = await setUp({})
    expect(flow.state.mode).toBe('erpnext')
    bridge.session.login.mockResolvedValue({ kind: 'authenticated', session })
    // The spaces show the difference: those around the user name are cut off, those in the
    // password are part of it.
    flow.edit({ username: ' mira ', password: ' kept as typed ', siteUrl: typed })
    await flow.login()
    if (siteUrl === null) {
      expect(bridge.session.login).not.toHaveBeenCalled()
      // A refused site stops the sign-in before the bridge is called.
      expect(flow.state.error).toContain('Enter your workspace name only')
    } else {
      expect(bridge.session.login).toHaveBeenCalledWith({
        provider: 'erpnext',
        username: 'mira',
        password: ' kept as typed ',
        siteUrl,
      })
      expect(authenticated).toHaveBeenCalledWith(session)
    }
  })

  it('shows the failure and lets the person try again', async () => {
    const { bridge, flow } = await setUp()
    flow.edit({ username: 'mira', password: 'wrong' })
    bridge.session.login.mockRejectedValue(new Error('The password is wrong.'))
    await flow.login()
    // The typed password is kept after a failure, so that it can be corrected.
    expect(flow.state).toMatchObject({ error: 'The password is wrong.', busy: false, password: 'wrong' })
  })

  it('drops a verification that arrives after the page has left', async () => {
    const { bridge, flow, leave } = await setUp()
    // Will hold the promise's resolve function, which lets the test choose when the login is
    // answered.
    let answer: (value: unknown) => void = () => {}
    bridge.session.login.mockReturnValue(new Promise(resolve => (answer = resolve)))
    flow.edit({ username: 'mira', password: 'x' })
    const signingIn = flow.login()
    // Leaves while the login is still under way. The challenge that follows has no screen to be
    // answered on, so the flow must cancel it.
    leave()
    answer({ kind: 'two_factor', challenge: twoFactor() })
    await signingIn
    expect(bridge.session.cancelTwoFactor).toHaveBeenCalledWith('h1')
  })
})

describe('verification', () => {
  // Brings a flow to the point where a code is asked for, with 300 seconds to enter it.
  const challenged = async () => {
    const all = await setUp()
    all.bridge.session.login.mockResolvedValue({ kind: 'two_factor', challenge: twoFactor() })
    all.flow.edit({ username: 'mira', password: 'x' })
    await all.flow.login()
    return all
  }

  it('forgets the password, counts down and refuses an expired code', async () => {
    const { bridge, flow } = await challenged()
    expect(flow.state.password).toBe('')
    // 300 less 235 leaves 65 seconds, shown as 1:05. Another 66 go one second past the end, and
    // the rest stays at 0 instead of turning negative.
    await vi.advanceTimersByTimeAsync(235_000)
    expect(countdown(flow.secondsLeft())).toBe('1:05')
    await vi.advanceTimersByTimeAsync(66_000)
    expect(flow.secondsLeft()).toBe(0)
    // A complete code, so that expiry is the reason for the refusal. The flow decides this itself
    // and the bridge isn't asked.
    flow.edit({ verificationCode: '123456' })
    await flow.verifyTwoFactor()
    expect(flow.state.error).toBe('This verification code expired. Sign in again.')
    expect(bridge.session.verifyTwoFactor).not.toHaveBeenCalled()
  })

  it('stays for another try after a wrong code, and names the new method after a resend', async () => {
    const { bridge, flow, authenticated } = await challenged()
    bridge.session.verifyTwoFactor
      .mockRejectedValueOnce(new Error('That code is wrong.'))
      .mockResolvedValueOnce(session)
    flow.edit({ verificationCode: ' 123456 ' })
    await flow.verifyTwoFactor()
    expect(flow.state).toMatchObject({ error: 'That code is wrong.', twoFactorChallenge: { handle: 'h1' } })
    // The resend answers with a new handle. The next code has to go out with h2, as the last check
    // of this test shows.
    bridge.session.resendTwoFactor.mockResolvedValue(twoFactor({ handle: 'h2', method: 'whatsapp' }))
    await flow.resendTwoFactor('whatsapp')
    expect(flow.state).toMatchObject({ verificationNotice: 'A new code was sent by whatsapp.', verificationCode: '' })
    // A space inside the code is removed as well: 654 321 is sent as 654321.
    flow.edit({ verificationCode: '654 321' })
    await flow.verifyTwoFactor()
    expect(bridge.session.verifyTwoFactor).toHaveBeenLastCalledWith({ handle: 'h2', code: '654321' })
    expect(authenticated).toHaveBeenCalledWith(session)
  })

  // An email keeps its first character and its domain, if there is one; one already masked stays
  // the same. A phone number keeps its last four digits and its separators, so twelve digits
  // become eight dots and 0123. Four digits have nothing to hide, and an authenticator's name
  // isn't masked.
  it.each([
    ['email', 'mira@halden.test', 'm***@halden.test'],
    ['email', 'mira@', 'm***'],
    ['email', 'm•••@x.test', 'm•••@x.test'],
    ['sms', '+44 7700-900123', '+•• ••••-••0123'],
    ['whatsapp', '1234', '1234'],
    ['authenticator', 'Phone 12345', 'Phone 12345'],
  ] as const)('masks %s %s as %s', (method, target, shown) => {
    expect(maskedTarget(method, target)).toBe(shown)
  })
})

describe('QR code', () => {
  it('waits out a broken connection and completes once', async () => {
    const { bridge, flow, authenticated } = await setUp()
    bridge.qr.create.mockResolvedValue(qr())
    await flow.beginQr()
    // The first poll comes after 2 seconds and fails, which counts as reconnecting and not as the
    // end. The second follows 5 seconds later and asks for a wait of 30 seconds, so the third is
    // due at 37 seconds.
    bridge.qr.status
      .mockRejectedValueOnce(new Error('offline'))
      .mockResolvedValueOnce(qr({ status: 'reconnecting', retryAfterMs: 30_000 }))
      .mockResolvedValueOnce(qr({ status: 'approved' }))
    bridge.qr.finalize.mockResolvedValue(session)
    await vi.advanceTimersByTimeAsync(2_000)
    expect(flow.state.challenge?.status).toBe('reconnecting')
    // Stops one millisecond short of the third poll, to show that the requested wait is kept in
    // full.
    await vi.advanceTimersByTimeAsync(5_000 + 29_999)
    expect(bridge.qr.status).toHaveBeenCalledTimes(2)
    await vi.advanceTimersByTimeAsync(1)
    expect(bridge.qr.finalize).toHaveBeenCalledTimes(1)
    expect(authenticated).toHaveBeenCalledWith(session)
    // Approval ends the polling: a further minute brings no fourth call.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(bridge.qr.status).toHaveBeenCalledTimes(3)
  })

  // A denial without a message gets a standard text, while a message that comes with the status is
  // shown as it is. Both ways the handle is cancelled.
  it.each([
    ['denied', undefined, 'This QR sign-in request was denied.'],
    ['failed', 'The device is not known.', 'The device is not known.'],
  ] as const)('returns to the form when the request is %s', async (status, error, shown) => {
    const { bridge, flow } = await setUp()
    bridge.qr.create.mockResolvedValue(qr())
    bridge.qr.status.mockResolvedValue(qr({ status, error }))
    await flow.beginQr()
    await vi.advanceTimersByTimeAsync(2_000)
    expect(flow.state).toMatchObject({ mode: 'vyn', challenge: null, error: shown })
    expect(bridge.qr.cancel).toHaveBeenCalledWith({ provider: 'vyn', handle: 'q1' })
  })

  it('cancels a code that arrives after the person has gone back', async () => {
    const { bridge, flow } = await setUp()
    let answer: (value: QrSignInChallenge) => void = () => {}
    bridge.qr.create.mockReturnValue(new Promise(resolve => (answer = resolve)))
    const beginning = flow.beginQr()
    // Goes back before any handle is known, so there is nothing to cancel yet. The flow has to do
    // it once the code arrives, without showing it.
    await flow.cancelQr()
    answer(qr())
    await beginning
    expect(bridge.qr.cancel).toHaveBeenCalledWith({ provider: 'vyn', handle: 'q1' })
    expect(flow.state).toMatchObject({ mode: 'vyn', challenge: null, busy: false })
  })

  it('expires on the page', async () => {
    const { bridge, flow } = await setUp()
    // Runs out after 1 second, before the first poll at 2 seconds, so the flow ends the request by
    // its own clock and never asks for the status.
    bridge.qr.create.mockResolvedValue(qr({ expiresAt: at(1) }))
    await flow.beginQr()
    await vi.advanceTimersByTimeAsync(2_000)
    expect(flow.state.error).toBe('This QR sign-in request expired.')
    expect(bridge.qr.status).not.toHaveBeenCalled()
  })
})
