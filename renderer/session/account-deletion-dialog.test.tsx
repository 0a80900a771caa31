/*
 * Walks through the account-deletion dialog with a mocked bridge: the policy loads, the identity
 * is confirmed, the phrase is typed and a receipt follows. The bridge's three calls have answers
 * that succeed by default, and a test replaces the one it is about before it opens the dialog.
 * `open` renders the dialog and `confirmIdentity` takes the first step, which several tests share.
 */
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AccountDeletionPolicy, AccountDeletionReceipt } from '../../shared/account-deletion.ts'
import { KnownFailure } from '../../shared/failures.ts'
import type { RendererSession } from '../../shared/session.ts'
import { AccountDeletionDialog } from './index.ts'

/**
 * A business deletion with a grace period and no request so far, which is the state in which the
 * dialog offers its steps. Tests spread it to change a single part.
 */
const policy: AccountDeletionPolicy = {
  capabilities: {
    requestSupported: true,
    scope: 'business',
    title: 'Delete your business',
    summary: 'Everything goes.',
    actionLabel: 'Schedule deletion',
    deletesPersonalAccount: true,
    deletesBusiness: true,
    immediateDeletion: false,
    gracePeriodDays: 30,
    confirmationPhrase: 'DELETE Acme',
    cancellation: 'email_link',
  },
  request: null,
  subscriptionManagement: { externalSubscriptionMayContinue: true, platforms: ['ios'], message: 'Cancel it there.' },
}
const receipt: AccountDeletionReceipt = {
  id: 'R-1',
  scope: 'business',
  status: 'in_grace_period',
  requestedAt: null,
  scheduledFor: '2026-04-01T10:00:00Z',
  daysRemaining: 30,
  reason: null,
}

/**
 * The dialog gets the bridge by way of the global set below, so these mocks must be in place
 * before it renders.
 */
const bridge = { load: vi.fn(), reauthenticate: vi.fn(), submit: vi.fn() }
beforeEach(() => {
  bridge.load.mockResolvedValue({ workflowId: 'W', policy })
  bridge.reauthenticate.mockResolvedValue({ reauthenticated: true })
  bridge.submit.mockResolvedValue({ ...policy, request: receipt, created: true, accessRevoked: false })
  vi.stubGlobal('orvanta', { accountDeletion: bridge })
})
afterEach(() => {
  cleanup()
  // Also drops the answers a test has set; beforeEach then gives the defaults again.
  vi.resetAllMocks()
  vi.unstubAllGlobals()
})

const open = (authMethod: RendererSession['authMethod'] = 'password') => {
  const [onClose, onAccessRevoked] = [vi.fn(), vi.fn(async () => {})]
  // The cast lets a session have just its sign-in method, the one field that the dialog reads.
  const session = { authMethod } as RendererSession
  render(<AccountDeletionDialog session={session} onClose={onClose} onAccessRevoked={onAccessRevoked} />)
  return { onClose, onAccessRevoked, user: userEvent.setup() }
}
/**
 * Waits for the button, since it may appear only after the policy has loaded.
 */
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })

/**
 * Gives back the phrase field, which exists only once the identity is confirmed. Typing in it
 * therefore can't come too early.
 */
const confirmIdentity = async (user: ReturnType<typeof userEvent.setup>) => {
  await user.type(await screen.findByLabelText('Current Vyn password'), 'secret')
  await user.click(await button('Confirm identity'))
  return screen.findByLabelText('Type DELETE Acme')
}

it('leads from the consequences by the identity and the exact phrase to the receipt', async () => {
  const { onAccessRevoked, onClose, user } = open()
  await screen.findByText(/permanently deleted after the 30-day cancellation period/)
  // Who signed in with a password has just one way to confirm, so there is no choice to show.
  expect(screen.queryByRole('group', { name: 'Identity-check method' })).toBeNull()
  expect((await button('Confirm identity')).disabled).toBe(true)
  const phrase = await confirmIdentity(user)
  expect(document.activeElement).toBe(phrase)
  // Neither another case nor a space at the end is forgiven: the phrase is compared as it stands.
  for (const wrong of ['delete Acme', 'DELETE Acme ']) {
    await user.clear(phrase)
    await user.type(phrase, wrong)
    expect((await button('Schedule deletion')).disabled).toBe(true)
  }
  // The field still holds the phrase with its space at the end; one Backspace makes it exact.
  await user.type(phrase, '{Backspace}')
  // A reason of nothing but spaces counts as none, so the request expected below has no `reason`.
  await user.type(screen.getByLabelText('Reason (optional)'), ' ')
  await user.click(await button('Schedule deletion'))
  await screen.findByText('Deletion scheduled')
  screen.getByText('in grace period')
  expect(bridge.submit).toHaveBeenCalledWith({ workflowId: 'W', confirmation: 'DELETE Acme' })
  expect(screen.queryByRole('button', { name: 'Schedule deletion' })).toBeNull()
  // The account lives on through the grace period, so nobody is signed out yet.
  expect(onAccessRevoked).not.toHaveBeenCalled()
  await user.click(await button('Done'))
  expect(onClose).toHaveBeenCalledOnce()
})

