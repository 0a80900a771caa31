/*
 * Checks the calls for connected accounts against a scripted service: disconnecting, testing,
 * looking up mail servers and changing an account. The answers vary in whether they name the
 * account that was asked about, and the cases pin down when a mismatch is an error and when it
 * merely yields nothing. Recorded requests show how ids and changes are cleaned up before sending.
 */
import { describe, expect, it } from 'vitest'
import { posSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

/**
 * It begins with a letter, so its upper-case form is a different string and the cases can tell
 * whether case matters.
 */
const id = 'a0000000-0000-4000-8000-000000000001'
const connection = { id, provider: 'imap_smtp', account_email: 'ann@acme.test', status: 'active' }
/**
 * The only 1 is the last digit, so the two ids differ in that place alone.
 */
const other = { ...connection, id: id.replace('1', '2') }

// An answer without an id is believed, but one that has an id must name this account, in either
// case; null doesn't count as absent. Without "deleted" a matching id isn't enough.
it.each<[answer: object, passes: boolean]>([
  [{ deleted: true }, true],
  [{ deleted: true, id: id.toUpperCase() }, true],
  [{ deleted: true, id: null }, false],
  [{ deleted: true, id: other.id }, false],
  [{ id }, false],
])('an account is gone when the service says %j: %j', async (answer, passes) => {
  const { vynAi, asked } = scriptedService(success(answer))
  // Asked for in upper case, yet both the path and the result have the id in lower case.
  const deletion = vynAi.deleteConnection(posSession, id.toUpperCase())
  if (passes) expect(await deletion).toEqual({ deleted: true, id })
  else await expect(deletion).rejects.toThrow('Vyn did not confirm that the account was disconnected.')
  expect(asked()).toEqual([`DELETE /connections/${id}`])
})

// An id means that account is returned, null that the test passed without account details, and
// undefined that it is refused. Details of another account are dropped without failing the test.
it.each<[answer: object, found: string | null | undefined]>([
  [{}, null],
  [{ connection }, id],
  [{ connection: other }, null],
  [{ verified: false }, undefined],
  [{ ok: false }, undefined],
])('a test that answers %j', async (answer, found) => {
  const test = scriptedService(success(answer)).vynAi.testConnection(posSession, id)
  if (found === undefined) await expect(test).rejects.toThrow('Vyn could not verify that account right now.')
  else expect((await test).connection?.id ?? null).toBe(found)
})

it('suggests servers for a domain, if it knows them', async () => {
  const server = { host: 'mail.acme.test', port: 993, security: 'ssl' }
  // The outgoing server has no port or security, and half a preset is no use, so the result is
  // null.
  const { vynAi, asked } = scriptedService(success({ preset: { imap: server, smtp: { host: 'mail.acme.test' } } }))
  expect(await vynAi.imapPresets(posSession, ' Acme.test ')).toEqual({ preset: null })
  expect(await vynAi.imapPresets(posSession, '10.0.0.1')).toEqual({ preset: null })
  // Refused before sending, which is why only two requests are listed.
  await expect(vynAi.imapPresets(posSession, 'localhost')).rejects.toThrow('Enter the full email address first')
  expect(asked()).toEqual([
    'GET /connections/imap/presets?domain=acme.test',
    'GET /connections/imap/presets?domain=10.0.0.1',
  ])
})

describe('a change', () => {
  it('carries only what it changes, and the answer must be about the same account', async () => {
    const { vynAi, sent } = scriptedService(success({ connection }), success(other))
    // An empty display name is a change and is sent, whereas an empty password means none was
    // entered and is left out, with the port beside it kept.
    const patch = { id: id.toUpperCase(), display_name: '', smtp: { password: '', port: 25 } }
    expect(await vynAi.updateConnection(posSession, patch)).toMatchObject({ connection: { id } })
    expect(sent[0]?.body).toEqual({ display_name: '', smtp: { port: 25 } })
    await expect(vynAi.updateConnection(posSession, patch)).rejects.toThrow(
      'Vyn returned invalid connected account details.',
    )
  })

  it('of nothing is not sent', async () => {
    const { vynAi, sent } = scriptedService()
    // Without the empty password nothing is left of the server settings, so the id alone makes no
    // change.
    await expect(vynAi.updateConnection(posSession, { id, imap: { password: '' } })).rejects.toThrow(
      'There is nothing to change on this account.',
    )
    expect(sent).toEqual([])
  })
})
