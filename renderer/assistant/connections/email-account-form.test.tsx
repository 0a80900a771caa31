/*
 * Drives the mailbox form through its labels, buttons and alerts, with the three calls mocked, and
 * then checks the plain functions beneath it directly. `open` renders the form, for a new mailbox
 * or a saved one, and returns the mocks together with helpers for typing, pressing and reading
 * alerts. The new-mailbox tests follow validation, suggested servers, a refusal and the lock
 * during a call. The saved-mailbox tests look at what is left out of a change and at how the
 * connection test reports.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { VynAiConnection } from '../../../shared/assistant/index.ts'
import { initialState, toInput, vynAiEmailDomain, withSecurity } from './email-account.ts'
import { type EmailAccountCalls, VynAiEmailAccountForm } from './email-account-form.tsx'

afterEach(cleanup)

const server = { host: 'mail.north.test', port: 993, security: 'ssl' as const, username: 'ada' }
/**
 * Both servers have the same user name, so the form opens with one shared sign-in.
 */
const connection: VynAiConnection = {
  ...{ id: 'a0000000-0000-4000-8000-000000000001', provider: 'imap_smtp', account_email: 'ada@north.test' },
  ...{ display_name: 'Ada', scopes: [], capabilities: [], status: 'active', connected_at: null, last_used_at: null },
  ...{ imap: server, smtp: { ...server, port: 465 } },
}

const open = (edited?: VynAiConnection) => {
  // By default saving and testing succeed, but `presets` has no answer: a test that asks for
  // suggestions has to supply one first.
  const calls = {
    presets: vi.fn<EmailAccountCalls['presets']>(),
    save: vi.fn<EmailAccountCalls['save']>(async () => ({ connection })),
    test: vi.fn<NonNullable<EmailAccountCalls['test']>>(async () => ({ verified: true })),
  }
  const onSaved = vi.fn<() => void>()
  const onCancel = vi.fn<() => void>()
  render(<VynAiEmailAccountForm connection={edited} {...calls} onSaved={onSaved} onCancel={onCancel} />)
  // A string label has to match in full, so `Username` does not also find `SMTP username`.
  const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label)
  const type = (label: string, value: string) => fireEvent.change(field(label), { target: { value } })
  const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
  // Gives an empty list when there is no alert, where a `getBy` query would throw.
  const alerts = () => screen.queryAllByRole('alert').map(alert => alert.textContent)
  return { ...calls, onSaved, onCancel, field, type, press, alerts }
}

describe('a new mailbox', () => {
  it('shows everything that is missing at once, and sends nothing', () => {
    const { press, save, field, type } = open()
    press('Save and verify')
    const wrong = ['Email address', 'IMAP server', 'IMAP port', 'SMTP server', 'SMTP port', 'Username']
    for (const label of [...wrong, 'Password or app password'])
      expect(field(label).getAttribute('aria-invalid'), label).toBe('true')
    type('Email address', 'ada@north.test')
    press('Save and verify')
    // The user name is still blank, but the address now stands in for it when the input is built,
    // so its error goes.
    expect(field('Username').getAttribute('aria-invalid')).toBeNull()
    expect(save).not.toHaveBeenCalled()
  })

  it('takes suggested servers, and shows a refusal at the server that refused', async () => {
    const { presets, press, save, field, type, alerts, onSaved } = open()
    // The port is a number here, while the form keeps it as text and shows `587`.
    const known = { host: 'mail.north.test', port: 587, security: 'starttls' as const }
    presets.mockResolvedValue({ preset: { imap: known, smtp: known } })
    type('Email address', 'Ada@North.test')
    press('Use suggested settings')
    await screen.findByText('Suggested settings for north.test applied. Enter your password to continue.')
    // The address is copied as the user name with its capitals; just the domain used for the
    // lookup is in lower case.
    expect([field('IMAP port').value, field('Username').value]).toEqual(['587', 'Ada@North.test'])

    // Refuses once, so the second press further down gets the default answer and succeeds.
    save.mockResolvedValueOnce({ error: { code: 'SMTP_AUTH_FAILED', message: 'Refused' } })
    // The spaces around the password have to reach `save` untouched.
    type('Password or app password', ' secret ')
    press('Save and verify')
    await waitFor(() => expect(alerts()).toEqual(['Refused']))
    const section = screen.getByRole('group', { name: 'Outgoing mail (SMTP)' })
    expect(section.textContent).toContain('Refused')
    const login = { ...known, username: 'Ada@North.test', password: ' secret ' }
    expect(save).toHaveBeenCalledWith({ account_email: 'Ada@North.test', imap: login, smtp: login })
    // Editing any field takes the refusal away, as it spoke of details that have now changed.
    type('SMTP port', '25')
    expect(alerts()).toEqual([])
    press('Save and verify')
    await waitFor(() => expect(onSaved).toHaveBeenCalledOnce())
  })

  it('can’t be left while it is verified', async () => {
    const { presets, press, type, onCancel } = open()
    // Keeps the lookup pending until the test answers, so the form stays busy while Escape and
    // Cancel are tried.
    let answer: (value: { preset: null }) => void = () => undefined
    presets.mockReturnValue(new Promise(resolve => (answer = resolve)))
    type('Email address', 'ada@north.test')
    press('Use suggested settings')
    fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' })
    press('Cancel')
    expect(onCancel).not.toHaveBeenCalled()
    // Even an answer without suggestions ends the busy state, after which Cancel works.
    answer({ preset: null })
    await screen.findByText(/^Vyn has no suggested settings for north.test\./)
    press('Cancel')
    expect(onCancel).toHaveBeenCalledOnce()
  })
})