it('signs out when the account has gone at once', async () => {
  // An individual account goes without a grace period, and the answer says that the access is
  // revoked.
  const gone = { ...receipt, scope: 'individual', status: 'completed' }
  bridge.submit.mockResolvedValue({ ...policy, request: gone, created: true, accessRevoked: true })
  const { onAccessRevoked, user } = open()
  await user.type(await confirmIdentity(user), 'DELETE Acme')
  await user.click(await button('Schedule deletion'))
  await screen.findByText('Your personal Vyn account has been deleted')
  expect(onAccessRevoked).toHaveBeenCalledOnce()
})

it('goes back to the identity when that is no longer believed', async () => {
  const sentence = 'Confirm your identity again before deleting this account.'
  // It is the kind 'identity' that sends the dialog back a step, not the sentence.
  bridge.submit.mockRejectedValue(new KnownFailure('identity', sentence))
  const { user } = open()
  await user.type(await confirmIdentity(user), 'DELETE Acme')
  await user.click(await button('Schedule deletion'))
  expect((await screen.findByRole('alert')).textContent).toBe(sentence)
  // Passing the identity step a second time must lead to an empty phrase field, not to the phrase
  // typed before.
  expect(await confirmIdentity(user)).toHaveProperty('value', '')
})

it('offers the provider of the sign-in first, and can’t be closed while the browser is open', async () => {
  // Holds the sign-in open until the test rejects it, as if the user had given up in the browser.
  let comeBack = () => {}
  bridge.reauthenticate.mockImplementation(
    () => new Promise((_resolve, reject) => (comeBack = () => reject(new Error('google sign-in was cancelled')))),
  )
  const { onClose, user } = open('google')
  expect((await button('Continue with Google')).getAttribute('aria-pressed')).toBe('true')
  expect(screen.queryByLabelText('Current Vyn password')).toBeNull()
  await user.click(await button('Confirm identity'))
  expect(bridge.reauthenticate).toHaveBeenCalledWith({ method: 'google' })
  // Closing is blocked while a step is under way, by the key as well as by the button.
  await user.keyboard('{Escape}')
  expect((await button('Close account deletion')).disabled).toBe(true)
  expect(onClose).not.toHaveBeenCalled()
  comeBack()
  await screen.findByText('google sign-in was cancelled')
  await user.click(await button('Use Vyn password'))
  // The password method starts with an empty field, so there is nothing to confirm yet.
  expect((await button('Confirm identity')).disabled).toBe(true)
  await user.keyboard('{Escape}')
  expect(onClose).toHaveBeenCalledOnce()
})

it('tries again when the policy could not be had', async () => {
  // Fails once only; the retry gets the default answer.
  bridge.load.mockRejectedValueOnce(new Error('offline'))
  const { user } = open()
  await screen.findByText('offline')
  await user.click(await button('Try again'))
  await screen.findByText('Everything goes.')
  expect(screen.queryByText('offline')).toBeNull()
})

// Both changes take away the steps: one puts a receipt into the loaded policy, the other says that
// requests aren't supported.
it.each([
  ['an earlier request is under way', { request: receipt }, 'Deletion scheduled'],
  [
    'the service takes none',
    { capabilities: { ...policy.capabilities, requestSupported: false } },
    'Account deletion is temporarily unavailable. No deletion request has been made.',
  ],
])('offers nothing when %s', async (_name, change, text) => {
  bridge.load.mockResolvedValue({ workflowId: 'W', policy: { ...policy, ...change } })
  open()
  await screen.findByText(text)
  expect(screen.queryByRole('button', { name: 'Confirm identity' })).toBeNull()
})
