/*
 * Renders the sign-in page against a small fake bridge and checks what a person can see and press.
 * The first tests look at the sign-in options and the move between the two credential forms; the
 * last signs in with a password and lands on the code screen. The real flow runs behind the page,
 * on real timers, so the tests wait for elements to appear.
 */
import { cleanup, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import type { TwoFactorChallenge } from '../../shared/session.ts'
import { LoginPage } from './login-page.tsx'

afterEach(cleanup)

/**
 * Passing null makes the configuration call fail. The challenge argument replaces single fields of
 * the default one, which is a text message code good for another 65 seconds.
 */
const open = async (offered: Record<string, boolean> | null, challenge: Partial<TwoFactorChallenge> = {}) => {
  const twoFactor = {
    handle: 'h1',
    method: 'sms',
    methods: [{ id: 'sms', target: '+44 7700 900123' }],
    expiresAt: new Date(Date.now() + 65_000).toISOString(),
    ...challenge,
  }
  const bridge = {
    isDarwin: false,
    config: async () => {
      if (!offered) throw new Error('no configuration')
      return { environment: 'production', vynUrl: 'https://pos.test', authProviders: offered }
    },
    session: {
      login: vi.fn(async () => ({ kind: 'two_factor', challenge: twoFactor })),
      cancelTwoFactor: vi.fn(async () => {}),
    },
  }
  render(<LoginPage bridge={bridge as never} onAuthenticated={() => {}} />)
  // The button appears once the configuration has been answered or has failed, so a test that goes
  // on from here has a form to work with.
  await screen.findByRole('button', { name: 'Sign in' })
  return bridge
}

/**
 * Falls back to the aria label because the show-password button has an icon and no text.
 */
const buttons = () => screen.getAllByRole('button').map(button => button.textContent || button.ariaLabel)

// Without vyn the page stays on the workspace form, so google and qr add nothing there, and a
// failed configuration gives the same two buttons.
it.each([
  [null, ['Show password', 'Sign in']],
  [{ qr: true, google: true }, ['Show password', 'Sign in']],
  [{ vyn: true }, ['Show password', 'Sign in', 'Log in to Vyn Enterprise']],
  [
    { vyn: true, qr: true, google: true, apple: true },
    [
      'Show password',
      'Sign in',
      'Sign in with Google',
      'Sign in with QR code',
      'Sign in with Apple',
      'Log in to Vyn Enterprise',
    ],
  ],
])('offers what is enabled: %j', async (offered, names) => {
  await open(offered)
  expect(buttons()).toEqual(names)
  expect(screen.getByRole('heading', { level: 1 }).textContent).toBe('Sign in')
  expect(document.activeElement).toBe(screen.getByLabelText('Email or username'))
})

it('goes to the workspace form and back without the password', async () => {
  const user = userEvent.setup()
  await open({ vyn: true })
  await user.type(screen.getByLabelText('Email or username'), 'mira')
  await user.type(screen.getByLabelText('Password'), 'secret')
  await user.click(screen.getByRole('button', { name: 'Log in to Vyn Enterprise' }))
  expect(screen.getByLabelText('Vyn Enterprise site')).toBeTruthy()
  expect(screen.getByLabelText('Email or username')).toHaveProperty('value', 'mira')
  // The user name survives the change of form, the password doesn't.
  expect(screen.getByLabelText('Password')).toHaveProperty('value', '')
  // Enter submits with the password empty, which brings up the alert that going back has to clear.
  await user.keyboard('{Enter}')
  expect(screen.getByRole('alert').textContent).toBe('Enter your email or username and password to sign in.')
  await user.click(screen.getByRole('button', { name: 'Log in here' }))
  expect(screen.queryByRole('alert')).toBeNull()
})

const several: TwoFactorChallenge['methods'] = [
  { id: 'authenticator', target: '' },
  { id: 'email', target: 'mira@halden.test' },
]

it.each<[string, Partial<TwoFactorChallenge>, string, string[]]>([
  ['one method', {}, 'Enter the code from text message (+•• •••• ••0123).', ['Verify code', 'Resend code']],
  [
    'several methods',
    { method: 'authenticator', methods: several },
    'Enter the code from authenticator app.',
    ['Email · m***@halden.test', 'Verify code'],
  ],
  ['a code that has expired', { expiresAt: '2026-01-01T00:00:00Z' }, 'Verification code expired', []],
])('asks for a code: %s', async (_name, challenge, line, usable) => {
  const user = userEvent.setup()
  const { session } = await open({ vyn: true }, challenge)
  await user.type(screen.getByLabelText('Email or username'), 'mira')
  await user.type(screen.getByLabelText('Password'), 'secret{Enter}')
  await screen.findByText(line)
  // Cancel is disabled while the page is still busy, so the list of usable buttons is read after
  // that has passed.
  await waitFor(() =>
    expect(screen.getByRole('button', { name: 'Cancel verification' })).toHaveProperty('disabled', false),
  )
  // With an expired code just the two ways out remain. With several methods, the one in use isn't
  // among the enabled buttons.
  const enabled = screen.getAllByRole<HTMLButtonElement>('button').filter(button => !button.disabled)
  expect(enabled.map(button => button.textContent)).toEqual(['Back to sign in', ...usable, 'Cancel verification'])
  await user.click(screen.getByRole('button', { name: 'Back to sign in' }))
  expect(session.cancelTwoFactor).toHaveBeenCalledWith('h1')
  expect(screen.getByRole('button', { name: 'Sign in' })).toBeTruthy()
})