describe('a saved mailbox', () => {
  it('is changed without its password, and keeps what was emptied', async () => {
    const { press, save, type, field } = open(connection)
    expect(field('Password or app password').value).toBe('')
    type('Display name optional', '')
    type('IMAP server', '')
    // Characters other than digits are dropped, so `14x3` becomes `143`.
    type('IMAP port', '14x3')
    expect(field('IMAP port').value).toBe('143')
    press('Save changes')
    await waitFor(() => expect(save).toHaveBeenCalledOnce())
    // The emptied server name is not sent, whereas the emptied display name goes out as an empty
    // string. Neither server has a password, since none was typed.
    expect(save).toHaveBeenCalledWith({
      account_email: 'ada@north.test',
      display_name: '',
      imap: { port: 143, security: 'ssl', username: 'ada' },
      smtp: { host: 'mail.north.test', port: 465, security: 'ssl', username: 'ada' },
    })
  })

  it('is tested as it was saved', async () => {
    const { press, test, alerts } = open(connection)
    press('Test connection')
    await screen.findByText('Both mail servers accepted this account.')
    // An error without text brings up the form's own sentence, shown as an alert.
    test.mockRejectedValueOnce(new Error(''))
    press('Test connection')
    await waitFor(() => expect(alerts()).toEqual(['The connection test could not run.']))
  })

  it('may have a sign-in of its own for outgoing mail', () => {
    // `relay` differs from the incoming user name `ada`, and that is what turns the separate
    // sign-in on.
    const separate = initialState({ ...connection, smtp: { ...server, username: 'relay' } })
    expect(separate).toMatchObject({ separateSmtpLogin: true, smtpUsername: 'relay' })
    const { imap, smtp } = toInput({ ...separate, password: 'new' }, true)
    expect(imap).toMatchObject({ username: 'ada', password: 'new' })
    // The new password belongs to the incoming server alone; the outgoing password field is blank,
    // so it is left out of the change.
    expect(smtp).not.toHaveProperty('password')
    // Switching the separate sign-in off returns to `ada`, even though the state still holds
    // `relay`.
    expect(toInput({ ...separate, separateSmtpLogin: false }, true).smtp.username).toBe('ada')
  })
})

it.each([
  ['993', '143'],
  ['', '143'],
  ['1993', '1993'],
])('the port %j becomes %j with another security', (port, next) => {
  // `993` is the usual IMAP port for `ssl`, so it gives way to `143`, as an empty port does.
  // `1993` was chosen by the user and stays.
  expect(withSecurity('imap', { host: '', port, security: 'ssl' }, 'starttls').port).toBe(next)
})

it('finds the domain of an address', () => {
  // The text after the last `@` counts, trimmed and in lower case. The others come out empty:
  // nothing before the `@`, no dot in the domain, no `@` at all, and an empty part between two
  // dots.
  const addresses = ['a@b@North.Test ', '@north.test', 'ada@localhost', 'ada', 'ada@north..test']
  expect(addresses.map(vynAiEmailDomain)).toEqual(['north.test', '', '', '', ''])
})
