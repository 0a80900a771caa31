// Connected accounts and mail at the assistant of this machine, read by the application's own client.

import { beforeEach, describe, expect, it } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { createHttp, systemClock } from '../core/index.ts'
import { localPos } from '../gateway/vyn/local-pos.ts'
import { createVynAiService } from './index.ts'
import { workspaceSession } from './scripted-workspace.ts'

/**
 * The address that the POS sessions and the assistant's client both use, so a signed-in session
 * and its requests meet at the same scripted service.
 */
const vynApi = 'https://pos.vyn.test/mobile-app/v1'
const site = 'https://acme.enterprise.vyn.test'
const services = await startRoutedServices({ today: '2026-03-12' })
const http = createHttp()
const vynAi = createVynAiService({ clock: systemClock, http, vynApiUrl: () => vynApi, log: () => {} })

// The services are started once and serve all tests below. Only the switches are put back here, so
// a test that connects an account must also leave the list as the next one expects it.
beforeEach(() => services.switches.reset())

const atPos = async (who = 'mara') => (await localPos(vynApi, who, services.password)).session
const atSite = (email?: string) => workspaceSession(site, vynApi, services.password, email)

/**
 * One server stands for both directions, port 993 included, so a test can spoil either side by
 * replacing a single object. The const keeps the security as the literal 'ssl' instead of a plain
 * string.
 */
const server = { host: 'mail.acme.test', port: 993, security: 'ssl' as const, username: 'ann', password: 'secret' }
const account = { account_email: 'ann@acme.test', imap: server, smtp: server }

describe('an account', () => {
  // Each row spoils one side and leaves the other good, so the code proves which server was at
  // fault. The row replaces a whole server object, which is why it spreads the good one first.
  it.each([
    [{ imap: { ...server, password: 'no-imap' } }, 'IMAP_AUTH_FAILED'],
    [{ smtp: { ...server, password: 'no-smtp' } }, 'SMTP_AUTH_FAILED'],
    [{ imap: { ...server, host: 'offline.acme.test' } }, 'IMAP_CONNECT_FAILED'],
    [{ smtp: { ...server, host: 'offline.acme.test' } }, 'SMTP_CONNECT_FAILED'],
  ])('with %j is refused', async (more, code) => {
    const session = await atPos('tomas')
    await expect(vynAi.createImapConnection(session, { ...account, ...more })).rejects.toMatchObject({ code })
    // A refusal must leave nothing behind: a half-made account would show up here and in the
    // following rows, which sign in as the same user.
    expect((await vynAi.connections(session)).connections).toEqual([])
  })

  it('is connected, changed and disconnected, and its password never comes back', async () => {
    const session = await atPos('tomas')
    const { connection } = await vynAi.createImapConnection(session, account)
    // A change of the password alone is tried out too, and refused with a sentence for the user,
    // where the rows above look at the code.
    await expect(vynAi.updateConnection(session, { id: connection.id, smtp: { password: 'no-smtp' } })).rejects.toThrow(
      'The outgoing server refused the password.',
    )
    const changed = await vynAi.updateConnection(session, {
      id: connection.id,
      smtp: { port: 25 },
      display_name: 'Ann',
    })
    // Only the port was sent for the outgoing server, so the username still being there shows that
    // a change is merged into the server's details and doesn't replace them.
    expect(changed.connection).toMatchObject({ display_name: 'Ann', smtp: { port: 25, username: 'ann' } })
    // The whole answer is searched as text, so the password would be found at whatever depth it
    // sat.
    expect(JSON.stringify(changed)).not.toContain('secret')
    expect((await vynAi.testConnection(session, connection.id)).connection?.id).toBe(connection.id)
    await vynAi.deleteConnection(session, connection.id)
    expect((await vynAi.connections(session)).connections).toEqual([])
  })

  it('that needs it is signed in again in the browser; then another one is new', async () => {
    const session = await atSite()
    // Read anew at each call, because the sign-ins below change the list between one look and the
    // next.
    const calendars = async () =>
      (await vynAi.connections(session)).connections.filter(({ provider }) => provider === 'google_calendar')
    const signIn = async () => {
      const start = await vynAi.startConnection(session, 'google_calendar', 'desktop')
      // Fetching the link plays the part of the browser; the test then looks for the result in the
      // list of connections.
      await http({ method: 'GET', url: start.authorization_url, timeout: 10_000 })
    }
    const [before] = await calendars()
    expect(before?.status).toBe('needs_reauth')
    await signIn()
    // The array must match in length as well: still one calendar, under its old id, now active.
    expect(await calendars()).toMatchObject([{ id: before?.id, status: 'active' }])
    // No calendar needs a new sign-in any more, so the same steps now add one: 1 becomes 2.
    await signIn()
    expect(await calendars()).toHaveLength(2)
  })
})

it('the Outbox has a message in each state', async () => {
  const { records, leftOut } = await vynAi.communicationHistory(await atSite(), 'outbox', {})
  expect(leftOut).toBe(0)
  // Duplicates are dropped and the rest sorted, so neither the number of messages in a state nor
  // their order matters. A missing state fails, and so does one beyond these six.
  expect([...new Set(records.map(({ status }) => status))].sort()).toEqual([
    ...['cancelled', 'draft', 'failed', 'queued', 'sent', 'uncertain'],
  ])
})

it('says why a workspace has no mailbox for somebody', async () => {
  expect(await vynAi.communicationAccountsWithStatus(await atSite())).toMatchObject({
    accounts: [{ status: 'configured' }, { status: 'configured' }, { status: 'needs_password' }],
    native: { available: true },
  })
  // Compared exactly, unlike the mailboxes above, so an extra member in the answer would fail.
  expect(await vynAi.communicationAccountsWithStatus(await atSite('tomas@acme.test'))).toEqual({
    accounts: [],
    native: { available: false, code: 'NATIVE_UNAVAILABLE', reason: 'no_user_email_membership' },
  })
})
